import type { BaseWindow, WebContents, WebContentsView } from 'electron'
import type { ApprovalViewState } from '../../shared/approvals/kinds.ts'
import type { SiteTheme } from '../../shared/site/siteReaders.ts'
import type { OverlayMode } from '../../shared/windows/localPage.ts'
import type { PageTitleBar } from '../../shared/windows/titleBar.ts'
import type { HistoryDocs } from './historyDocs.ts'
import type { MainWindowOptions } from './options.ts'

/** Why the site cannot be seen. */
export type Problem = Exclude<OverlayMode, 'splash'>

/** What the areas of one main window have in common. Only the area named with a member changes it. */
export interface WindowState {
  readonly options: MainWindowOptions
  readonly win: BaseWindow
  readonly site: WebContentsView
  readonly title: WebContentsView
  readonly history: HistoryDocs

  /** An error page stands where the site's should be; changed by the site's loader, as are the next two. */
  isErrorPage: boolean
  /** What covers the site. */
  mode: OverlayMode | 'none'
  /** A load is under way that no retry may disturb. */
  retrying: boolean
  /** Still there for a moment after the mode became none; changed by the overlay. */
  overlay: WebContentsView | undefined
  /** The view that asks the person, and what it asks; changed by the approval host. */
  approval: WebContentsView | undefined
  question: ApprovalViewState | undefined
  /** Changed by the title strip. */
  siteTheme: SiteTheme | null
  pageBar: PageTitleBar | null
}

/** The page of a view, unless it is gone; the platform then takes it away from its view. */
export function pageOf(view: WebContentsView | undefined): WebContents | undefined {
  const contents: WebContents | undefined = view?.webContents
  return contents && !contents.isDestroyed() ? contents : undefined
}

export function isQuestionShown({ approval, question }: WindowState): boolean {
  return question !== undefined && pageOf(approval) !== undefined
}
