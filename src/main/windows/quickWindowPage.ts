import type { WebContents, WebContentsView } from 'electron'

import { DESKTOP_IPC, type DesktopEvent, SITE } from '../../shared/channels.ts'
import { isAppUrl } from '../../shared/site/urls.ts'
import { log, safeUrl } from '../core/log.ts'
import type { QuickWindowOptions } from './quickWindow.ts'
import { createSiteView, onErrorPage } from './siteView.ts'
import { pageOf } from './windowState.ts'

/** A crashed page that the person looks at comes back after this. */
const CRASH_RELOAD_MS = 1000

/** Another page of the site, such as the one for signing in, takes nothing that was handed over. */
const isQuickAddress = (address: string) => /^\/quick(?:\/|$)/.test(URL.parse(address)?.pathname ?? '')

interface QuickPageEvents {
  /** The page has loaded. */
  onReady(): void
  /** Whether the person would see that the page is gone. */
  isSeen(): boolean
}

/** The site's page in the quick window. Whenever it is not there, after a crash or without a network, `load` brings it. */
export class QuickPage {
  readonly view: WebContentsView
  readonly #options: QuickWindowOptions
  readonly #events: QuickPageEvents
  #loading = false
  #failed = false
  /** The page that has loaded: the quick window's own, or another one of the site. */
  #shown: 'none' | 'quick' | 'other' = 'none'
  /** False after a return to the quick window's page, until the person's next key or click: a site may redirect in a circle. */
  #mayReturn = true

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
    })
    this.#listen(this.view.webContents)
  }

  #listen(page: WebContents): void {
    const { settings, site, onSitePageGone } = this.#options
    // Read now: a page that is destroyed has nothing to tell any more.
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
      // The page that tells of an error finishes as well.
      if (!this.#failed && isAppUrl(page.getURL(), site.allowedOrigins)) this.#arrive(page.getURL())
    })
    page.on('did-navigate-in-page', (_event, url, isMainFrame) => {
      if (isMainFrame && this.#shown !== 'none') this.#arrive(url)
    })
    page.on('input-event', (_event, { type }) => {
      if (type !== 'mouseMove') this.#mayReturn = true
    })
    page.on('render-process-gone', () => {
      const wasThere = this.#shown !== 'none'
      this.#loading = false
      onGone()
      // One that does not even load would go on crashing: that one waits until the window is asked for again.
      if (!wasThere) return
      setTimeout(() => {
        if (this.#events.isSeen()) this.load()
      }, CRASH_RELOAD_MS)
    })
    page.on('destroyed', onGone)
  }

  #arrive(address: string): void {
    this.#shown = isQuickAddress(address) ? 'quick' : 'other'
    if (this.#shown === 'quick') {
      this.#events.onReady()
      return
    }
    // A sign-in ends at the site's first page.
    if (URL.parse(address)?.pathname !== '/' || !this.#mayReturn) return
    this.#mayReturn = false
    this.#open()
  }

  /** The quick window's own page has loaded and hears what it is told. */
  get ready(): boolean {
    return this.#shown === 'quick' && pageOf(this.view) !== undefined
  }

  /** Loads the page unless it is there or on its way. A person who is signing in is not interrupted. */
  load(): void {
    const isBusy = this.#shown === 'other' && this.#events.isSeen()
    if (this.#shown !== 'quick' && !this.#loading && !isBusy) this.#open()
  }

  #open(): void {
    this.#loading = true
    // Told by the events of the page.
    pageOf(this.view)
      ?.loadURL(`${this.#options.site.origin}/quick`)
      .catch(() => {})
  }

  /** False when nobody hears it: such events do not wait. */
  tell(type: DesktopEvent): boolean {
    if (!this.ready) return false
    pageOf(this.view)?.send(DESKTOP_IPC.event, { type })
    return true
  }
}
