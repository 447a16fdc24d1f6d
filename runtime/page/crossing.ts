/**
 * Carries values between the two worlds of a page: the page's own and the isolated one of the bridge script.
 * Both run this function over the same element, which stands in no document, so that nothing else can reach it.
 * Data is copied; functions and promises become stand-ins that work across. Self-contained: it runs as text.
 */
export function makeCrossing(line: EventTarget, mine: string, theirs: string) {
  type Answer = { value: unknown } | { error: string }
  const { CustomEvent, Promise: PagePromise, Error: PageError } = globalThis
  const dispatch = line.dispatchEvent.bind(line)
  const functions = new Map<number, (...args: unknown[]) => unknown>()
  const settlers = new Map<number, { resolve(value: unknown): void; reject(error: Error): void }>()
  const stale = new FinalizationRegistry<number>((id) => tell({ forget: id }))
  let last = 0
  let answer: Answer = { value: undefined }

  function tell(detail: object): void {
    dispatch(new CustomEvent(theirs, { detail }))
  }

  function message(error: unknown): string {
    return error instanceof Error || (typeof error === 'object' && error !== null && 'message' in error)
      ? String(error.message)
      : String(error)
  }

  /** Arrays and plain records are rebuilt item by item; what else there is the browser copies by itself. */
  function pack(value: unknown): unknown {
    if (typeof value === 'function') {
      functions.set(++last, value as (...args: unknown[]) => unknown)
      return ['function', last]
    }
    if (typeof value !== 'object' || value === null) return value
    if (Array.isArray(value)) return ['array', value.map(pack)]
    if (value instanceof PagePromise) {
      const id = ++last
      value.then(
        (result) => tell({ settle: id, value: pack(result) }),
        (error) => tell({ settle: id, error: message(error) }),
      )
      return ['promise', id]
    }
    if (value instanceof PageError) return ['error', value.message]
    const kind = Object.prototype.toString.call(value)
    if (kind !== '[object Object]') return ['copy', value]
    return ['record', Object.entries(value).map(([key, item]) => [key, pack(item)])]
  }

  function unpack(packed: unknown): unknown {
    if (!Array.isArray(packed)) return packed
    const [kind, data] = packed
    if (kind === 'array') return data.map(unpack)
    if (kind === 'record') {
      return Object.fromEntries(data.map(([key, item]: [string, unknown]) => [key, unpack(item)]))
    }
    if (kind === 'error') return new PageError(data)
    if (kind === 'copy') return data
    if (kind === 'promise') return new PagePromise((resolve, reject) => settlers.set(data, { resolve, reject }))
    const standIn = (...args: unknown[]): unknown => {
      tell({ call: data, args: args.map(pack) })
      const given = answer
      if ('error' in given) throw new PageError(given.error)
      return unpack(given.value)
    }
    stale.register(standIn, data)
    return standIn
  }

  function run(id: number, args: unknown[]): Answer {
    try {
      return { value: pack(functions.get(id)?.(...args.map(unpack))) }
    } catch (error) {
      return { error: message(error) }
    }
  }

  line.addEventListener(mine, (event) => {
    const { detail } = event as CustomEvent
    if ('answer' in detail) answer = detail.answer
    else if ('call' in detail) tell({ answer: run(detail.call, detail.args) })
    else if ('forget' in detail) functions.delete(detail.forget)
    else if ('settle' in detail) {
      const settler = settlers.get(detail.settle)
      settlers.delete(detail.settle)
      if ('error' in detail) settler?.reject(new PageError(detail.error))
      else settler?.resolve(unpack(detail.value))
    }
  })

  return { pack, unpack, functions }
}
