import type { BaseWindow, Session, WebContents, WebContentsView } from 'electron'
import type { Rect } from '../../shared/site/desktop.ts'
import type { Site } from '../../shared/site/site.ts'
import type { Lang } from '../../shared/texts/language.ts'
import type { AppPaths } from '../core/paths.ts'
import type { SettingsStore } from '../core/settingsStore.ts'

/** The values and callbacks that the application gives to a main window. */
export interface MainWindowOptions {
  readonly lang: Lang
  readonly site: Site
  readonly settings: Pick<SettingsStore, 'get' | 'set'>
  readonly paths: AppPaths
  readonly appVersion: string
  /** Whether developer tools may be opened. */
  readonly devtools: boolean
  readonly siteSession: Session
  readonly shellSession: Session
  /** Whether this is the window that opens at the saved place and saves its own. There is only one. */
  readonly primary: boolean
  /** The bounds of an open window. The new window opens beside it. */
  readonly cascadeFrom?: Rect | undefined
  /** The path on the site that opens first. The caller has validated it. */
  readonly initialPath: string
  /** The page that a developer must pass before the site opens. */
  readonly preludeUrl?: string | undefined
  /** Whether the window stays hidden until `firstShow` or `showAndFocus`, after a start in the background. */
  readonly hiddenStart: boolean

  /** Whether the window must not take the focus when it first appears, because the person works in the quick window. */
  comesQuietly(): boolean
  /** Whether the close button hides the window. */
  hideOnClose(): boolean
  /** Whether the close button minimises the window instead of hiding it. */
  minimizeOnClose(): boolean
  /** Whether the window may close. May ask the person first. */
  beforeClose(): boolean | Promise<boolean>
  /** Whether a link or a history step may end the current page. May ask the person first. */
  beforeLeavePage(): boolean | Promise<boolean>
  onHiddenByClose(): void
  /** Called when the approval question was covered or the focus changed. Its delay must then start again. */
  onApprovalRearm(): void
  onApprovalHidden(): void
  /** Called with each new page in which the person takes decisions. The application tracks the input there. */
  onTrustedView(contents: WebContents): void
  /**
   * Called when the site's page was replaced, crashed or destroyed. Everything stored under its id must be removed.
   * After a crash, `hasCrashed` is true until the window has reloaded the page.
   */
  onSitePageGone(owner: number, hasCrashed: boolean): void
  onFocus(): void
  onClosed(): void
}

/** What a window offers to its previews. */
export interface PreviewHost {
  readonly win: BaseWindow
  /** The bounds of the site's view in the window. */
  siteArea(): Rect
  zoomFactor(): number
  /** Adds the view directly above the site. */
  attach(view: WebContentsView): void
  detach(view: WebContentsView): void
  /** Must be called after the view was hidden. The window then moves the focus if the view had it. */
  letGo(view: WebContentsView): void
  /** Calls the callback after every change of layout or zoom. The returned function unsubscribes it. */
  onLayout(callback: () => void): () => void
}
