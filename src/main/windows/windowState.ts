import type { BaseWindow, WebContents, WebContentsView } from 'electron'
import type { ApprovalViewState } from '../../shared/approvals/kinds.ts'
import type { SiteTheme } from '../../shared/site/siteReaders.ts'
import type { OverlayMode } from '../../shared/windows/localPage.ts'
import type { PageTitleBar } from '../../shared/windows/titleBar.ts'
import type { HistoryDocs } from './historyDocs.ts'
import type { MainWindowOptions } from './options.ts'

/** The reason why the site can't be shown. */
export type Problem = Exclude<OverlayMode, 'splash'>

/** The state that the areas of one main window share. A member's comment names the class that changes it. */
export interface WindowState {
  readonly options: MainWindowOptions
  readonly win: BaseWindow
  readonly site: WebContentsView
  readonly title: WebContentsView
  readonly history: HistoryDocs

  /** Whether an error page replaces the site's page. Changed by `SiteLoader`. */
  isErrorPage: boolean
  /** What covers the site. Changed by `SiteLoader`. */
  mode: OverlayMode | 'none'
  /** True while a load is in progress that a retry must not interrupt. Changed by `SiteLoader`. */
  retrying: boolean
  /** The view that covers the site. It stays while it fades out after `mode` became none. Changed by `SiteOverlay`. */
  overlay: WebContentsView | undefined
  /** The view with the approval question, and the question. Changed by `ApprovalHost`. */
  approval: WebContentsView | undefined
  question: ApprovalViewState | undefined
  /** The site's theme and what the site's page shows in the title strip. Changed by `TitleStrip`. */
  siteTheme: SiteTheme | null
  pageBar: PageTitleBar | null
}

/** Returns the page of a view, or undefined if it is destroyed. Electron then removes `webContents` from the view. */
export function pageOf(view: WebContentsView | undefined): WebContents | undefined {
  const contents: WebContents | undefined = view?.webContents
  return contents && !contents.isDestroyed() ? contents : undefined
}

export function isQuestionShown({ approval, question }: WindowState): boolean {
  return question !== undefined && pageOf(approval) !== undefined
}
