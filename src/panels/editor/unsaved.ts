import { isRecord, recordOf } from '../../shared/core/json.ts'
import type { TextEncoding } from '../../shared/panels/text.ts'

/**
 * The version of the file that an unsaved text is based on. Only the part that differs from the unsaved text is stored,
 * because the two are mostly the same.
 */
export interface UnsavedBase {
  readonly fingerprint: string | null
  readonly encoding: TextEncoding
  /** True when the file did not exist. */
  readonly missing: boolean
  /** How many characters both texts share at the start and at the end, and the older text between them. */
  readonly start: number
  readonly end: number
  readonly between: string
}

/** The state that the editor saves in the main process for the next editor of the same folder. */
export interface EditorPageState {
  readonly tabs: readonly { readonly path: string; readonly diff?: 'agent' }[]
  readonly active?: string
  /** The full text of every unsaved document, by path. */
  readonly dirty: Readonly<Record<string, string>>
  readonly bases: Readonly<Record<string, UnsavedBase>>
}

export function withoutCommon(older: string, text: string): Pick<UnsavedBase, 'start' | 'end' | 'between'> {
  const shorter = Math.min(older.length, text.length)
  let start = 0
  while (start < shorter && older.charCodeAt(start) === text.charCodeAt(start)) start++
  let end = 0
  while (end < shorter - start && older.charCodeAt(older.length - 1 - end) === text.charCodeAt(text.length - 1 - end))
    end++
  return { start, end, between: older.slice(start, older.length - end) }
}

export function withCommon({ start, end, between }: ReturnType<typeof withoutCommon>, text: string): string {
  return text.slice(0, start) + between + text.slice(text.length - end)
}

export interface Unsaved {
  readonly text: string
  readonly base: UnsavedBase
}

/** The base of a text that was stored without one. It matches no file, so every save asks before it overwrites one. */
const UNKNOWN_BASE: UnsavedBase = { fingerprint: null, encoding: 'utf8', missing: false, start: 0, end: 0, between: '' }

/** Reads the unsaved texts from a saved state, by path. */
export function readUnsaved(state: unknown): Map<string, Unsaved> {
  const { dirty, bases } = recordOf(state)
  const known = recordOf(bases)
  const texts = new Map<string, Unsaved>()
  for (const [path, text] of Object.entries(recordOf(dirty))) {
    const base = Object.hasOwn(known, path) && isRecord(known[path]) ? known[path] : {}
    if (typeof text === 'string') texts.set(path, { text, base: { ...UNKNOWN_BASE, ...base } })
  }
  return texts
}
