import type { JsonRecord } from '../core/json.ts'
import type { Lang } from '../texts/language.ts'
import type { ConfirmClass, PageAccepts, PanelKind } from './contract.ts'
import type { FileMatches, SearchStats } from './search.ts'
import type { PanelTexts } from './strings.ts'

/** What a view asks of the host. `confirmed` among the arguments repeats a request that the person confirmed. */
export interface PanelRequest {
  readonly op: string
  readonly args: JsonRecord
}

export type PanelReply =
  | { readonly ok: true; readonly value?: unknown }
  | { readonly ok: false; readonly message: string; readonly confirm?: ConfirmClass }

/** The first answer that every panel page gets. */
export interface PanelInit {
  readonly kind: PanelKind
  readonly lang: Lang
  readonly platform: NodeJS.Platform
  readonly folderName: string
  readonly theme: PanelTheme
  /** The system reports a screen reader. */
  readonly screenReader: boolean
  /** The page lays the view into a card with round corners. */
  readonly card: boolean
  /** What a view of this kind last kept for this folder. */
  readonly state: unknown
  /** The files that the agent changed. */
  readonly agentPaths: readonly string[]
  readonly strings: PanelTexts
  readonly trusted: boolean
  /** Where a search view is to look. */
  readonly scope?: string
}

export interface PanelTheme {
  readonly dark: boolean
  readonly background: string
}

/** Which file the editor is to show, and how. */
export interface OpenFile {
  readonly path: string
  readonly line?: number
  readonly diff?: 'agent' | 'git'
  readonly staged?: boolean
  /** The file may not exist yet. */
  readonly create?: boolean
}

/** What the host tells a panel view. */
export type PanelViewEvent =
  /** The view appeared or moved: for so long it takes no click. */
  | { readonly type: 'arm'; readonly ms: number }
  | { readonly type: 'claim' | 'screen-reader'; readonly on: boolean }
  /** The view closes now: what it wants kept it must say at once. */
  | { readonly type: 'ending' }
  | { readonly type: 'claim-needed' | 'close-tab' | 'page-focus' | 'term-new' | 'git-changed' }
  /** The person works elsewhere in the window now. */
  | { readonly type: 'left' }
  | { readonly type: 'frame'; readonly card: boolean }
  | ({ readonly type: 'theme' } & PanelTheme)
  | { readonly type: 'trust'; readonly trusted: boolean }
  | ({ readonly type: 'open-file' } & OpenFile)
  | { readonly type: 'reveal' | 'deleted'; readonly path: string }
  | { readonly type: 'scope'; readonly include: string }
  | { readonly type: 'renamed'; readonly from: string; readonly to: string }
  /** `all` when too many changed to name them. */
  | { readonly type: 'fs-change'; readonly paths: readonly string[]; readonly all: boolean }
  | { readonly type: 'agent-changed'; readonly paths: readonly string[] }
  | { readonly type: 'pty-data'; readonly id: string; readonly data: string }
  /** Takes the place of all that the terminal showed: the view had fallen behind. */
  | { readonly type: 'pty-replay'; readonly id: string; readonly data: string }
  | { readonly type: 'pty-exit'; readonly id: string; readonly code: number | null }
  | { readonly type: 'commit-message'; readonly text: string }
  | { readonly type: 'search-results'; readonly searchId: string; readonly batch: readonly FileMatches[] }
  | {
      readonly type: 'search-done'
      readonly searchId: string
      readonly stats?: SearchStats
      readonly timedOut?: true
      readonly error?: string
    }

export interface ReviewedFile {
  readonly path: string
  readonly added: number
  readonly removed: number
  readonly unknown?: true
  readonly created?: true
  readonly deleted?: true
}

/** A file, or some of its lines, that the person asks the agent about. */
interface FileReference {
  readonly path: string
  readonly startLine?: number
  readonly endLine?: number
}

export type PanelShortcut =
  'palette' | 'search' | 'explorer' | 'git' | 'quick-open' | 'terminal' | 'toggle-sidebar' | 'agent'

/** What the host tells the Code page, with the agent connection that it concerns. */
export type PanelEvent = { readonly connId: string } & (
  | { readonly type: 'shortcut'; readonly panelId: string; readonly action: PanelShortcut }
  | { readonly type: 'closed'; readonly panelId: string; readonly reason: 'crashed' | 'conn_ended' }
  | { readonly type: 'opened'; readonly path: string }
  | { readonly type: 'review'; readonly files: readonly ReviewedFile[]; readonly more: number }
  | { readonly type: 'ask'; readonly reference: FileReference }
  | { readonly type: 'terminal-output'; readonly text: string }
  | { readonly type: 'git'; readonly branch: string; readonly changes: number }
  | { readonly type: 'commit-message-requested' }
  | { readonly type: 'command'; readonly command: 'pr' }
  | { readonly type: 'worktree'; readonly folderId: string; readonly label: string; readonly branch: string }
)

/** The events that a page gets only when it said that it understands them. */
export const DECLARED_EVENTS: Readonly<Partial<Record<PanelEvent['type'], PageAccepts>>> = {
  command: 'command',
  review: 'review',
}
