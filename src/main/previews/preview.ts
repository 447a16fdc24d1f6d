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
  /** Where it stands in the window; nothing while it is hidden. */
  readonly bounds: Rect | undefined
  /** Settles when the load ended; it may fail. */
  load(address: string): Promise<void>
  /** Asks the server for everything again. */
  reload(): void
  canGoBack(): boolean
  goBack(): void
  /** Hidden without a size. */
  place(bounds: Rect): void
  /** Gives it the screen of a small device, or its own again. */
  setScreen(screen: Size | undefined): void
  capture(): Promise<PagePicture>
  /** Runs a script where the page's own scripts see nothing of it. */
  run(script: string): Promise<unknown>
  close(): void
}

/** The main window under a Code page. */
export interface PreviewWindow {
  /** The platform's window, by which this one is known. */
  readonly win: object
  readonly closed: boolean
  siteArea(): Rect
  zoomFactor(): number
  onLayout(callback: () => void): () => void
  /** Lays a new page directly above the site. */
  createPage(listeners: PageListeners): PreviewPage
}

export interface Preview {
  readonly id: string
  /** The site's page that opened it, and which of its agents works in the folder. */
  readonly owner: number
  readonly connId: string
  readonly folder: string
  readonly window: PreviewWindow
  readonly page: PreviewPage
  readonly unlisten: () => void
  /** Where the Code page wants it, in pixels of that page. */
  wanted: Rect
  device: Device
  placed: Rect | undefined
  /** When what the person sees there last changed its place or its page. */
  movedAt: number
  /** It shows an error in place of its address. */
  failed: boolean
  /** What was told of its document: errors and warnings, and refused origins. */
  consoleCount: number
  readonly refused: Set<string>
  pick: PendingPick | undefined
}
