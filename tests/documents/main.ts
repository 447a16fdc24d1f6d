/** The application as it is. Its story can also run a script in the page that shows a document, as only a hostile one would. */
import { webContents } from 'electron'

await import('../../src/main/index.ts')

export const inDocument = (script: string) =>
  webContents
    .getAllWebContents()
    .find((contents) => contents.getURL().includes('/docview.html'))
    ?.executeJavaScript(script)
