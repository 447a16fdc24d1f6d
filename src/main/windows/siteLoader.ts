import { net, powerMonitor, type WebContents } from 'electron'

import { SITE } from '../../shared/channels.ts'
import { isAppUrl } from '../../shared/site/urls.ts'
import { log, safeUrl } from '../core/log.ts'
import { steadyNow } from '../core/steadyClock.ts'
import type { SiteOverlay } from './siteOverlay.ts'
import { onErrorPage } from './siteView.ts'
import type { ViewStack } from './viewStack.ts'
import { type Problem, pageOf, type WindowState } from './windowState.ts'

const FIRST_RETRY_MS = 4000
const MAX_RETRY_MS = 30_000
const CRASH_RELOAD_MS = 500
const CRASHES_WITHIN_MS = 60_000
const MAX_CRASHES = 3
const ONLINE_POLL_MS = 3000
const RESUME_RETRY_MS = 1500
/** How long the start screen still covers a loaded page that doesn't report that it is ready. */
const SPLASH_FALLBACK_MS = 2500
/** How long a retry may take to bring a document. A server may accept a request and never answer it. */
const RETRY_PATIENCE_MS = 20_000
/** How long the rest of the page may take after its document. Connections can be slow, or servers stop midway. */
const SLOW_LOAD_PATIENCE_MS = 3 * 60_000
/** How long a load that replaces another one takes to begin. */
const REPLACED_MS = 250

const GATE_PATH = '/__staging_gate'

function isAtGate(address: string): boolean {
  return URL.parse(address)?.pathname.startsWith(GATE_PATH) ?? true
}

/**
 * Loads the site into a main window. Reloads it automatically after a failure: no network, a server that fails or
 * doesn't answer, a network that redirects to its own page, a crash, or sleep.
 */
export class SiteLoader {
  readonly #window: WindowState
  readonly #stack: ViewStack
  readonly #overlay: SiteOverlay
  readonly #showWindow: () => void
  readonly #startUrl: string
  #prelude: string | undefined
  /** The address that the next retry opens. Without it, the retry opens the page's current address. */
  #wanted: string | undefined
  /** True while a load that this class started has not led to a page. */
  #awaited = false
  #asked = true
  #retryDelayMs = FIRST_RETRY_MS
  #retryTimer: NodeJS.Timeout | undefined
  #patience: NodeJS.Timeout | undefined
  #splashTimer: NodeJS.Timeout | undefined
  #crashes: number[] = []

  constructor(window: WindowState, stack: ViewStack, overlay: SiteOverlay, showWindow: () => void) {
    this.#window = window
    this.#stack = stack
    this.#overlay = overlay
    this.#showWindow = showWindow
    const { site, initialPath, preludeUrl } = window.options
    this.#startUrl = site.origin + initialPath
    this.#wanted = this.#startUrl
    this.#prelude = preludeUrl
  }

