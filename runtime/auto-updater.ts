import { EventEmitter } from 'node:events'

/** Linux has no updater of its own; packages still raise `before-quit-for-update` on it. */
export const autoUpdater = new EventEmitter()
