/**
 * The half of the bridge that lives in the page's own world. What the platform carries between two worlds loses the
 * identity of functions and the class of errors, so the page's functions, listeners and errors are made there, and only
 * texts, numbers and a few functions cross.
 */

/**
 * How an argument leaves the page. `json` and `rect` are copies by way of JSON, and `rect` keeps the numbers that JSON
 * would lose; `message` is the JSON text of a plain record, or null; `text` and `number` are converted by the page's rules.
 */
export type Crossing = 'json' | 'rect' | 'message' | 'text' | 'number'

/** An argument that is an object, on its way. */
export interface Copied {
  readonly json: string | undefined
}

/** A member that is a function. The page knows it by its number. */
export interface PageMember {
  readonly member: number
  readonly way: 'ask' | 'tell' | 'hear' | 'hearSilently' | 'follow'
  readonly takes: readonly Crossing[]
}

/** An error to be thrown to the page. */
export interface Fault {
  readonly name: 'TypeError' | 'RangeError'
  readonly message: string
}

/** Answers a request once: with the JSON text of its value, "" for none, or with the message of the refusal. */
export type Settle = (done: boolean, text: string) => void

export type CallBridge = (
  member: number,
  first: unknown,
  second: unknown,
  third: unknown,
  settle: Settle | null,
) => string | Fault | undefined

/** Calls a member's listeners; `args` is the JSON text of the list of their arguments. */
export type PushToPage = (member: number, args: string) => void

/**
 * Gives the page its globals. It runs there as text before the page's first script, so it may refer to nothing outside
 * itself. What it needs later it takes now, and it calls no method through a prototype: a page that changes them changes
 * nothing here, and comes by nothing that it was not given.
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

  /** Whether JSON would carry all of it. */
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
    // A literal's base has no base of its own, whichever frame made it.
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
        // The page's own error reports must see it, and the other listeners must not suffer from it.
        later(() => {
          throw error
        }, 0)
      }
    })
  }
}
