/**
 * Transfers values between the two worlds of a page: the page's own and the isolated one of the bridge script. Both run
 * this function with the same element, which is in no document, so that no other script can reach it. Data is copied.
 * Functions and promises are replaced by stand-ins that work across the worlds. It runs as text, so it can use nothing
 * from outside.
 *
 * A page can change every prototype of its world, and must not get hold of the transferred values that way. So this
 * code calls no method through a prototype after the page has started: no `map`, no spread, no `for … of`.
 */
export function makeCrossing(line: EventTarget, mine: string, theirs: string) {
  type Run = (...args: unknown[]) => unknown
  type Answer = { value: unknown } | { error: string }
  /** A message to the other world: a call, its answer, the result of a promise, or the id of a function to release. */
  interface Told {
    call?: number
    args?: unknown[]
    answer?: Answer
    settle?: number
    value?: unknown
    error?: string
    forget?: number
  }
  type Settler = { resolve(value: unknown): void; reject(error: Error): void }
  const { CustomEvent, Promise: PagePromise, Error: PageError, String: toText } = globalThis
  const { assign, create, defineProperty, getOwnPropertyDescriptor, hasOwn, keys } = Object
  const { toString: kindOf } = Object.prototype
  const { then } = Promise.prototype
  const { isArray } = Array
  const { apply } = Reflect
  const readDetail = getOwnPropertyDescriptor(CustomEvent.prototype, 'detail')?.get as () => Told
  const dispatch = line.dispatchEvent.bind(line)
  const functions: Record<number, Run> = create(null)
  const settlers: Record<number, Settler> = create(null)
  const stale = new FinalizationRegistry<number>((id) => tell({ forget: id }))
  const register = stale.register.bind(stale)
  let last = 0
  let answer: Answer = { value: undefined }

  function tell(detail: Told): void {
    dispatch(new CustomEvent(theirs, { detail }))
  }

  function message(error: unknown): string {
    return error instanceof PageError || (typeof error === 'object' && error !== null && 'message' in error)
      ? toText(error.message)
      : toText(error)
  }

  /** Defines an own property, even if a prototype has a setter of that name. */
  function put(target: object, key: string | number, value: unknown): void {
    const member: PropertyDescriptor = create(null)
    member.value = value
    member.writable = member.enumerable = member.configurable = true
    defineProperty(target, key, member)
  }

  function each(list: readonly unknown[], change: (item: unknown) => unknown): unknown[] {
    const changed: unknown[] = []
    for (let at = 0; at < list.length; at++) put(changed, at, change(list[at]))
    return changed
  }

  function eachMember(value: object, change: (item: unknown) => unknown): object {
    const changed = {}
    const names = keys(value)
    for (let at = 0; at < names.length; at++) {
      const name = names[at] as string
      put(changed, name, change((value as Record<string, unknown>)[name]))
    }
    return changed
  }

  /** Packs a value for the other world. Arrays and plain records are rebuilt, and the browser copies other data. */
  function pack(value: unknown): unknown {
    if (typeof value === 'function') {
      functions[++last] = value as Run
      return ['function', last]
    }
    if (typeof value !== 'object' || value === null) return value
    if (isArray(value)) return ['array', each(value, pack)]
    if (value instanceof PagePromise) {
      const id = ++last
      apply(then, value, [
        (result: unknown) => tell({ settle: id, value: pack(result) }),
        (error: unknown) => tell({ settle: id, error: message(error) }),
      ])
      return ['promise', id]
    }
    if (value instanceof PageError) return ['error', value.message]
    if (apply(kindOf, value, []) !== '[object Object]') return ['copy', value]
    return ['record', eachMember(value, pack)]
  }

  function unpack(packed: unknown): unknown {
    if (!isArray(packed)) return packed
    const kind = packed[0]
    const data = packed[1]
    if (kind === 'array') return each(data, unpack)
    if (kind === 'record') return eachMember(data, unpack)
    if (kind === 'error') return new PageError(data)
    if (kind === 'copy') return data
    if (kind === 'promise') {
      return new PagePromise((resolve, reject) => {
        settlers[data] = { resolve, reject }
      })
    }
    const standIn = (...args: unknown[]): unknown => {
      tell({ call: data, args: each(args, pack) })
      const given = answer
      if (hasOwn(given, 'error')) throw new PageError((given as { error: string }).error)
      return unpack((given as { value: unknown }).value)
    }
    register(standIn, data)
    return standIn
  }

  function run(id: number, args: unknown[]): Answer {
    try {
      const called = functions[id]
      return { value: called && pack(apply(called, undefined, each(args, unpack))) }
    } catch (error) {
      return { error: message(error) }
    }
  }

  line.addEventListener(mine, (event) => {
    const told = apply(readDetail, event, [])
    // Only own properties count, because a page can add properties to every object through its prototype.
    const own: Told = assign(create(null), told)
    if (own.answer) answer = own.answer
    else if (own.call !== undefined) tell({ answer: run(own.call, own.args ?? []) })
    else if (own.forget !== undefined) delete functions[own.forget]
    else if (own.settle !== undefined) {
      const settler = settlers[own.settle]
      delete settlers[own.settle]
      if (own.error === undefined) settler?.resolve(unpack(own.value))
      else settler?.reject(new PageError(own.error))
    }
  })

  return { pack, unpack }
}
