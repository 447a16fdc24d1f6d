import type { WebContents, WebContentsView } from 'electron'

import { DESKTOP_IPC, type DesktopEvent, SITE } from '../../shared/channels.ts'
import { isAppUrl } from '../../shared/site/urls.ts'
import { log, safeUrl } from '../core/log.ts'
import type { QuickWindowOptions } from './quickWindow.ts'
import { createSiteView, onErrorPage } from './siteView.ts'
import { pageOf } from './windowState.ts'

/** A crashed page that the person looks at comes back after this. */
const CRASH_RELOAD_MS = 1000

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
  #ready = false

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
      this.#ready = false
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
      this.#ready = !this.#failed && isAppUrl(page.getURL(), site.allowedOrigins)
      if (this.#ready) this.#events.onReady()
    })
    page.on('render-process-gone', () => {
      const wasThere = this.#ready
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

  /** The page has loaded and hears what it is told. */
  get ready(): boolean {
    return this.#ready && pageOf(this.view) !== undefined
  }

  /** Loads the page unless it is there or on its way. */
  load(): void {
    if (this.#ready || this.#loading) return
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
