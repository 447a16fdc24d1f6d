import type { EventEmitter } from 'node:events'

export interface Preventable {
  preventDefault(): void
  readonly defaultPrevented: boolean
}

/** An event as the application's listeners get it, with details of its own. */
export function makeEvent<Details extends object>(details: Details): Details & Preventable {
  let prevented = false
  return Object.defineProperties(details, {
    preventDefault: {
      value: () => {
        prevented = true
      },
      enumerable: true,
    },
    defaultPrevented: { get: () => prevented, enumerable: true },
  }) as Details & Preventable
}

/** An error of the application never stops what the runtime was about to do: it becomes an uncaught exception of its own. */
export function report(error: unknown): void {
  setImmediate(() => {
    throw error
  })
}

/** Raises an event and tells whether the application prevented it. */
export function raise(emitter: EventEmitter, name: string, details: object = {}, ...args: unknown[]): boolean {
  const event = makeEvent(details)
  try {
    emitter.emit(name, event, ...args)
  } catch (error) {
    report(error)
  }
  return event.defaultPrevented
}

/** Events that follow a call of the application come from the event loop, in the order of the calls. */
export function later(work: () => void): void {
  setImmediate(() => {
    try {
      work()
    } catch (error) {
      report(error)
    }
  })
}
