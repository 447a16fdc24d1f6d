import { CodedError } from '../core/codedError.ts'
import { asWritten, frenchSpaces } from '../texts/language.ts'
import type { TextEncoding } from './text.ts'

/** The refusal of a panel operation: a French message, which the panels show as it is. Other errors never reach them. */
export class PanelError extends CodedError<'panel'> {
  override readonly name = 'PanelError'

  constructor(message: string) {
    super('panel', asWritten(frenchSpaces(message)))
  }
}

/** The largest file that the editor reads or compares. */
export const MAX_EDITOR_FILE = 8 * 1024 * 1024
export const MAX_INSTRUCTIONS_BYTES = 1024 * 1024

/** Stands for the person's own instructions file, which lies in no project; it never names a file on the disk. */
export const PERSONAL_INSTRUCTIONS = '//kivo/consignes/AGENTS.md'

/** The refusal when a file is no longer what the editor showed. */
export const HUNK_CHANGED = 'Le fichier a changé : relisez les changements.'

export interface DirEntry {
  readonly name: string
  readonly path: string
  readonly type: 'dir' | 'file'
  /** The entry itself is a link; `type` tells what it leads to. */
  readonly link: boolean
  readonly ignored: boolean
}

export interface Listing {
  readonly entries: DirEntry[]
  /** There may be more entries than a listing holds. */
  readonly truncated: boolean
}

export type ReadResult =
  | {
      readonly kind: 'text'
      readonly path: string
      readonly text: string
      readonly encoding: TextEncoding
      readonly readOnly: boolean
      readonly fingerprint: string
      /** In bytes. */
      readonly size: number
    }
  | { readonly kind: 'binary' | 'too_big'; readonly path: string; readonly size: number }
  | { readonly kind: 'missing'; readonly path: string }

/** A conflict leaves the disk as it was. */
export type WriteResult =
  { readonly ok: true; readonly fingerprint: string } | { readonly ok: false; readonly conflict: 'deleted' | 'changed' }
