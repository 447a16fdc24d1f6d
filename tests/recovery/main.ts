/** Runs the application with time that passes only when the story says so. */
import { webContents } from 'electron'
import * as clock from '../clock.ts'

export const { pass } = clock

/** Presses the button of the start screen, which normally appears only after 20 seconds. */
export async function retryStart(): Promise<void> {
  const screen = webContents.getAllWebContents().find((contents) => contents.getURL().includes('overlay'))
  await screen?.executeJavaScript(`document.querySelector('#status-retry').click()`, true)
}

await import('../../src/main/index.ts')
