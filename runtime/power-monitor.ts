import { EventEmitter } from 'node:events'

/** Raises `suspend` and `resume` when the computer goes to sleep and wakes up. */
export const powerMonitor = new EventEmitter()
