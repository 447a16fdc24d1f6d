/**
 * The basic readers for payloads from pages. Messages use structured clone, so a page can send dates, maps and big
 * integers, and a bridge script can even meet getters that throw. None of these values may crash the process.
 */

/** Matches all control characters except tab, line feed and carriage return. */
export const CONTROL_CHARS = /[\0-\x08\x0b\x0c\x0e-\x1f\x7f]/g

type Members = Readonly<Record<string, unknown>>

/** Returns the members of a plain record, each read once, or undefined for lists, maps, dates and other values. */
export function readMembers(value: unknown): Members | undefined {
  try {
    return Object.prototype.toString.call(value) === '[object Object]' ? { ...(value as object) } : undefined
  } catch {
    return undefined
  }
}

/** Returns the members of a plain record, or undefined when it has a member that is not in `names`. */
export function readOnlyMembers(value: unknown, names: readonly string[]): Members | undefined {
  const members = readMembers(value)
  return members && Object.keys(members).every((name) => names.includes(name)) ? members : undefined
}

/** Converts only plain values to a number. `Number` would run an object's own code and throws for some values. */
export function toNumber(value: unknown): number {
  return value === null || /^(?:number|string|boolean|bigint)$/.test(typeof value) ? Number(value) : Number.NaN
}

export function isFiniteNumber(value: unknown): value is number {
  return Number.isFinite(value)
}

export function clamp(value: number, least: number, most: number): number {
  return Math.max(least, Math.min(most, value))
}
