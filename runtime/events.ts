import type { EventEmitter } from 'node:events'

export interface Preventable {
  preventDefault(): void
  readonly defaultPrevented: boolean
}

/** Makes an event object with these details for the application's listeners. */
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

/** Throws an error of the application as a separate uncaught exception, so that the runtime can continue its work. */
export function report(error: unknown): void {
  setImmediate(() => {
    throw error
  })
}

/** Raises an event. Returns true when the application prevented it. */
export function raise(emitter: EventEmitter, name: string, details: object = {}, ...args: unknown[]): boolean {
  const event = makeEvent(details)
  try {
    emitter.emit(name, event, ...args)
  } catch (error) {
    report(error)
  }
  return event.defaultPrevented
}

/** Runs `work` from the event loop, where the events that follow a call of the application must come from, in order. */
export function later(work: () => void): void {
  setImmediate(() => {
    try {
      work()
    } catch (error) {
      report(error)
    }
  })
}
