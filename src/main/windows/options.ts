import type { BaseWindow, NativeImage, Session, View, WebContents, WebContentsView } from 'electron'
import type { KivoActivity } from '../../shared/agent/kivoActivity.ts'
import type { ApprovalViewState } from '../../shared/approvals/kinds.ts'
import type { Rect } from '../../shared/site/desktop.ts'
import type { Site } from '../../shared/site/site.ts'
import type { SiteTheme } from '../../shared/site/siteReaders.ts'
import type { Lang } from '../../shared/texts/language.ts'
import type { RecordingLight } from '../../shared/windows/localPage.ts'
import type { Palette } from '../../shared/windows/palette.ts'
import type { PageTitleBar, TitleAction, TitleClick } from '../../shared/windows/titleBar.ts'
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

  /** The close button hides the window. */
  hideOnClose(): boolean
  /** The close button minimises the window where it would hide it. */
  minimizeOnClose(): boolean
  /** Whether the window may close for good; may first ask the person. */
  beforeClose(): boolean | Promise<boolean>
  /** Whether a step in the history may end the page that is shown; may first ask the person. */
  beforeLeavePage(): boolean | Promise<boolean>
  onHiddenByClose(): void
  /** The question on screen was covered or the focus changed: accepting must wait its time again. */
  onApprovalRearm(): void
  onApprovalHidden(): void
  /** A page was made in which the person takes decisions: their input there must be followed. */
  onTrustedView(contents: WebContents): void
  /** The page that the site showed is over; everything kept under its id must go. */
  onSitePageGone(owner: number): void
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
  attach(view: View): void
  detach(view: View): void
  /** Calls back after every change of layout or zoom, until the answer is called. */
  onLayout(callback: () => void): () => void
}

/** How far a page of the window is steered from another device. */
export interface RemoteIndicator {
  readonly state: '' | 'waiting' | 'reconnecting' | 'attached' | 'confirming'
  readonly client?: string
  readonly notice?: string
}

/**
 * A window with the chat site under the application's own title strip. Once it is closed every operation does nothing and
 * answers none or false.
 */
export interface MainWindowOperations {
  readonly win: BaseWindow
  readonly site: WebContentsView
  readonly title: WebContentsView

  readonly visible: boolean
  readonly focused: boolean
  /** Where the window stands when it is not maximised. */
  readonly bounds: Rect | undefined
  readonly isPrimary: boolean
  setPrimary(on: boolean): void
  /** Shows the window unless it was shown before. */
  firstShow(): void
  /** The same for when nobody asked for the window: after a start in the background that is no reason to appear. */
  showByItself(): void
  showAndFocus(): void
  hide(): void
  /** Closes for good, whatever the close rules say. */
  close(): void
  /** From now on the close button closes for good. */
  prepareQuit(): void
  /** Gives the keyboard to the question on screen, else to the site, else to the problem that covers it. */
  focusContent(): void
  colors(): Palette

  /** The id under which everything of the site's page is kept; none when the page is gone. */
  readonly siteContentsId: number | undefined
  isWindowSite(id: number): boolean
  /** Whether that is the title strip or the overlay of this window. */
  isShellContents(id: number): boolean
  isOverlayContents(id: number): boolean
  isTitleContents(id: number): boolean
  isApprovalContents(id: number): boolean

  previewHost(): PreviewHost
  /** Lays a view above the site and its previews, under the title strip. */
  attachAboveSite(view: View): void
  /** Shows or updates the question, or removes it with `null`. */
  showApproval(state: ApprovalViewState | null): void
  approvalShown(): boolean

  /** The site's address, as long as the site is what the page shows. */
  currentAppUrl(): string | undefined
  /** The last load failed: what the page says now, it does not say for the site. */
  readonly showsErrorPage: boolean
  /**
   * The window loads the site again though nobody asked. Where a network sends it elsewhere then, that address must not
   * open in the browser each time.
   */
  readonly loadsUnasked: boolean
  /** The site says that its own start screen is gone. */
  siteReady(): void
  /** A page of the application in this window has mounted and wants its state. */
  shellReady(senderId: number): void
  /** Loads again what could not be loaded. */
  retry(): void

  /** Opens a path or address of the site, without a reload where the site can change page by itself. */
  navigate(raw: string): Promise<void>
  /** Opens it only without a reload, and says whether that worked. */
  openInPage(raw: string): Promise<boolean>
  newChat(): void
  /** The caller has asked the person when something runs. */
  reload(hard: boolean): void
  /** One step in or out, or back to the normal size with 0. */
  zoom(direction: -1 | 0 | 1): void
  goBack(): void
  goForward(): void
  toggleFullscreen(): void
  openDevTools(): void

  setSiteTheme(theme: SiteTheme): void
  /** A short line in the title strip. */
  showNotice(text: string, ms: number): void
  setMenuOpen(open: boolean): void
  setUpdateReady(version: string): void
  setPageTitleBar(bar: PageTitleBar | null): void
  /** The page shows a window of its own, and the title strip does nothing else for it. */
  readonly pageModal: boolean
  setRecording(light: RecordingLight | null): void
  setRemote(indicator: RemoteIndicator): void
  setKivoActivity(activity: KivoActivity): void
  /** Does what a click in the title strip asks of the window, and answers what the site's page must be told. */
  titleClick(click: TitleClick): TitleAction | null
  /** The number on the taskbar button; the title strip's page draws it. */
  badgeImage(text: string): Promise<NativeImage | null>
}
