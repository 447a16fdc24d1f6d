/**
 * Encodes messages between the main process and pages as text, with everything that a structured clone keeps. The same
 * source runs in Node and, as text, in pages, so it can use nothing from outside.
 */
export function makeCodec() {
  // The keys must equal the type tags that `pack` writes for views, because `unpack` picks the
  // constructor by that name.
  const views: Record<string, new (buffer: ArrayBuffer) => ArrayBufferView> = {
    Int8Array,
    Uint8Array,
    Uint8ClampedArray,
    Int16Array,
    Uint16Array,
    Int32Array,
    Uint32Array,
    Float32Array,
    Float64Array,
    DataView,
  }

  function toText(bytes: Uint8Array): string {
    let binary = ''
    // Each byte becomes one argument of `fromCharCode`, and engines limit how many a call can
    // take. So 70,000 bytes go in three rounds: 32,768, 32,768 and 4,464.
    for (let at = 0; at < bytes.length; at += 0x8000) {
      binary += String.fromCharCode.apply(null, Array.from(bytes.subarray(at, at + 0x8000)))
    }
    return btoa(binary)
  }

  function toBytes(text: string): Uint8Array<ArrayBuffer> {
    const binary = atob(text)
    const bytes = new Uint8Array(binary.length)
    for (let at = 0; at < binary.length; at++) bytes[at] = binary.charCodeAt(at)
    return bytes
  }

  // The error leaves `encode`, so one such value anywhere inside a message stops the whole
  // message.
  function refuse(value: unknown): never {
    throw new Error(`${typeof value === 'function' ? 'A function' : 'An object'} could not be cloned.`)
  }

  /**
   * Packs a value for JSON. What JSON would lose becomes a record with the single key `$`, and records that have such a
   * key are wrapped.
   */
  function pack(value: unknown, around: readonly object[]): unknown {
    // JSON would drop undefined members and write NaN and the infinities as null, so these checks
    // come before plain values are let through.
    if (value === undefined) return { $: ['undefined'] }
    if (typeof value === 'number' && !Number.isFinite(value)) return { $: ['number', String(value)] }
    if (typeof value === 'bigint') return { $: ['bigint', String(value)] }
    if (typeof value === 'function' || typeof value === 'symbol') return refuse(value)
    if (typeof value !== 'object' || value === null) return value
    // `around` holds only the ancestors of the value. A cycle is therefore refused instead of
    // recursing forever, while an object that occurs twice side by side is packed twice and
    // arrives as two copies.
    if (around.includes(value)) return refuse(value)
    const inside = [...around, value]
    if (Array.isArray(value)) return value.map((item) => pack(item, inside))
    if (value instanceof Date) return { $: ['date', value.getTime()] }
    if (value instanceof RegExp) return { $: ['regexp', value.source, value.flags] }
    if (value instanceof Map) return { $: ['map', [...value].map((pair) => pack(pair, inside))] }
    if (value instanceof Set) return { $: ['set', [...value].map((item) => pack(item, inside))] }
    if (value instanceof Error) return { $: ['error', value.name, value.message, value.stack] }
    if (value instanceof ArrayBuffer) return { $: ['ArrayBuffer', toText(new Uint8Array(value))] }
    if (ArrayBuffer.isView(value)) {
      // Cuts the name out of the tag: '[object Uint8Array]' gives 'Uint8Array'. A Node `Buffer`
      // has the same tag, so it arrives as a plain `Uint8Array`.
      const name = Object.prototype.toString.call(value).slice(8, -1)
      // Offset and length matter here, because a view may cover only part of a larger buffer.
      return { $: [name, toText(new Uint8Array(value.buffer, value.byteOffset, value.byteLength))] }
    }
    if (value instanceof Promise || value instanceof WeakMap) return refuse(value)
    const record: Record<string, unknown> = {}
    for (const [key, item] of Object.entries(value)) record[key] = pack(item, inside)
    // Without the wrapper, a record's own `$` could pass for a tag: { $: 1 } travels as { $:
    // ['record', { $: 1 }] }.
    return '$' in record ? { $: ['record', record] } : record
  }

  function unpackRecord(value: object): Record<string, unknown> {
    const record: Record<string, unknown> = {}
    for (const [key, item] of Object.entries(value)) {
      // A key named `__proto__` must become a normal property, not the prototype.
      Object.defineProperty(record, key, { value: unpack(item), writable: true, enumerable: true, configurable: true })
    }
    return record
  }

  function unpack(value: unknown): unknown {
    if (typeof value !== 'object' || value === null) return value
    if (Array.isArray(value)) return value.map(unpack)
    if (!('$' in value) || !Array.isArray(value.$)) return unpackRecord(value)
    const [kind, data, more, stack] = value.$
    if (kind === 'undefined') return undefined
    if (kind === 'number') return Number(data)
    if (kind === 'bigint') return BigInt(data)
    if (kind === 'date') return new Date(data)
    if (kind === 'regexp') return new RegExp(data, more)
    // Each packed pair is an array, so `unpack` returns it as the key and value that `Map`
    // expects.
    if (kind === 'map') return new Map(data.map(unpack))
    if (kind === 'set') return new Set(data.map(unpack))
    // Skips `unpack` for the record itself, which would read its `$` as a tag again. The members
    // are still unpacked.
    if (kind === 'record') return unpackRecord(data)
    if (kind === 'ArrayBuffer') return toBytes(data).buffer
    if (kind === 'error') return Object.assign(new Error(more), { name: data, stack })
    // The decoded bytes fill a new buffer from offset 0, so wide elements such as those of
    // `Float64Array` are aligned wherever the original view began.
    const View = views[kind]
    return View ? new View(toBytes(data).buffer) : undefined
  }

  return {
    encode: (value: unknown): string => JSON.stringify(pack(value, [])),
    // Without a `$` key, the text is plain JSON.
    decode: (text: string): unknown => (text.includes('"$"') ? unpack(JSON.parse(text)) : JSON.parse(text)),
  }
}

export type Codec = ReturnType<typeof makeCodec>
