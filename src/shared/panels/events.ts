import type { JsonRecord } from '../core/json.ts'
import type { Lang } from '../texts/language.ts'
import type { ConfirmClass, PageAccepts, PanelKind } from './contract.ts'
import type { FileMatches, SearchStats } from './search.ts'
import type { PanelTexts } from './strings.ts'

/** A request of a view to the host. `confirmed` in `args` marks the repeated request, after the person confirmed it. */
export interface PanelRequest {
  readonly op: string
  readonly args: JsonRecord
}

export type PanelReply =
  | { readonly ok: true; readonly value?: unknown }
  | { readonly ok: false; readonly message: string; readonly confirm?: ConfirmClass }

/** The first response that every panel page gets. */
export interface PanelInit {
  readonly kind: PanelKind
  readonly lang: Lang
  readonly platform: NodeJS.Platform
  readonly folderName: string
  readonly theme: PanelTheme
  /** True when the system reports a screen reader. */
  readonly screenReader: boolean
  /** True when the site's page shows the view in a card with round corners. */
  readonly card: boolean
  /** The state that a view of this kind last saved for this folder. */
  readonly state: unknown
  /** The files that the agent changed. */
  readonly agentPaths: readonly string[]
  readonly strings: PanelTexts
  readonly trusted: boolean
  /** The folder or pattern that a search view starts with. */
  readonly scope?: string
}

export interface PanelTheme {
  readonly dark: boolean
  readonly background: string
}

/** The file that the editor shows, and how. */
export interface OpenFile {
  readonly path: string
  readonly line?: number
  readonly diff?: 'agent' | 'git'
  readonly staged?: boolean
  /** The file may not exist yet. */
  readonly create?: boolean
}

/** The events that the host sends to a panel view. */
export type PanelViewEvent =
  /** The view appeared or moved, and ignores clicks for `ms`. */
  | { readonly type: 'arm'; readonly ms: number }
  | { readonly type: 'claim' | 'screen-reader'; readonly on: boolean }
  /** The view is about to close. It must send the state that it wants to keep immediately. */
  | { readonly type: 'ending' }
  | { readonly type: 'claim-needed' | 'close-tab' | 'page-focus' | 'term-new' | 'git-changed' }
  /** The keyboard focus moved elsewhere in the window. Only the explorer gets this event. */
  | { readonly type: 'left' }
  | { readonly type: 'frame'; readonly card: boolean }
  | ({ readonly type: 'theme' } & PanelTheme)
  | { readonly type: 'trust'; readonly trusted: boolean }
  | ({ readonly type: 'open-file' } & OpenFile)
  | { readonly type: 'reveal' | 'deleted'; readonly path: string }
  | { readonly type: 'scope'; readonly include: string }
  | { readonly type: 'renamed'; readonly from: string; readonly to: string }
  /** `all` is true when too many files changed to list them. */
  | { readonly type: 'fs-change'; readonly paths: readonly string[]; readonly all: boolean }
  | { readonly type: 'agent-changed'; readonly paths: readonly string[] }
  | { readonly type: 'pty-data'; readonly id: string; readonly data: string }
  /** Replaces everything that the terminal showed, because the view had fallen behind. */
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

/** The events that the host sends to the Code page, with the agent's connection that they belong to. */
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

/** The events that a page gets only if it declared that it accepts them. */
export const DECLARED_EVENTS: Readonly<Partial<Record<PanelEvent['type'], PageAccepts>>> = {
  command: 'command',
  review: 'review',
}
