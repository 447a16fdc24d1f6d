import type { KivoActivity } from '../agent/kivoActivity.ts'
import type { ApprovalCount, ApprovalViewState } from '../approvals/kinds.ts'
import { textOf } from '../approvals/visible.ts'
import { MAX_CAPTURE_TEXT, MAX_EDITS } from '../capture/redact.ts'
import type { SensitiveKind } from '../capture/sensitive.ts'
import { isRecord, type JsonRecord, recordOf } from '../core/json.ts'
import { toNumber } from '../core/payload.ts'
import type { DocKind } from '../documents/kinds.ts'
import type { DocLabel } from '../documents/labels.ts'
import type { CaptureMode, Rect } from '../site/desktop.ts'
import type { Lang } from '../texts/language.ts'
import type { Palette } from './palette.ts'
import type { PageTitleBar } from './titleBar.ts'

/**
 * What the application's own pages are told, and what they may say. A page draws the whole of each state it is sent and
 * keeps nothing of its own, so a state can be sent again at any time.
 */

interface PageState<Kind extends string, Label extends string> {
  readonly kind: Kind
  readonly lang: Lang
  /** Already in that language. */
  readonly labels: Readonly<Record<Label, string>>
}
interface Coloured {
  readonly colors: Palette
}

/** The texts of the title strip that say the same at all times. */
export const TITLE_LABELS = [
  'menu',
  'update',
  'updateShort',
  'back',
  'forward',
  'sidebarShow',
  'sidebarHide',
  'surface',
  'chat',
  'code',
  'kivoWorking',
  'kivoWaiting',
  'kivoAsking',
  'kivoFolders',
  'kivoPlaceWorking',
  'kivoPlaceWaiting',
  'kivoPlaceAsking',
  'kivoAwake',
  'remoteWaiting',
  'remoteAttached',
  'remoteAttachedBy',
  'remoteReconnecting',
  'remoteStop',
  'remoteHint',
  'remoteConfirming',
] as const
export type TitleLabel = (typeof TITLE_LABELS)[number] | 'recording' | 'recordingStop'

/** The light of a recording, or of the computer's sound given to a page. */
export type RecordingLight = 'recording' | 'sound'

/** The title strip of a main window. */
export interface TitleState extends PageState<'title', TitleLabel>, Coloured {
  /** The page's title as the window shows it. */
  readonly title: string
  readonly fullscreen: boolean
  readonly menuButton: boolean
  readonly menuOpen: boolean
  /** The version of an update that is ready. */
  readonly update: string | null
  readonly notice: string | null
  readonly nav: { readonly back: boolean; readonly forward: boolean }
  /** Also null while a question hides what the page declared. */
  readonly page: PageTitleBar | null
  /** The page declared a bar, hidden or not: the strip then takes the colour of the site's sidebar. */
  readonly chrome: boolean
  readonly kivo: KivoActivity | null
  readonly recording: RecordingLight | null
  readonly remote: {
    readonly state: 'waiting' | 'reconnecting' | 'attached' | 'confirming'
    readonly client?: string
    readonly notice?: string
  } | null
}

export type OverlayMode = 'splash' | 'offline' | 'unreachable' | 'crashed'

/** What covers the site while it starts, or when it cannot be shown. */
export interface OverlayState
  extends PageState<'overlay', 'title' | 'body' | 'retry' | 'retrying' | 'splash'>,
    Coloured {
  readonly mode: OverlayMode
  readonly retrying: boolean
  /** The page fades out; its view goes a moment later. */
  readonly leaving: boolean
}

/** The grip of the quick window. */
interface QuickbarState extends Coloured {
  readonly kind: 'quickbar'
  readonly lang: Lang
}

/** A question for the person; the window adds its colours to what the queue rendered. */
export type ApprovalState = ApprovalViewState & Coloured

export interface ShareSource {
  readonly id: string
  readonly name: string
  readonly kind: 'screen' | 'window'
  /** A data address, or empty. */
  readonly thumb: string
}

/** The choice of a screen or window to share. */
export interface ShareState
  extends PageState<'share', 'title' | 'body' | 'screens' | 'windows' | 'share' | 'cancel' | 'audio' | 'none'>,
    Coloured {
  readonly sources: readonly ShareSource[]
  /** The computer's sound can be shared too. */
  readonly audio: boolean
}

export interface TrustedFolderRow {
  readonly id: string
  readonly name: string
  readonly path: string
  /** Its subfolders are not trusted with it. */
  readonly exact: boolean
  readonly hidden: boolean
}

export interface TrustedState
  extends PageState<
      'trusted',
      | 'title'
      | 'intro'
      | 'empty'
      | 'exact'
      | 'remove'
      | 'removeLabel'
      | 'clear'
      | 'clearQuestion'
      | 'clearYes'
      | 'cancel'
      | 'close'
      | 'hidden'
    >,
    Coloured {
  readonly folders: readonly TrustedFolderRow[]
}

interface AboutState
  extends PageState<
      'about',
      'title' | 'version' | 'rights' | 'help' | 'whatsNew' | 'contact' | 'licenses' | 'copy' | 'copied' | 'close'
    >,
    Coloured {
  /** How often the information has been copied: the page tells when it grows. */
  readonly copies: number
}

export const CAPTURE_LABELS = [
  'region',
  'window',
  'screen',
  'modes',
  'cancel',
  'hint',
  'screenHint',
  'windowHint',
  'noWindows',
  'loading',
] as const

/** The choice of what to capture, on one display. */
export interface CaptureState extends PageState<'capture', (typeof CAPTURE_LABELS)[number]> {
  readonly active: boolean
  readonly mode: CaptureMode
  readonly image: string
  /** Picture pixels in one unit of the page. */
  readonly scale: number
}

