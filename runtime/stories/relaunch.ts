/*
 * Shows how often the application has started, with which arguments and whether it holds the
 * single-instance lock.
 */
import { appendFileSync, readFileSync } from 'node:fs'
import { join } from 'node:path'
import { app, BrowserWindow } from 'electron'

app.setPath('userData', process.env.STORY_FOLDER ?? '')
const isFirst = app.requestSingleInstanceLock()

export function again(args?: string[]): void {
  app.relaunch(args && { args: [...process.argv.slice(1, 2), ...args] })
  app.quit()
}

app.whenReady().then(() => {
  const starts = join(app.getPath('userData'), 'starts')
  // Each start adds one byte, so the length of the file is the number of starts.
  appendFileSync(starts, 'x')
  const place = isFirst ? 'alone' : 'beside another'
  const words = [`start ${readFileSync(starts).length}:`, ...process.argv.slice(2), place].join(' ')
  new BrowserWindow().loadURL(`data:text/html,<h1>${words}</h1>`)
})
