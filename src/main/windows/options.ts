import type { BaseWindow, Session, WebContents, WebContentsView } from 'electron'
import type { Rect } from '../../shared/site/desktop.ts'
import type { Site } from '../../shared/site/site.ts'
import type { Lang } from '../../shared/texts/language.ts'
import type { AppPaths } from '../core/paths.ts'
import type { SettingsStore } from '../core/settingsStore.ts'

/** What the application decides for one main window. */
export interface MainWindowOptions {
  readonly lang: Lang
  readonly site: Site
  readonly settings: Pick<SettingsStore, 'get' | 'set'>
  readonly paths: AppPaths
  readonly appVersion: string
  /** Developer tools may be opened. */
  readonly devtools: boolean
  readonly siteSession: Session
  readonly shellSession: Session
  /** The one window that opens at the saved place and saves its own. */
  readonly primary: boolean
  /** The bounds of the window that this one opens beside. */
  readonly cascadeFrom?: Rect | undefined
  /** A path on the site, checked by the caller. */
  readonly initialPath: string
  /** A page that must be passed before the site lets a developer in. */
  readonly preludeUrl?: string | undefined
  /** The window started in the background: it stays hidden until `firstShow` or `showAndFocus` is called from outside. */
  readonly hiddenStart: boolean

  /** The person is busy in the quick window: this one comes up without taking the keyboard from it. */
  comesQuietly(): boolean
  /** The close button hides the window. */
  hideOnClose(): boolean
  /** The close button minimises the window where it would hide it. */
  minimizeOnClose(): boolean
  /** Whether the window may close for good; may first ask the person. */
  beforeClose(): boolean | Promise<boolean>
  /** Whether a link or a step in the history may end the page that is shown; may first ask the person. */
  beforeLeavePage(): boolean | Promise<boolean>
  onHiddenByClose(): void
  /** The question on screen was covered or the focus changed: accepting must wait its time again. */
  onApprovalRearm(): void
  onApprovalHidden(): void
  /** A page was made in which the person takes decisions: their input there must be followed. */
  onTrustedView(contents: WebContents): void
  /**
   * The page that the site showed is over; everything kept under its id must go. After a crash the window brings the page
   * back by itself: until it has, `hasCrashed` is true.
   */
  onSitePageGone(owner: number, hasCrashed: boolean): void
  onFocus(): void
  onClosed(): void
}

/** What the previews of a window need of it. */
export interface PreviewHost {
  readonly win: BaseWindow
  /** Where the site stands in the window. */
  siteArea(): Rect
  zoomFactor(): number
  /** Lays the view directly above the site. */
  attach(view: WebContentsView): void
  detach(view: WebContentsView): void
  /** The view was hidden: what has the keyboard then is the window's to say. */
  letGo(view: WebContentsView): void
  /** Calls back after every change of layout or zoom, until the answer is called. */
  onLayout(callback: () => void): () => void
}
