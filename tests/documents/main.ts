/** Runs the unchanged application. The story can run scripts in a document's page, as a hostile document would. */
import { webContents } from 'electron'

await import('../../src/main/index.ts')

export const inDocument = (script: string) =>
  webContents
    .getAllWebContents()
    .find((contents) => contents.getURL().includes('/docview.html'))
    ?.executeJavaScript(script)
