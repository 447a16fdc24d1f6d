import type { WebContents, WebContentsView } from 'electron'

import { DESKTOP_IPC, type DesktopEvent, SITE } from '../../shared/channels.ts'
import { SIGN_IN_PATH } from '../../shared/config.ts'
import { isAppUrl } from '../../shared/site/urls.ts'
import { log, safeUrl } from '../core/log.ts'
import { steadyNow } from '../core/steadyClock.ts'
import type { QuickWindowOptions } from './quickWindow.ts'
import { createSiteView, onErrorPage } from './siteView.ts'
import { pageOf } from './windowState.ts'

/** How long after a crash the page reloads if the window is visible. */
const CRASH_RELOAD_MS = 1000
/** How long a hidden sign-in page stays as the person left it. They may have gone to read a code in their mail. */
const SIGN_IN_MS = 10 * 60_000

/**
 * Whether the address is the site's sign-in, or its first page, which follows the sign-in. They take no pending input.
 * Any other address is the quick window's own page, which may give a conversation its own address.
 */
function isSignInOrHome(address: string): boolean {
  const path = URL.parse(address)?.pathname ?? '/'
  return path === '/' || `${path}/`.startsWith(`${SIGN_IN_PATH}/`)
}

interface QuickPageEvents {
  /** Called when the quick window's own page has loaded. */
  onReady(): void
  /** Whether the person can see the page. */
  isSeen(): boolean
}

/** The site's page in the quick window. If it is missing, after a crash or without a network, `load` loads it again. */
export class QuickPage {
  readonly view: WebContentsView
  readonly #options: QuickWindowOptions
  readonly #events: QuickPageEvents
  #loading = false
  #failed = false
  /** The page that has loaded: the quick window's own, or the site's sign-in or first page. */
  #shown: 'none' | 'quick' | 'other' = 'none'
  /**
   * Whether the site's first page may be replaced with the quick window's. False after that until the next key or
   * click, because the site may redirect in a circle.
   */
  #mayReturn = true
  /** When the person last typed or clicked in another page than the quick window's own. */
  #usedAt = Number.NEGATIVE_INFINITY

  constructor(options: QuickWindowOptions, events: QuickPageEvents) {
    this.#options = options
    this.#events = events
    this.view = createSiteView({
      session: options.siteSession,
      bridgeScript: options.paths.quickBridgeScript,
      allowedOrigins: options.site.allowedOrigins,
      appVersion: options.appVersion,
      notifications: options.settings.get().notifications,
      devtools: options.devtools,
      surface: 'quick',
    })
    this.#listen(this.view.webContents)
  }

  #listen(page: WebContents): void {
    const { settings, site, onSitePageGone } = this.#options
    // Read here because a destroyed page no longer has its id.
    const owner = page.id
    const onGone = () => {
      this.#shown = 'none'
      onSitePageGone(owner)
    }
    page.on('did-start-loading', () => {
      this.#loading = true
    })
    page.on('did-stop-loading', () => {
      this.#loading = false
    })
    page.on('did-navigate', () => {
      this.#failed = false
      onGone()
    })
    onErrorPage(page, (code, description, url) => {
      log.warn('fenêtre rapide : chargement en échec', code, description, safeUrl(url))
      this.#failed = true
      onGone()
    })
    page.on('dom-ready', () => page.send(SITE.settings, { notifications: settings.get().notifications }))
    page.on('did-finish-load', () => {
      // Chromium's error page finishes loading too.
      if (!this.#failed && isAppUrl(page.getURL(), site.allowedOrigins)) this.#arrive(page.getURL())
    })
    page.on('did-navigate-in-page', (_event, url, isMainFrame) => {
      if (isMainFrame && this.loaded) this.#arrive(url)
    })
    page.on('input-event', (_event, { type }) => {
      if (type !== 'mouseMove') this.#mayReturn = true
      if (type === 'mouseDown') this.#noteUse()
    })
    page.on('before-input-event', (_event, { type, key }) => {
      // Only characters count, because other keys can hide the window.
      if (type === 'keyDown' && key.length === 1) this.#noteUse()
    })
    page.on('render-process-gone', () => {
      const wasThere = this.loaded
      this.#loading = false
      onGone()
      // A page that crashes before it has loaded would crash again and again. It is only loaded at the next `show`.
      if (!wasThere) return
      setTimeout(() => {
        if (this.#events.isSeen()) this.load()
      }, CRASH_RELOAD_MS)
    })
    page.on('destroyed', onGone)
  }

  #noteUse(): void {
    if (this.#shown !== 'quick') this.#usedAt = steadyNow()
  }

  #arrive(address: string): void {
    this.#shown = isSignInOrHome(address) ? 'other' : 'quick'
    if (this.#shown === 'quick') {
      this.#usedAt = Number.NEGATIVE_INFINITY
      this.#events.onReady()
      return
    }
    // After a sign-in, the site opens its first page.
    if (URL.parse(address)?.pathname !== '/' || !this.#mayReturn) return
    this.#mayReturn = false
    this.#open()
  }

  /** Whether a page of the site has loaded: the quick window's own or another, such as the sign-in. */
  get loaded(): boolean {
    return this.#shown !== 'none'
  }

  /** Whether the quick window's own page has loaded and can receive events. */
  get ready(): boolean {
    return this.#shown === 'quick' && pageOf(this.view) !== undefined
  }

  /** Loads the page unless it is loaded or loading. A sign-in that is visible or was used lately is not interrupted. */
  load(): void {
    const isSigningIn = this.#events.isSeen() || steadyNow() - this.#usedAt < SIGN_IN_MS
    const isBusy = this.#shown === 'other' && isSigningIn
    if (this.#shown !== 'quick' && !this.#loading && !isBusy) this.#open()
  }

  #open(): void {
    this.#loading = true
    // Errors are handled by the page's events.
    pageOf(this.view)
      ?.loadURL(`${this.#options.site.origin}/quick`)
      .catch(() => {})
  }

  /** Sends the page an event. Returns false if the page is not ready; the event is then dropped. */
  tell(type: DesktopEvent): boolean {
    if (!this.ready) return false
    pageOf(this.view)?.send(DESKTOP_IPC.event, { type })
    return true
  }
}
