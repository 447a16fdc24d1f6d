/**
 * The half of the bridge that runs in the page's own world. Functions lose their identity and errors their class when
 * Electron passes them between worlds. The page's functions, listeners and errors are therefore created in its world,
 * and only texts, numbers and a few functions are passed.
 */

/**
 * How an argument is passed from the page to the bridge. `json` and `rect` are JSON copies, and `rect` keeps numbers
 * such as NaN, which JSON loses. `message` is the JSON text of a plain object, or null. `text` and `number` are
 * converted in the page's world.
 */
export type Crossing = 'json' | 'rect' | 'message' | 'text' | 'number'

/** An object argument, as JSON text. */
export interface Copied {
  readonly json: string | undefined
}

/** A function of the page's API. The page's world refers to it by its number. */
export interface PageMember {
  readonly member: number
  readonly way: 'ask' | 'tell' | 'hear' | 'hearSilently' | 'follow'
  readonly takes: readonly Crossing[]
}

/** An error that the page's world must throw. */
export interface Fault {
  readonly name: 'TypeError' | 'RangeError'
  readonly message: string
}

/** Settles a request once: with the JSON text of its value ("" for none), or with the message of its refusal. */
export type Settle = (done: boolean, text: string) => void

export type CallBridge = (
  member: number,
  first: unknown,
  second: unknown,
  third: unknown,
  settle: Settle | null,
) => string | Fault | undefined

/** Calls a member's listeners. `args` is the JSON text of an array with their arguments. */
export type PushToPage = (member: number, args: string) => void

/**
 * Defines the page's globals. The function is sent to the page's world as source text and runs there before the page's
 * first script, so it can't refer to anything outside itself. It stores all built-ins that it needs at once and calls
 * no method through a prototype. A page that replaces built-ins can therefore neither change its behaviour nor get hold
 * of its objects.
 */
export function openPage(plan: string, callBridge: CallBridge): PushToPage {
  const MAX_DEPTH = 64
  const { parse, stringify } = JSON
  const { create, defineProperty, freeze, getPrototypeOf, keys } = Object
  const { apply } = Reflect
  const { isArray } = Array
  const { isFinite: isFiniteNumber } = Number
  const { Error: PageError, Number: toNumber, Promise: PagePromise, Set: PageSet, String: toText } = globalThis
  const { setTimeout: later } = globalThis
  const faults = { TypeError, RangeError }

  type Listener = (...args: unknown[]) => unknown
  const { add, delete: remove, forEach } = Set.prototype as Set<Listener>
  const each = (listeners: Set<Listener>, act: (listener: Listener) => void) => apply(forEach, listeners, [act])
  const heard: Record<number, { listeners: Set<Listener>; silent: boolean }> = create(null)

  /** Returns true when JSON can represent the whole value. */
  function isPlain(value: unknown, depth: number): boolean {
    if (depth > MAX_DEPTH) return false
    if (value === null || typeof value === 'string' || typeof value === 'boolean') return true
    if (typeof value === 'number') return isFiniteNumber(value)
    if (typeof value !== 'object') return false
    if (isArray(value)) {
      for (let at = 0; at < value.length; at++) if (!isPlain(value[at], depth + 1)) return false
      return true
    }
    const base = getPrototypeOf(value)
    // The prototype of an object literal has no prototype itself, even when the object comes from another frame.
    if (base !== null && getPrototypeOf(base) !== null) return false
    const names = keys(value)
    for (let at = 0; at < names.length; at++) {
      const item = (value as Record<string, unknown>)[names[at] as string]
      if (item !== undefined && !isPlain(item, depth + 1)) return false
    }
    return true
  }

  const keepNumber = (_key: string, value: unknown) =>
    typeof value === 'number' && !isFiniteNumber(value) ? toText(value) : value

  function leave(value: unknown, how: Crossing | undefined): unknown {
    switch (how) {
      case undefined:
        return undefined
      case 'text':
        return value === undefined || value === null ? '' : toText(value)
      case 'number':
        return toNumber(value)
      case 'message':
        return !isArray(value) && typeof value === 'object' && value && isPlain(value, 0) ? stringify(value) : null
    }
    if (typeof value === 'object' && value !== null) {
      return { json: how === 'rect' ? stringify(value, keepNumber) : stringify(value) } satisfies Copied
    }
    return typeof value === 'string' || typeof value === 'number' || typeof value === 'boolean' ? value : undefined
  }

  function answered(outcome: string | Fault | undefined): string | undefined {
    if (typeof outcome === 'object') throw new faults[outcome.name](outcome.message)
    return outcome
  }

  function makeListen({ member, way }: PageMember) {
    const listeners = new PageSet<Listener>()
    heard[member] = { listeners, silent: way !== 'hear' }
    return (listener: unknown) => {
      if (typeof listener !== 'function') {
        if (way === 'follow') return undefined
        throw new faults.TypeError('Une fonction est attendue.')
      }
      apply(add, listeners, [listener])
      return way === 'follow' ? undefined : () => void apply(remove, listeners, [listener])
    }
  }

  function makeCall({ member, way, takes: [one, two, three] }: PageMember) {
    return (first?: unknown, second?: unknown, third?: unknown) => {
      const a = leave(first, one)
      const b = leave(second, two)
      const c = leave(third, three)
      if (way === 'tell') return answered(callBridge(member, a, b, c, null))
      return new PagePromise((resolve, reject) => {
        const settle: Settle = (done, text) => {
          if (done) resolve(text === '' ? undefined : parse(text))
          else reject(new PageError(text))
        }
        answered(callBridge(member, a, b, c, settle))
      })
    }
  }

  function build(planned: unknown): unknown {
    if (typeof planned !== 'object' || planned === null) return planned
    if ('member' in planned) {
      const member = planned as PageMember
      return freeze(member.way === 'ask' || member.way === 'tell' ? makeCall(member) : makeListen(member))
    }
    const node = planned as Record<string, unknown>
    for (const name of keys(node)) node[name] = build(node[name])
    return freeze(node)
  }

  const globals = parse(plan)
  for (const name of keys(globals)) defineProperty(globalThis, name, { value: build(globals[name]), enumerable: true })

  return (member, text) => {
    const { listeners, silent } = heard[member] as (typeof heard)[number]
    const args = parse(text)
    if (silent) {
      each(listeners, (listener) => {
        try {
          apply(listener, undefined, args)
        } catch {}
      })
      return
    }
    const now = new PageSet<Listener>()
    each(listeners, (listener) => apply(add, now, [listener]))
    each(now, (listener) => {
      try {
        apply(listener, undefined, args)
      } catch (error) {
        // Thrown later, so that the page's error reports see it and the other listeners still run.
        later(() => {
          throw error
        }, 0)
      }
    })
  }
}
