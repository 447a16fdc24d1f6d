import { PRODUCT_NAME } from '../../shared/config.ts'
import type { NotifyPayload } from '../../shared/site/siteReaders.ts'
import { log } from '../core/log.ts'
import { RateLimit } from '../core/rateLimit.ts'
import { steadyNow } from '../core/steadyClock.ts'

const MAX_LIVE = 50
const MAX_PATHS = 50
const MAX_TITLES = 50
const MAX_BUTTONS = 2
const SITE_RATE = { withGesture: 20, withoutGesture: 20, windowMs: 60_000 }
const HOLD_MS = 10 * 60_000
const SITE_NOTIFIED_MS = 15_000

/** A notice of the application itself. */
export interface AppNotice {
  readonly title: string
  readonly body: string
  /** True if not given. */
  readonly silent?: boolean
  /** Also shown when notifications are off, and in quiet hours. */
  readonly always?: boolean
  readonly actions?: readonly { readonly text: string; readonly run: () => void }[]
  /** Without it a click shows the main window. */
  readonly onClick?: () => void
}

export interface NotificationContent {
  readonly title: string
  readonly body: string
  readonly silent: boolean
  readonly actions: { type: 'button'; text: string }[]
}

/** A notification as the system shows it. */
export interface NativeNotification {
  show(): void
  close(): void
  on(event: 'click' | 'close', listener: () => void): unknown
  on(event: 'action', listener: (event: { readonly actionIndex: number }) => void): unknown
  on(event: 'failed', listener: (event: unknown, error: string) => void): unknown
}

interface NotificationEvent {
  readonly id: string
  readonly type: 'click' | 'close' | 'error'
}

export interface NotificationCenterDeps {
  /** The person's switch for notifications. */
  enabled(): boolean
  /** The site has quiet hours. They hold back the application's notices, not the site's own. */
  quiet(): boolean
  /** The person clicked: on something that leads to that page of the site, or that has no page. */
  onActivate(path?: string): void
  isSupported(): boolean
  create(content: NotificationContent): NativeNotification
  /** Tells a page what became of its notification, if the page still exists. */
  tell(page: number, event: NotificationEvent): void
  readonly platform: NodeJS.Platform
  readonly now?: () => number
}

interface Live {
  readonly native: NativeNotification
  readonly page: number
  readonly tag: string
}

function forgetOldest(entries: Map<string, unknown>, max: number): void {
  for (const key of entries.keys()) {
    if (entries.size <= max) return
    entries.delete(key)
  }
}

function closeQuietly(native: NativeNotification): void {
  try {
    native.close()
  } catch {
    // It is gone already.
  }
}

/** Shows every notification of the system, the site's and the application's, and leads back to what it was about. */
export class NotificationCenter {
  readonly #deps: NotificationCenterDeps
  readonly #now: () => number
  readonly #siteRate: RateLimit
  /** The site's, by their id. Whoever is forgotten here stays on screen, but its click may be lost. */
  readonly #live = new Map<string, Live>()
  readonly #held = new Set<NativeNotification>()
  readonly #pathsShownAt = new Map<string, number>()
  #titles: { readonly page: number; readonly title: string; readonly at: number }[] = []
  #suppressions: { readonly page: number; readonly title: RegExp; readonly until: number }[] = []

  constructor(deps: NotificationCenterDeps) {
    this.#deps = deps
    this.#now = deps.now ?? steadyNow
    this.#siteRate = new RateLimit(SITE_RATE, this.#now)
  }

  /** Shows a notification of a page of the site; a click leads to that path. */
  fromSite({ id, title, body, tag, silent }: NotifyPayload, path: string | undefined, page: number): void {
    const { enabled, isSupported, create, tell, onActivate } = this.#deps
    // The rate comes last: only what could be shown counts. It is one for all pages.
    if (!enabled() || !isSupported() || !this.#siteRate.allow(0, false)) {
      tell(page, { id, type: 'error' })
      return
    }
    const now = this.#now()
    if (this.#suppressions.some((one) => one.page === page && one.until > now && one.title.test(title))) {
      tell(page, { id, type: 'close' })
      return
    }
    this.#titles = [...this.#titles, { page, title, at: now }].slice(-MAX_TITLES)
    for (const [other, live] of this.#live) if (tag && live.page === page && live.tag === tag) this.close(other)

    const native = create({ title: title || PRODUCT_NAME, body, silent, actions: [] })
    this.#live.set(id, { native, page, tag })
    if (path) this.#pathsShownAt.set(path, now)
    forgetOldest(this.#pathsShownAt, MAX_PATHS)
    const end = (type: 'close' | 'error') => {
      if (this.#live.get(id)?.native === native) this.#live.delete(id)
      tell(page, { id, type })
    }
    native.on('click', () => {
      onActivate(path)
      tell(page, { id, type: 'click' })
    })
    native.on('close', () => end('close'))
    native.on('failed', (_event, error) => {
      log.warn('notification en échec', error)
      end('error')
    })
    native.show()
    forgetOldest(this.#live, MAX_LIVE)
  }

  /** Closes a notification of the site. */
  close(id: string): void {
    const live = this.#live.get(id)
    this.#live.delete(id)
    if (live) closeQuietly(live.native)
  }

  /** The site just told of that page itself, so the application need not. */
  siteNotified(path: string, withinMs = SITE_NOTIFIED_MS): boolean {
    const at = this.#pathsShownAt.get(path)
    return at !== undefined && this.#now() - at < withinMs
  }

  siteShowedRecently(page: number, title: RegExp, withinMs: number): boolean {
    const now = this.#now()
    return this.#titles.some((shown) => shown.page === page && now - shown.at <= withinMs && title.test(shown.title))
  }

  /** For that time the page's notifications with such a title are not shown: the application has told of it. */
  suppressSite(page: number, title: RegExp, ms: number): void {
    const now = this.#now()
    this.#suppressions = [...this.#suppressions.filter(({ until }) => until > now), { page, title, until: now + ms }]
  }

  allowsAppNotices(): boolean {
    return this.#deps.enabled() && !this.#deps.quiet()
  }

  /** Shows a notice of the application. The answer takes it away again. */
  notice({ title, body, silent = true, always = false, actions = [], onClick }: AppNotice): () => void {
    const { isSupported, create, onActivate, platform } = this.#deps
    if (!isSupported() || !(always || this.allowsAppNotices())) return () => {}
    const shown = platform === 'linux' ? [] : actions.slice(0, MAX_BUTTONS)
    const buttons = shown.map(({ text }) => ({ type: 'button' as const, text }))
    const native = create({ title, body, silent, actions: buttons })
    const drop = () => {
      clearTimeout(timer)
      return this.#held.delete(native)
    }
    const timer = setTimeout(drop, HOLD_MS)
    timer.unref()
    // Without a reference the platform forgets it, and a click would do nothing.
    this.#held.add(native)
    native.on('click', () => {
      drop()
      if (onClick) onClick()
      else onActivate()
    })
    native.on('action', ({ actionIndex }) => {
      drop()
      shown[actionIndex]?.run()
    })
    native.on('close', drop)
    native.on('failed', drop)
    native.show()
    return () => {
      if (drop()) closeQuietly(native)
    }
  }
}
