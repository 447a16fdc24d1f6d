import { CodedError } from '../../shared/core/codedError.ts'
import type { Device } from '../../shared/previews/preview.ts'
import type { Rect, Size } from '../../shared/site/desktop.ts'
import type { Picture } from '../core/encodeCapture.ts'
import type { PendingPick } from './picker.ts'
import type { PageListeners } from './previewPage.ts'

type PreviewErrorCode = 'unknown' | 'refused' | 'invalid' | 'no_connection' | 'gesture_required'

export class PreviewError extends CodedError<PreviewErrorCode> {}

interface PagePicture extends Picture {
  crop(part: Rect): Picture
}

/** The native view of a preview. */
export interface PreviewPage {
  readonly id: number
  readonly gone: boolean
  readonly focused: boolean
  readonly address: string
  readonly title: string
  /** The bounds in the window. Undefined while the view is hidden. */
  readonly bounds: Rect | undefined
  /** Loads an address. Settles when the load has ended; rejects if it failed. */
  load(address: string): Promise<void>
  /** Reloads the page without the cache. */
  reload(): void
  canGoBack(): boolean
  goBack(): void
  /** Sets the bounds. A view without width or height is hidden. */
  place(bounds: Rect): void
  /** Emulates the screen of a small device, or stops that if `screen` is undefined. */
  setScreen(screen: Size | undefined): void
  capture(): Promise<PagePicture>
  /** Runs a script in an isolated world, which the page's own scripts can't see. */
  run(script: string): Promise<unknown>
  close(): void
}

/** The main window that shows a Code page. */
export interface PreviewWindow {
  /** Electron's window object, which identifies the window. */
  readonly win: object
  readonly closed: boolean
  siteArea(): Rect
  zoomFactor(): number
  onLayout(callback: () => void): () => void
  /** Creates a page directly above the site. */
  createPage(listeners: PageListeners): PreviewPage
}

export interface Preview {
  readonly id: string
  /** The id of the site's page that opened the preview, and the connection whose agent works in the folder. */
  readonly owner: number
  readonly connId: string
  readonly folder: string
  readonly window: PreviewWindow
  readonly page: PreviewPage
  readonly unlisten: () => void
  /** The bounds that the Code page requested, in CSS pixels of that page. */
  wanted: Rect
  device: Device
  placed: Rect | undefined
  /** When the preview last moved or changed its page. Clicks shortly after that don't count. */
  movedAt: number
  /** Whether the preview shows an error page. */
  failed: boolean
  /** What was already reported about the current document: the number of console messages, and the refused origins. */
  consoleCount: number
  readonly refused: Set<string>
  pick: PendingPick | undefined
}
