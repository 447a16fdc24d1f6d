import type { makeCrossing } from './crossing.ts'
import type { AskPermission, keepPermissions, MayConnect } from './permissions.ts'
import type { keepPresence } from './presence.ts'
import type { keepSharing, Sharing } from './sharing.ts'

type Run = (...args: unknown[]) => unknown

/** The functions of the page's own world that the bridge script uses. */
export interface PageServices {
  expose(key: string, value: unknown): void
  expect(name: string): void
  received(): Run | undefined
  /** Notifies the page that it has gained or lost the focus. */
  setFocused(on: boolean): void
  /** Sets the functions that ask the application for permissions and sockets. */
  setPermissions(ask: AskPermission, connect: MayConnect): void
  /** Sets the functions that provide the pictures of a shared screen. */
  setSharing(sharing: Sharing): void
}

/**
 * Runs in the page's own world, before its first script. The isolated world sends one event with a secret name, which
 * brings the element through which both worlds then communicate. It runs as text, so it can use nothing from outside.
 */
export function preparePage(
  secret: string,
  crossing: typeof makeCrossing,
  presence: typeof keepPresence,
  permissions: typeof keepPermissions,
  sharing: typeof keepSharing,
): void {
  const { defineProperty, freeze, values } = Object

  function deepFreeze(value: unknown): unknown {
    if ((typeof value !== 'object' && typeof value !== 'function') || value === null) return value
    if (ArrayBuffer.isView(value)) return value
    for (const item of values(value)) deepFreeze(item)
    return freeze(value)
  }

  let run: Run | undefined
  const services: PageServices = {
    expose(key, value) {
      defineProperty(globalThis, key, { value: deepFreeze(value), enumerable: true })
    },
    /**
     * Defines a temporary global of this name, through which the main process passes one function. A script could not
     * do that, because the page's policy may forbid it.
     */
    expect(name) {
      run = undefined
      const take = (given: Run): void => {
        Reflect.deleteProperty(globalThis, name)
        run = given
      }
      defineProperty(globalThis, name, { configurable: true, value: take })
    },
    received: () => run,
    setFocused: presence(),
    setPermissions: permissions(),
    setSharing: sharing(),
  }

  // The application opens new windows itself, so the page gets no reference to them.
  const { open } = globalThis
  globalThis.open = (...args) => {
    const opened = open(...args)
    return opened?.opener === globalThis ? null : opened
  }

  function connect(event: Event): void {
    event.stopImmediatePropagation()
    const line = (event as MouseEvent).relatedTarget
    if (!line) return
    const { pack } = crossing(line, 'to-page', 'to-bridge')
    line.dispatchEvent(new CustomEvent('services', { detail: pack(services) }))
  }

  addEventListener(secret, connect, { capture: true, once: true })
}