/** A window of another program that can be captured. */
export interface CaptureWindowItem {
  readonly id: string
  readonly name: string
  /** A data address. */
  readonly thumb: string
}

export const EDIT_LABELS = [
  'toolbar',
  'mask',
  'arrow',
  'box',
  'undo',
  'textOnly',
  'attach',
  'attachText',
  'cancel',
  'hint',
  'reading',
  'found1',
  'foundN',
  'maskAll',
  'email',
  'phone',
  'iban',
  'card',
  'textNote',
  'textEmpty',
  'textFailed',
  'textLabel',
  'maskedWord',
  'textMasked',
  'textHandMasks',
] as const

/** The editor that follows in the chosen page. */
export interface CaptureEditState extends PageState<'capture-edit', (typeof EDIT_LABELS)[number]> {
  readonly image: string
  readonly width: number
  readonly height: number
  readonly scale: number
  readonly stroke: number
  readonly allowText: boolean
  readonly reading: boolean
}

/** Something in the picture that the person may want to hide. */
export interface CaptureSuggestion extends Rect {
  readonly id: string
  readonly kind: SensitiveKind
  readonly text: string
  readonly more: readonly string[]
}

/** What reading the picture's text has brought. */
export interface CaptureSuggestUpdate {
  readonly status: 'done' | 'failed'
  readonly text: string
  readonly suggestions: readonly CaptureSuggestion[]
}

/** A document, or the bar alone above the browser's viewer of a PDF. */
export interface DocState extends PageState<'doc', DocLabel>, Coloured {
  readonly name: string
  readonly docKind: DocKind
  readonly mode: 'bar' | 'full'
  readonly bytes?: Uint8Array
  /** The document was too much for the page, which has begun anew without it. */
  readonly failed?: boolean
}

export type LocalPageState =
  | TitleState
  | OverlayState
  | QuickbarState
  | ApprovalState
  | (ApprovalCount & Coloured)
  | ShareState
  | TrustedState
  | AboutState
  | CaptureState
  | CaptureEditState
  | DocState
  | ({ readonly kind: 'docColors' } & Coloured)

/** The one object of these pages. Nothing sent is ever answered, and no argument makes a call fail. */
export interface KivoaiShell {
  onState(listener: (state: LocalPageState) => void): void
  /** The page has mounted and wants its state. */
  ready(): void
  retry(): void
  openMenu(x: number, y: number): void
  installUpdate(): void
  titleClick(click: { kind: string; id?: string; anchor?: { x: number; width: number } }): void
  captureShown(): void
  captureMode(mode: CaptureMode): void
  captureDone(choice: {
    kind: string
    id?: string
    rect?: { x: number; y: number; width: number; height: number }
  }): void
  onCaptureMode(listener: (mode: unknown) => void): void
  onCaptureWindows(listener: (windows: unknown[]) => void): void
  captureEditDone(answer: { action: string; edits?: readonly unknown[]; text?: string }): void
  onCaptureSuggest(listener: (update: JsonRecord) => void): void
  aboutLink(which: string): void
  aboutClose(): void
  approvalAnswer(key: string, optionId: string): void
  shareDone(choice: { id: string; audio: boolean } | null): void
  docAction(action: 'reveal' | 'close'): void
  trustedAction(action: { kind: 'remove'; id: string } | { kind: 'clear' | 'close' }): void
}

/** One more than an image may have, so that the main process sees that there were too many. */
const MAX_SENT_EDITS = MAX_EDITS + 1
const MAX_SENT_ID = 64

function numbersOf<Key extends string>(value: unknown, keys: readonly Key[]): Record<Key, number> | undefined {
  if (!isRecord(value)) return undefined
  return Object.fromEntries(keys.map((key) => [key, toNumber(value[key])])) as Record<Key, number>
}

/** What each message of a page carries, whatever the page gave. The main process reads and bounds it once more. */
export const shellPayload = {
  titleClick(value: unknown) {
    const click = recordOf(value)
    const anchor = numbersOf(click.anchor, ['x', 'width'])
    return {
      kind: textOf(click.kind),
      ...(typeof click.id === 'string' && { id: click.id }),
      ...(anchor && { anchor }),
    }
  },
  captureDone(value: unknown) {
    const choice = recordOf(value)
    const rect = numbersOf(choice.rect, ['x', 'y', 'width', 'height'])
    return {
      kind: textOf(choice.kind ?? 'cancel'),
      ...(typeof choice.id === 'string' && { id: choice.id }),
      ...(rect && { rect }),
    }
  },
  captureEditDone(value: unknown) {
    const answer = recordOf(value)
    if (answer.action === 'attach') return { action: 'attach', edits: plainCopy(answer.edits) }
    if (answer.action === 'text') return { action: 'text', text: textOf(answer.text).slice(0, MAX_CAPTURE_TEXT) }
    return { action: 'cancel' }
  },
  shareDone(value: unknown) {
    const choice = recordOf(value)
    return typeof choice.id === 'string' ? { id: choice.id, audio: choice.audio === true } : null
  },
  docAction(value: unknown) {
    return { action: value === 'reveal' ? 'reveal' : 'close' }
  },
  trustedAction(value: unknown) {
    const action = recordOf(value)
    if (action.kind === 'remove') return { kind: 'remove', id: textOf(action.id).slice(0, MAX_SENT_ID) }
    return { kind: action.kind === 'clear' ? 'clear' : 'close' }
  },
} as const

function plainCopy(edits: unknown): unknown[] {
  if (!Array.isArray(edits)) return []
  try {
    return JSON.parse(JSON.stringify(edits.slice(0, MAX_SENT_EDITS)))
  } catch {
    return []
  }
}
