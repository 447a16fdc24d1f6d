import { isRecord, recordOf } from '../../shared/core/json.ts'
import type { TextEncoding } from '../../shared/panels/text.ts'

/**
 * What an unsaved text was written upon: the version of the file that the editor last knew. Only where the two differ is the
 * older text kept, since they mostly hold the same.
 */
export interface UnsavedBase {
  readonly fingerprint: string | null
  readonly encoding: TextEncoding
  /** There was no such file. */
  readonly missing: boolean
  /** How many characters both begin with, and end with, and what the older text has between. */
  readonly start: number
  readonly end: number
  readonly between: string
}

/** What the editor leaves with the application, for the next editor of the same folder. */
export interface EditorPageState {
  readonly tabs: readonly { readonly path: string; readonly diff?: 'agent' }[]
  readonly active?: string
  /** The full text of every document that is not saved. */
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

/** Of a text that came without one: a version that no disk holds, so that nothing is overwritten without a question. */
const UNKNOWN_BASE: UnsavedBase = { fingerprint: null, encoding: 'utf8', missing: false, start: 0, end: 0, between: '' }

/** The unsaved texts of a kept state, by path. */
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
