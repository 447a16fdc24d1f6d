/**
 * Runs the application with a text recognition whose result the story sets. The pages of a capture draw nothing while
 * their window is hidden.
 */
import { app, webContents } from 'electron'

import type { Application } from '../../src/main/application.ts'
import { launch } from '../../src/main/launch.ts'
import { start } from '../../src/main/start.ts'
import type { OcrResult } from '../../src/shared/capture/ocr.ts'

let application: Application
let finish: (result: OcrResult | null) => void = () => {}

launch((launched) => {
  application = start(launched)
  application.localOcr = {
    read: () =>
      new Promise((resolve) => {
        finish = resolve
      }),
    close: () => finish(null),
  }
})

const LOSE_FRAME = `{
  const { requestAnimationFrame } = window
  window.requestAnimationFrame = () => {
    window.requestAnimationFrame = requestAnimationFrame
    return 0
  }
}`
app.on('web-contents-created', (_event, contents) => {
  contents.on('dom-ready', () => {
    if (contents.getURL().includes('/capture.html')) void contents.executeJavaScript(LOSE_FRAME)
  })
})

export const read = (result: OcrResult | null) => finish(result)

/** Returns whether the page with the agent's question is ready. */
export const asks = () =>
  webContents.getAllWebContents().some((page) => page.getURL().includes('/approval.html') && !page.isLoading())

/** Opens the quick window as on Windows, where it fades. */
export function openFading(): void {
  const { platform } = process
  Object.defineProperty(process, 'platform', { value: 'win32' })
  application.quickWindow.show()
  Object.defineProperty(process, 'platform', { value: platform })
}

/** Takes a capture while the quick window fades out. */
export function captureWhileFading(): void {
  application.quickWindow.hide()
  void application.quickHandOver.capture()
}
