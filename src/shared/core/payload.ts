/**
 * What every reader of page payloads starts from. Messages come by structured clone, so a page can send dates, maps
 * and big integers; a bridge script can even meet getters that throw. None of them may end the process.
 */

/** All control characters but tab, line feed and carriage return. */
export const CONTROL_CHARS = /[\0-\x08\x0b\x0c\x0e-\x1f\x7f]/g

type Members = Readonly<Record<string, unknown>>

/** The members of a plain record, each read once; nothing for a list, a map, a date or any other value. */
export function readMembers(value: unknown): Members | undefined {
  try {
    return Object.prototype.toString.call(value) === '[object Object]' ? { ...(value as object) } : undefined
  } catch {
    return undefined
  }
}

/** As `readMembers`, but any member without one of these names refuses the whole record. */
export function readOnlyMembers(value: unknown, names: readonly string[]): Members | undefined {
  const members = readMembers(value)
  return members && Object.keys(members).every((name) => names.includes(name)) ? members : undefined
}

/** `Number`, which runs an object's own code and throws on some, for plain values alone. */
export function toNumber(value: unknown): number {
  return value === null || /^(?:number|string|boolean|bigint)$/.test(typeof value) ? Number(value) : Number.NaN
}

export function isFiniteNumber(value: unknown): value is number {
  return Number.isFinite(value)
}

export function clamp(value: number, least: number, most: number): number {
  return Math.max(least, Math.min(most, value))
}
