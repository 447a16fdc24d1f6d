import { EventEmitter } from 'node:events'

/** Tells when the computer goes to sleep and wakes up: `suspend` and `resume`. */
export const powerMonitor = new EventEmitter()
