import { EventEmitter } from 'node:events'

/** Linux has no updater of its own, but packages raise `before-quit-for-update` on this object. */
export const autoUpdater = new EventEmitter()
