import type { makeCrossing } from './crossing.ts'
import type { AskPermission, keepPermissions, MayConnect } from './permissions.ts'
import type { keepPresence } from './presence.ts'
import type { keepSharing, Sharing } from './sharing.ts'

type Run = (...args: unknown[]) => unknown

/** What the page's own world does for the bridge script. */
export interface PageServices {
  expose(key: string, value: unknown): void
  expect(name: string): void
  received(): Run | undefined
  /** The page has the keyboard now, or lost it. */
  setFocused(on: boolean): void
  /** Who answers when the page wants something that needs the application's word. */
  setPermissions(ask: AskPermission, connect: MayConnect): void
  /** Who shows the screen to the page. */
  setSharing(sharing: Sharing): void
}

/**
 * Runs in the page's own world, before its first script. The isolated world knocks once with an event of a secret name
 * and brings the element over which both talk from then on. Self-contained: it runs as text.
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
    /** Under that name the main process hands over one function; a page's policy would forbid it to anybody else. */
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

  // The application opens what it wants by itself: the page gets no hold on a new window.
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
