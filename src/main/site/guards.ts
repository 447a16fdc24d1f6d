import { BrowserWindow, type Session, type WebContents } from 'electron'

import { SHELL_ORIGIN } from '../../shared/config.ts'
import { classifyNavigation, isLoopbackCallback, windowOpenDecision } from '../../shared/site/urls.ts'
import { log, safeUrl } from '../core/log.ts'
import { openViewer, type ViewerOptions } from './viewer.ts'

export interface GuardContext extends ViewerOptions {
  readonly origin: string
  readonly allowedOrigins: readonly string[]
  readonly shellSession: Session
  /** Shows a page of the site in the main window that the person used last. */
  navigateMain(path: string): void
  /** Whether that is the site's page of a main window or of the quick window. */
  isMainSite(contents: WebContents): boolean
  attachSiteInput(contents: WebContents): void
  /** The port of this computer to which that page may return; only the window of the agent's sign-in has one. */
  loopbackCallbackPort(contents: WebContents): number | undefined
  /** Whether that page may make something open outside now. */
  allowExternal(contents: WebContents): boolean
  openExternal(address: string): void
  /** Whether that page may bring a window of the application forward now. */
  mayComeForward(contents: WebContents): boolean
}

const DENY = { action: 'deny' } as const

/** Holds a page to where it belongs. Called for each that the application makes, before it loads anything. */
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

/** A page stays on the site. An address outside opens in the browser, and a new window in one that is there already. */
function guardSiteContents(contents: WebContents, context: GuardContext): void {
  const { origin, allowedOrigins } = context
  const openOutside = (url: string) => {
    if (context.allowExternal(contents)) context.openExternal(url)
  }

  const onLeaving = (event: Leaving) => {
    const { url, isMainFrame } = event
    if (!isMainFrame) return
    const port = context.loopbackCallbackPort(contents)
    if (port !== undefined && isLoopbackCallback(url, port)) return
    const kind = classifyNavigation(url, allowedOrigins)
    if (kind === 'app') return
    event.preventDefault()
    if (kind === 'blocked') {
      log.warn('navigation refusée', safeUrl(url))
      return
    }
    openOutside(url)
    if (!context.isMainSite(contents) && isBlank(contents)) BrowserWindow.fromWebContents(contents)?.close()
  }
  contents.on('will-navigate', onLeaving)
  // The platform raises the first for what a page does, never for where a server leads it.
  contents.on('will-redirect', onLeaving)

  contents.setWindowOpenHandler(({ url }) => {
    const decision = windowOpenDecision(url, origin, allowedOrigins)
    if (decision.kind === 'external') openOutside(decision.url)
    else if (decision.kind === 'deny') log.warn('fenêtre refusée', safeUrl(url))
    else if (!context.mayComeForward(contents)) return DENY
    else if (decision.kind === 'navigate') context.navigateMain(decision.path)
    else openViewer(decision.url, context)
    return DENY
  })
  context.attachSiteInput(contents)
}

/** Whether no document came yet. The address of the contents won't tell: it is already that of the load under way. */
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
