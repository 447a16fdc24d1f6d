/** Runs the application with a download that breaks, and whose end the platform never reports. */

import { EventEmitter } from 'node:events'
import type { Application } from '../../src/main/application.ts'
import { launch } from '../../src/main/launch.ts'
import { start } from '../../src/main/start.ts'
import { pass } from '../clock.ts'

/**
 * This is set when `launch` calls back, so `beginFile` can't be called before that.
 */
let application: Application
/**
 * The same emitter serves every call, so `tell` reaches the download that `beginFile` handed over.
 */
const item = new EventEmitter()

launch((launched) => {
  application = start(launched)
})

export function beginFile(): void {
  const file = Object.assign(item, {
    getURL: () => 'https://kivo.example/a.pdf',
    getFilename: () => 'a.pdf',
    getSavePath: () => '/nowhere/a.pdf.part',
    setSavePath: () => {},
    // One of two bytes gives the progress of 0.5 that the story expects.
    getReceivedBytes: () => 1,
    getTotalBytes: () => 2,
    // Only a cancel reports an end; an interruption alone never does.
    cancel: () => item.emit('done', {}, 'cancelled'),
  })
  const page = application.windows.current()?.site.webContents
  application.context.siteSession.emit('will-download', {}, file, page)
}

export const tell = (state: string) => void item.emit('updated', {}, state)
export { pass }
