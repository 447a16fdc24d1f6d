/*
 * Puts a notice on the desk and turns the person's answer into events. `#remove` is set only while
 * the notice is up, so `close` does nothing before `show` or after an answer.
 */
import { EventEmitter } from 'node:events'
import type { NotificationConstructorOptions } from 'electron'
import { newId, refused, show } from './desk/surroundings.ts'

/** A notice of the system. It stays on the desk until it is clicked or closed. */
export class Notification extends EventEmitter {
  static isSupported(): boolean {
    return !refused.has('notifications')
  }

  readonly #options: NotificationConstructorOptions
  #remove: (() => void) | undefined

  constructor(options: NotificationConstructorOptions = {}) {
    super()
    this.#options = options
  }

  show(): void {
    // A repeated call replaces the earlier notice, without a `close` event for it.
    this.#remove?.()
    const { title = '', body = '', actions = [] } = this.#options
    const notice = { id: newId(), title, body, actions: actions.map((action) => action.text ?? '') }
    this.#remove = show('notices', notice, (act) => {
      if (act.act !== 'notice') return
      this.#remove?.()
      this.#remove = undefined
      // A number is the index of a button; any other answer is itself the event's name.
      if (typeof act.action === 'number') this.emit('action', { actionIndex: act.action }, act.action, -1)
      else this.emit(act.action, {})
    })
    // Deferred so that a listener added right after `show()` still hears it.
    setImmediate(() => this.emit('show', {}))
  }

  close(): void {
    if (!this.#remove) return
    this.#remove()
    this.#remove = undefined
    setImmediate(() => this.emit('close', {}))
  }
}
