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
 * The messages between the main process and the application's own pages. A page draws each state completely and stores
 * nothing, so the main process can send a state again at any time.
 */

interface PageState<Kind extends string, Label extends string> {
  readonly kind: Kind
  readonly lang: Lang
  /** The texts in that language. */
  readonly labels: Readonly<Record<Label, string>>
}
interface Coloured {
  readonly colors: Palette
}

/** The texts of the title strip that never change. */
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

/** What the recording indicator shows: a recording, or a page that receives the computer's sound. */
export type RecordingLight = 'recording' | 'sound'

/** The state of a main window's title strip. */
export interface TitleState extends PageState<'title', TitleLabel>, Coloured {
  /** The page's title in the form that the window shows. */
  readonly title: string
  readonly fullscreen: boolean
  readonly menuButton: boolean
  readonly menuOpen: boolean
  /** The version of an update that is ready to install. */
  readonly update: string | null
  readonly notice: string | null
  readonly nav: { readonly back: boolean; readonly forward: boolean }
  /** What the page added to the strip. Null when there is nothing or while a question hides it. */
  readonly page: PageTitleBar | null
  /** True when the page added something, even if it is hidden. The strip then uses the colour of the site's sidebar. */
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

/** The page that covers the site while it loads or when it can't be shown. */
export interface OverlayState
  extends PageState<'overlay', 'title' | 'body' | 'retry' | 'retrying' | 'splash'>,
    Coloured {
  readonly mode: OverlayMode
  readonly retrying: boolean
  /** True while the page fades out. Its view is removed shortly after. */
  readonly leaving: boolean
}

/** The drag handle of the quick window. */
interface QuickbarState extends Coloured {
  readonly kind: 'quickbar'
  readonly lang: Lang
}

/** A question for the person, with the window's colours. */
export type ApprovalState = ApprovalViewState & Coloured

export interface ShareSource {
  readonly id: string
  readonly name: string
  readonly kind: 'screen' | 'window'
  /** A data URL, or an empty text. */
  readonly thumb: string
}

/** The dialog in which the person chooses a screen or window to share. */
export interface ShareState
  extends PageState<'share', 'title' | 'body' | 'screens' | 'windows' | 'share' | 'cancel' | 'audio' | 'none'>,
    Coloured {
  readonly sources: readonly ShareSource[]
  /** True when the computer's sound can be shared too. */
  readonly audio: boolean
}

export interface TrustedFolderRow {
  readonly id: string
  readonly name: string
  readonly path: string
  /** True when the subfolders are not trusted. */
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
  /** How many times the person has copied the information. The page shows a confirmation when it increases. */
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

/** The selection of what to capture, on one display. */
export interface CaptureState extends PageState<'capture', (typeof CAPTURE_LABELS)[number]> {
  readonly active: boolean
  readonly mode: CaptureMode
  readonly image: string
  /** The number of image pixels per CSS pixel. */
  readonly scale: number
}

/** A window of another program that can be captured. */
export interface CaptureWindowItem {
  readonly id: string
  readonly name: string
  /** A data URL. */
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

/** The editor for a captured image. It opens in the page where the person made the selection. */
export interface CaptureEditState extends PageState<'capture-edit', (typeof EDIT_LABELS)[number]> {
  readonly image: string
  readonly width: number
  readonly height: number
  readonly scale: number
  readonly stroke: number
  readonly allowText: boolean
  readonly reading: boolean
}

/** A detail in the image that the person may want to hide. */
export interface CaptureSuggestion extends Rect {
  readonly id: string
  readonly kind: SensitiveKind
  readonly text: string
  readonly more: readonly string[]
}

/** The result of the text recognition in the image. */
export interface CaptureSuggestUpdate {
  readonly status: 'done' | 'failed'
  readonly text: string
  readonly suggestions: readonly CaptureSuggestion[]
}

/** The state of a document window. For a PDF the page is only the bar above the browser's PDF viewer. */
export interface DocState extends PageState<'doc', DocLabel>, Coloured {
  readonly name: string
  readonly docKind: DocKind
  readonly mode: 'bar' | 'full'
  readonly bytes?: Uint8Array
  /** True after the document crashed the page, which was then reloaded without it. */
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

/** The object that connects these pages with the main process. Messages get no reply, and calls never throw. */
export interface KivoaiShell {
  onState(listener: (state: LocalPageState) => void): void
  /** Requests the state after the page has loaded. */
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

/** One more than the limit, so that the main process can tell when there were too many. */
const MAX_SENT_EDITS = MAX_EDITS + 1
const MAX_SENT_ID = 64

function numbersOf<Key extends string>(value: unknown, keys: readonly Key[]): Record<Key, number> | undefined {
  if (!isRecord(value)) return undefined
  return Object.fromEntries(keys.map((key) => [key, toNumber(value[key])])) as Record<Key, number>
}

/** Converts the arguments of a page's call into a plain message. The main process validates it again. */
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
