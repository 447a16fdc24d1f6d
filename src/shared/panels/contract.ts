import { SHELL_SCHEME } from '../config.ts'
import { CodedError } from '../core/codedError.ts'
import { asWritten, frenchSpaces } from '../texts/language.ts'
import type { TextEncoding } from './text.ts'

/**
 * The refusal of a panel operation. Its French message is shown in the panels; the messages of other errors never are.
 */
export class PanelError extends CodedError<'panel'> {
  override readonly name = 'PanelError'

  constructor(message: string) {
    super('panel', asWritten(frenchSpaces(message)))
  }
}

/** When an operation needs a confirmation: `state` if the click may be meant for something else, or `always`. */
export type ConfirmClass = 'state' | 'always'

/**
 * Thrown when the person must confirm an operation in the view first. The view repeats the request with `confirmed`.
 */
export class ConfirmNeeded extends Error {
  readonly confirm: ConfirmClass

  constructor(confirm: ConfirmClass) {
    super('Confirmez cette action dans le panneau.')
    this.confirm = confirm
  }
}

export const PANEL_KINDS = ['explorer', 'editor', 'search', 'git', 'terminal'] as const
export type PanelKind = (typeof PANEL_KINDS)[number]

/** The host name in the address of every panel page. */
export const PANELS_HOST = 'panels'
export const PANELS_ORIGIN = `${SHELL_SCHEME}://${PANELS_HOST}`

/** The features that only some Code pages support. A page declares them when it mounts a panel. */
export const PAGE_ACCEPTS = ['command', 'review'] as const
export type PageAccepts = (typeof PAGE_ACCEPTS)[number]

/** How many panels one site page may hold. */
export const MAX_PANELS_PER_PAGE = 24
/** How long after the person requested a commit message the page may deliver it. */
export const COMMIT_MESSAGE_WINDOW_MS = 5 * 60_000
/** How long after a click or a key press in a panel an operation can use it as the person's consent. */
export const GESTURE_WINDOW_MS = 10_000

/** The largest file that the editor reads or compares, in bytes. */
export const MAX_EDITOR_FILE = 8 * 1024 * 1024
export const MAX_INSTRUCTIONS_BYTES = 1024 * 1024

/** The files with a folder's instructions for the agent. The first that exists counts. */
export const FOLDER_INSTRUCTIONS = ['AGENTS.md', 'CLAUDE.md'] as const

/** Stands for the person's own instructions file, which is in no project. It is never used as a path on the disk. */
export const PERSONAL_INSTRUCTIONS = '//kivo/consignes/AGENTS.md'

/** The refusal when a file differs from what the editor showed. */
export const HUNK_CHANGED = 'Le fichier a changé : relisez les changements.'

export interface DirEntry {
  readonly name: string
  readonly path: string
  readonly type: 'dir' | 'file'
  /** True when the entry itself is a link; `type` is then that of its target. */
  readonly link: boolean
  readonly ignored: boolean
}

export interface Listing {
  readonly entries: DirEntry[]
  /** True when the folder has more entries than a listing can contain. */
  readonly truncated: boolean
}

export type ReadResult = {
  readonly path: string
  /** The real path inside the folder, when the requested path goes through a link. */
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

/** The result of a save. After a conflict the file on the disk is unchanged. */
export type WriteResult =
  { readonly ok: true; readonly fingerprint: string } | { readonly ok: false; readonly conflict: 'deleted' | 'changed' }
