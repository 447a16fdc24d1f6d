/** The application, and what a story wants to know that nobody could see: how long its main process was held up. */

import { webContents } from 'electron'
import { launch } from '../../src/main/launch.ts'
import { start } from '../../src/main/start.ts'

launch((launched) => {
  start(launched)
})

let longest = 0
let last = performance.now()
setInterval(() => {
  const now = performance.now()
  longest = Math.max(longest, now - last)
  last = now
}, 5)

/** The longest time in milliseconds for which nothing else could run, since this was last asked. */
export function heldUp(): number {
  const result = longest
  longest = 0
  return result
}

/** What a script in the terminal's page answers. */
export function inPage(script: string): Promise<unknown> | undefined {
  const page = webContents.getAllWebContents().find((one) => one.getURL().includes('/terminal.html'))
  return page?.executeJavaScript(script)
}
