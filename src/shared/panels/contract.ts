import { SHELL_SCHEME } from '../config.ts'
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

/** How much of a confirmation an operation needs: where the click may have been meant for something else, or each time. */
export type ConfirmClass = 'state' | 'always'

/** An operation that the person has to confirm in the view first. Asked again with `confirmed`, it runs. */
export class ConfirmNeeded extends Error {
  readonly confirm: ConfirmClass

  constructor(confirm: ConfirmClass) {
    super('Confirmez cette action dans le panneau.')
    this.confirm = confirm
  }
}

export const PANEL_KINDS = ['explorer', 'editor', 'search', 'git', 'terminal'] as const
export type PanelKind = (typeof PANEL_KINDS)[number]

/** The address of every panel page begins with this. */
export const PANELS_HOST = 'panels'
export const PANELS_ORIGIN = `${SHELL_SCHEME}://${PANELS_HOST}`

/** What only some Code pages understand, and declare when they mount a panel. */
export const PAGE_ACCEPTS = ['command', 'review'] as const
export type PageAccepts = (typeof PAGE_ACCEPTS)[number]

/** How many panels one site page may hold. */
export const MAX_PANELS_PER_PAGE = 24
/** How long after the person asked for a commit message the page may bring it. */
export const COMMIT_MESSAGE_WINDOW_MS = 5 * 60_000
/** How long an input in a panel can carry an operation. */
export const GESTURE_WINDOW_MS = 10_000

/** The largest file that the editor reads or compares. */
export const MAX_EDITOR_FILE = 8 * 1024 * 1024
export const MAX_INSTRUCTIONS_BYTES = 1024 * 1024

/** The folder's instructions for the agent, the first that exists. */
export const FOLDER_INSTRUCTIONS = ['AGENTS.md', 'CLAUDE.md'] as const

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

export type ReadResult = {
  readonly path: string
  /** Where the file lies in the folder, when a link on its path leads there. */
  readonly target?: string
} & (
  | {
      readonly kind: 'text'
      readonly text: string
      readonly encoding: TextEncoding
      readonly readOnly: boolean
      readonly fingerprint: string
      /** In bytes. */
      readonly size: number
    }
  | { readonly kind: 'binary' | 'too_big'; readonly size: number }
  | { readonly kind: 'missing' }
)

/** A conflict leaves the disk as it was. */
export type WriteResult =
  { readonly ok: true; readonly fingerprint: string } | { readonly ok: false; readonly conflict: 'deleted' | 'changed' }
