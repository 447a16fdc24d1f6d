/** Runs the application. The story can read the tooltip over a terminal. */
import { webContents } from 'electron'
import { launch } from '../../src/main/launch.ts'
import { start } from '../../src/main/start.ts'

launch(start)

export async function tooltip(): Promise<unknown> {
  const page = webContents.getAllWebContents().find((one) => one.getURL().includes('/terminal'))
  return page?.executeJavaScript(`document.querySelector('.area:not([hidden])')?.title`)
}
