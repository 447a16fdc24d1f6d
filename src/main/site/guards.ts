import { BrowserWindow, type Session, type WebContents } from 'electron'

import { SHELL_ORIGIN } from '../../shared/config.ts'
import { classifyNavigation, isLoopbackCallback, windowOpenDecision } from '../../shared/site/urls.ts'
import type { SitePages } from '../app/sitePages.ts'
import { log, safeUrl } from '../core/log.ts'
import type { Platform } from '../system/platform.ts'
import type { MainWindow } from '../windows/mainWindow.ts'
import type { WindowRegistry } from '../windows/registry.ts'
import type { AuthorizeWindow } from './authorizeWindow.ts'
import { attachSiteInput, type SiteInputDeps } from './siteInput.ts'
import { openViewer, type ViewerOptions } from './viewer.ts'

export interface GuardContext extends ViewerOptions {
  readonly origin: string
  readonly allowedOrigins: readonly string[]
  readonly shellSession: Session
  readonly siteInput: SiteInputDeps
  readonly authorizeWindow: Pick<AuthorizeWindow, 'portOf'>
  readonly pages: Pick<SitePages, 'isSite' | 'mayComeForward'>
  readonly platform: Pick<Platform, 'openExternal'>
  readonly windows: Pick<WindowRegistry<MainWindow>, 'current'>
  /** Whether the page may open an address in the browser at this moment. */
  allowExternal(contents: WebContents): boolean
}

const DENY = { action: 'deny' } as const

/** Restricts a page to the addresses of its session. Called for each page before it loads anything. */
export function hardenContents(contents: WebContents, context: GuardContext): void {
  contents.on('will-attach-webview', (event) => event.preventDefault())
  if (contents.session === context.siteSession) guardSiteContents(contents, context)
  else if (contents.session === context.shellSession) guardShellContents(contents)
  else contents.setWindowOpenHandler(() => DENY)
}

interface Leaving {
  readonly url: string
  readonly isMainFrame: boolean
  preventDefault(): void
}

/** Keeps a page on the site. Other addresses open in the browser; new windows open in existing ones where possible. */
function guardSiteContents(contents: WebContents, context: GuardContext): void {
  const { origin, allowedOrigins, authorizeWindow, pages, platform, windows } = context
  const { id } = contents
  const openOutside = (url: string) => {
    if (context.allowExternal(contents)) platform.openExternal(url)
  }

  const onLeaving = (event: Leaving) => {
    const { url, isMainFrame } = event
    if (!isMainFrame) return
    const port = authorizeWindow.portOf(id)
    if (port !== undefined && isLoopbackCallback(url, port)) return
    const kind = classifyNavigation(url, allowedOrigins)
    if (kind === 'app') return
    event.preventDefault()
    if (kind === 'blocked') {
      log.warn('navigation refusée', safeUrl(url))
      return
    }
    openOutside(url)
    if (!pages.isSite(id) && isBlank(contents)) BrowserWindow.fromWebContents(contents)?.close()
  }
  contents.on('will-navigate', onLeaving)
  // Chromium doesn't emit `will-navigate` for a redirect of the server.
  contents.on('will-redirect', onLeaving)

  contents.setWindowOpenHandler(({ url }) => {
    const decision = windowOpenDecision(url, origin, allowedOrigins)
    if (decision.kind === 'external') openOutside(decision.url)
    else if (decision.kind === 'deny') log.warn('fenêtre refusée', safeUrl(url))
    else if (!pages.mayComeForward(id)) return DENY
    else if (decision.kind === 'navigate') void windows.current()?.navigate(decision.path)
    else openViewer(decision.url, context)
    return DENY
  })
  attachSiteInput(contents, context.siteInput)
}

/** Whether no document has loaded yet. `getURL()` can't tell, because it already returns the address being loaded. */
export function isBlank({ mainFrame }: WebContents): boolean {
  return mainFrame.url === '' || mainFrame.url === 'about:blank'
}

function guardShellContents(contents: WebContents): void {
  const stay = (event: Leaving) => {
    if (!event.url.startsWith(`${SHELL_ORIGIN}/`)) event.preventDefault()
  }
  contents.on('will-navigate', stay)
  contents.on('will-redirect', stay)
  contents.setWindowOpenHandler(() => DENY)
}
