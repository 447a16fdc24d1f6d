/** An object with named members: what most messages must be before anything else is read of them. */
export type JsonRecord = Record<string, unknown>

export function isRecord(value: unknown): value is JsonRecord {
  return typeof value === 'object' && value !== null && !Array.isArray(value)
}

/** The value if it is a record, else one without members: for reading members that may be absent anyway. */
export function recordOf(value: unknown): JsonRecord {
  return isRecord(value) ? value : {}
}