  /** Starts to load the site. The returned function stops all timers and listeners. */
  start(): () => void {
    const contents = this.#window.site.webContents
    this.#listen(contents)
    const poll = setInterval(() => {
      const { mode, retrying } = this.#window
      if (mode === 'offline' && !retrying && net.isOnline()) this.#retry(false)
    }, ONLINE_POLL_MS)
    poll.unref()
    const onResume = () => {
      if (this.needsRetry) this.#scheduleRetry(RESUME_RETRY_MS)
    }
    powerMonitor.on('resume', onResume)
    this.#overlay.show()
    this.#awaited = true
    this.#asked = !this.#window.options.hiddenStart
    this.load(this.#prelude ?? this.#startUrl)
    return () => {
      clearInterval(poll)
      powerMonitor.off('resume', onResume)
      for (const timer of [this.#retryTimer, this.#patience, this.#splashTimer]) clearTimeout(timer)
    }
  }

  #listen(contents: WebContents): void {
    contents.on('did-navigate', (_event, url) => {
      if (!/^https?:/i.test(url)) return
      this.#window.isErrorPage = false
      clearTimeout(this.#patience)
      // Without a screen over it, the person sees the page load, so it needs no timeout.
      if (this.#window.mode !== 'none') this.#onDocument()
    })
    onErrorPage(contents, (code, description, url) => this.#onFailed(code, description, url))
    contents.on('did-finish-load', () => this.#onFinished(contents))
    contents.on('did-stop-loading', () => {
      setTimeout(() => {
        if (this.#awaited && !contents.isDestroyed() && !contents.isLoading()) this.#cameToNothing()
      }, REPLACED_MS)
    })
    contents.on('dom-ready', () => {
      contents.send(SITE.settings, { notifications: this.#window.options.settings.get().notifications })
    })
    contents.on('render-process-gone', (_event, { reason, exitCode }) => {
      log.warn('page du site arrêtée', reason, exitCode)
      if (reason !== 'clean-exit') this.#onCrash()
    })
  }

  currentAppUrl(): string | undefined {
    const url = pageOf(this.#window.site)?.getURL()
    return isAppUrl(url, this.#window.options.site.allowedOrigins) ? url : undefined
  }

  /** Whether the person sees the site, so that its page can answer requests. */
  get isSiteShown(): boolean {
    return !this.#window.isErrorPage && this.#window.mode === 'none' && this.currentAppUrl() !== undefined
  }

  get #hasProblem(): boolean {
    const { mode } = this.#window
    return mode !== 'none' && mode !== 'splash'
  }

  get needsRetry(): boolean {
    return this.#window.isErrorPage || this.#hasProblem
  }

  /** True while the page reloads by itself. An address outside the site must not open in the browser then. */
  get loadsUnasked(): boolean {
    return this.#awaited && !this.#asked
  }

  load(url: string): void {
    // Errors are handled by the page's events.
    pageOf(this.#window.site)
      ?.loadURL(url)
      .catch(() => {})
  }

  /** Opens an address now. While the site can't be shown, the next retry opens it. */
  open(url: string): void {
    this.#asked = true
    if (this.#window.mode !== 'none') this.#wanted = url
    // A load that took too long may still bring its page, which would then replace this one.
    const isLoading = pageOf(this.#window.site)?.isLoading() === true
    if (!this.#hasProblem || this.#window.retrying || isLoading) this.load(url)
  }

  retry(): void {
    // The start screen offers a retry while parts of the page still load. It must not be ignored then.
    if (this.#window.mode === 'splash') this.#window.retrying = false
    this.#retry(true)
  }

  #retry(asked: boolean): void {
    if (this.#window.retrying) return
    this.#window.retrying = true
    this.#crashes = []
    this.#overlay.push()
    this.#begin(this.#wanted ?? this.currentAppUrl() ?? this.#window.options.site.origin, asked)
  }

  /** Loads the site again, with a timeout. The first load doesn't come here: the start screen offers a retry for it. */
  #begin(url: string, asked: boolean): void {
    this.#awaited = true
    this.#asked = asked
    this.#waitFor(RETRY_PATIENCE_MS)
    const contents = pageOf(this.#window.site)
    // After a crash, loading the same address would change the page's history. A reload keeps it.
    if (contents?.isCrashed() && contents.getURL() === url) contents.reload()
    else this.load(url)
  }

  /** Gives the rest of the page more time. The site has answered, so another retry would only start the load again. */
  #onDocument(): void {
    clearTimeout(this.#retryTimer)
    this.#awaited = true
    this.#window.retrying = true
    this.#overlay.push()
    this.#waitFor(SLOW_LOAD_PATIENCE_MS)
  }

  #waitFor(ms: number): void {
    clearTimeout(this.#patience)
    this.#patience = setTimeout(() => {
      // The load continues. It still counts if it succeeds before the next retry.
      if (this.#awaited) this.#showProblem(this.#networkProblem())
    }, ms)
  }

  #networkProblem(): Problem {
    return net.isOnline() ? 'unreachable' : 'offline'
  }

  #onFailed(code: number, description: string, url: string): void {
    log.warn('chargement du site en échec', code, description, safeUrl(url))
    this.#window.isErrorPage = true
    if (!this.#prelude) this.#wanted = isAppUrl(url, this.#window.options.site.allowedOrigins) ? url : undefined
    this.#prelude = undefined
    this.#showProblem(this.#networkProblem())
  }

  /** Handles a load without a page or an error: the network redirected it, or the server sent no page. */
  #cameToNothing(): void {
    log.warn('chargement du site sans résultat')
    this.#showProblem(this.#networkProblem())
  }

  #onFinished(contents: WebContents): void {
    if (this.#prelude) {
      this.#prelude = undefined
      const isStillThere = isAtGate(contents.getURL())
      contents.navigationHistory.clear()
      this.#window.history.forget()
      if (isStillThere) {
        this.load(this.#startUrl)
        return
      }
    }
    // Chromium's error page finishes loading too.
    if (!this.#window.isErrorPage && this.currentAppUrl()) this.#onSiteLoaded()
  }

  #onSiteLoaded(): void {
    this.#awaited = false
    this.#wanted = undefined
    this.#retryDelayMs = FIRST_RETRY_MS
    this.#window.retrying = false
    clearTimeout(this.#retryTimer)
    if (this.#hasProblem) this.#uncover()
    else if (this.#window.mode === 'splash') {
      this.#splashTimer ??= setTimeout(() => this.#uncover(), SPLASH_FALLBACK_MS)
    }
  }

  /** Shows the page before its load has finished, because it may wait for an image that never comes. */
  siteReady(): void {
    if (this.#window.isErrorPage) return
    this.#onSiteLoaded()
    if (this.#window.mode === 'splash') this.#uncover()
  }

  #uncover(): void {
    this.#stopSplashTimer()
    this.#window.mode = 'none'
    this.#window.retrying = false
    this.#showWindow()
    this.#overlay.leave()
    this.#stack.focusContent()
  }

  #stopSplashTimer(): void {
    clearTimeout(this.#splashTimer)
    this.#splashTimer = undefined
  }

  #onCrash(): void {
    this.#awaited = false
    const now = steadyNow()
    this.#crashes = [...this.#crashes.filter((at) => now - at < CRASHES_WITHIN_MS), now]
    if (this.#crashes.length >= MAX_CRASHES) {
      this.#showProblem('crashed')
      return
    }
    setTimeout(() => this.#begin(this.currentAppUrl() ?? this.#window.options.site.origin, false), CRASH_RELOAD_MS)
  }

  #showProblem(problem: Problem): void {
    if (this.#window.win.isDestroyed()) return
    this.#stopSplashTimer()
    clearTimeout(this.#patience)
    this.#awaited = false
    this.#window.retrying = false
    this.#window.mode = problem
    this.#overlay.show()
    this.#stack.focusContent()
    this.#showWindow()
    if (problem === 'offline') return
    this.#scheduleRetry(this.#retryDelayMs)
    this.#retryDelayMs = Math.min(2 * this.#retryDelayMs, MAX_RETRY_MS)
  }

  #scheduleRetry(ms: number): void {
    clearTimeout(this.#retryTimer)
    this.#retryTimer = setTimeout(() => {
      if (this.needsRetry) this.#retry(false)
    }, ms)
  }
}
