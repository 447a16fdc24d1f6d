/** An object with named members. Most messages must be one before anything in them is read. */
export type JsonRecord = Record<string, unknown>

export function isRecord(value: unknown): value is JsonRecord {
  return typeof value === 'object' && value !== null && !Array.isArray(value)
}

/** Returns the value when it is a record, otherwise an empty record. Useful for reading optional members. */
export function recordOf(value: unknown): JsonRecord {
  return isRecord(value) ? value : {}
}
