import { SITE } from '../../shared/channels.ts'
import { PRODUCT_NAME } from '../../shared/config.ts'
import type { QuietHoursBoard } from '../../shared/core/settingsGuard.ts'
import type { NotifyPayload } from '../../shared/site/siteReaders.ts'
import { log } from '../core/log.ts'
import { RateLimit } from '../core/rateLimit.ts'
import type { SettingsStore } from '../core/settingsStore.ts'
import { steadyNow } from '../core/steadyClock.ts'
import type { Platform } from '../system/platform.ts'

const MAX_LIVE = 50
const MAX_PATHS = 50
const MAX_TITLES = 50
const MAX_BUTTONS = 2
const SITE_RATE = { withGesture: 20, withoutGesture: 20, windowMs: 60_000 }
const HOLD_MS = 10 * 60_000
const SITE_NOTIFIED_MS = 15_000

/** A notification of the application itself, not of the site. */
export interface AppNotice {
  readonly title: string
  readonly body: string
  /** Whether the notification makes no sound; default true. */
  readonly silent?: boolean
  /** Whether it is shown even in quiet hours or when notifications are off. */
  readonly always?: boolean
  readonly actions?: readonly { readonly text: string; readonly run: () => void }[]
  /** Called when the person clicks on it. By default, a click shows the main window. */
  readonly onClick?: () => void
}

export interface NotificationContent {
  readonly title: string
  readonly body: string
  readonly silent: boolean
  readonly actions: { type: 'button'; text: string }[]
}

/** The part of Electron's `Notification` that this file uses. */
export interface NativeNotification {
  show(): void
  close(): void
  on(event: 'click' | 'close', listener: () => void): unknown
  on(event: 'action', listener: (event: { readonly actionIndex: number }) => void): unknown
  on(event: 'failed', listener: (event: unknown, error: string) => void): unknown
}

export interface NotificationCenterDeps extends Pick<Platform, 'send'> {
  readonly settings: Pick<SettingsStore, 'get'>
  /** The site's quiet hours. They hold back the application's notices, but not the site's notifications. */
  readonly quietHours: Pick<QuietHoursBoard, 'quiet'>
  /** Called when the person clicks on a notification. Shows the site's page at `path`, or else the main window. */
  onActivate(path?: string): void
  isSupported(): boolean
  create(content: NotificationContent): NativeNotification
  readonly platform: NodeJS.Platform
}

interface Live {
  readonly native: NativeNotification
  readonly owner: number
  readonly tag: string
}

interface Entries<Key> {
  readonly size: number
  keys(): Iterable<Key>
  delete(key: Key): boolean
}

function forgetOldest<Key>(entries: Entries<Key>, max: number): void {
  for (const key of entries.keys()) {
    if (entries.size <= max) return
    entries.delete(key)
  }
}

function closeQuietly(native: NativeNotification): void {
  try {
    native.close()
  } catch {
    // The notification is closed already.
  }
}

/**
 * Whether a `close` event ends a notification. On Windows the event also comes when the notification moves to the
 * notification centre, where the person can still click on it and `close()` can still remove it.
 */
const endsAtClose = (platform: NodeJS.Platform) => platform !== 'win32'

/** Shows the notifications of the site and of the application. A click on one opens the page that it is about. */
export class NotificationCenter {
  readonly #deps: NotificationCenterDeps
  readonly #siteRate = new RateLimit(SITE_RATE)
  /** The site's notifications by id, at most `MAX_LIVE`. A click on an older one may do nothing. */
  readonly #live = new Map<string, Live>()
  readonly #held = new Set<NativeNotification>()
  readonly #pathsShownAt = new Map<string, number>()
  #titles: { readonly owner: number; readonly title: string; readonly at: number }[] = []
  #suppressions: { readonly owner: number; readonly title: RegExp; readonly until: number }[] = []

  constructor(deps: NotificationCenterDeps) {
    this.#deps = deps
  }

  /** Shows a notification of a site's page. A click on it opens `path`. */
  fromSite({ id, title, body, tag, silent }: NotifyPayload, path: string | undefined, owner: number): void {
    const { settings, isSupported, create, onActivate, platform } = this.#deps
    // The rate limit is checked last, so that only notifications that could be shown count. All pages share it.
    if (!settings.get().notifications || !isSupported() || !this.#siteRate.allow(0, false)) {
      this.#tell(owner, id, 'error')
      return
    }
    const now = steadyNow()
    if (this.#suppressions.some((one) => one.owner === owner && one.until > now && one.title.test(title))) {
      this.#tell(owner, id, 'close')
      return
    }
    this.#titles = [...this.#titles, { owner, title, at: now }].slice(-MAX_TITLES)
    for (const [other, live] of this.#live) if (tag && live.owner === owner && live.tag === tag) this.close(other)

    const native = create({ title: title || PRODUCT_NAME, body, silent, actions: [] })
    this.#live.set(id, { native, owner, tag })
    if (path) this.#pathsShownAt.set(path, now)
    forgetOldest(this.#pathsShownAt, MAX_PATHS)
    const isLive = () => this.#live.get(id)?.native === native
    const end = (type: 'close' | 'error') => {
      if (isLive()) this.#live.delete(id)
      this.#tell(owner, id, type)
    }
    native.on('click', () => {
      onActivate(path)
      this.#tell(owner, id, 'click')
    })
    native.on('close', () => {
      if (endsAtClose(platform) || !isLive()) end('close')
    })
    native.on('failed', (_event, error) => {
      log.warn('notification en échec', error)
      end('error')
    })
    native.show()
    forgetOldest(this.#live, MAX_LIVE)
  }

  /** Notifies the page of what happened to its notification. */
  #tell(owner: number, id: string, type: 'click' | 'close' | 'error'): void {
    this.#deps.send(owner, SITE.notificationEvent, { id, type })
  }

  /** Closes a notification of the site. */
  close(id: string): void {
    const live = this.#live.get(id)
    this.#live.delete(id)
    if (live) closeQuietly(live.native)
  }

  /** Whether the site has just shown a notification for the page at `path`. */
  siteNotified(path: string, withinMs = SITE_NOTIFIED_MS): boolean {
    const at = this.#pathsShownAt.get(path)
    return at !== undefined && steadyNow() - at < withinMs
  }

  siteShowedRecently(owner: number, title: RegExp, withinMs: number): boolean {
    const now = steadyNow()
    return this.#titles.some((shown) => shown.owner === owner && now - shown.at <= withinMs && title.test(shown.title))
  }

  /** Suppresses the page's notifications with a matching title for `ms`: the application has shown the same. */
  suppressSite(owner: number, title: RegExp, ms: number): void {
    const now = steadyNow()
    this.#suppressions = [...this.#suppressions.filter(({ until }) => until > now), { owner, title, until: now + ms }]
  }

  allowsAppNotices(): boolean {
    const { quietHours, settings } = this.#deps
    return settings.get().notifications && !quietHours.quiet(Date.now())
  }

  /** Shows a notice of the application. The returned function removes it. */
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
    // In the notification centre of Windows a notice can be clicked for days.
    const timer = endsAtClose(platform) ? setTimeout(drop, HOLD_MS).unref() : undefined
    // Without a reference the notification is garbage-collected, and a click would do nothing.
    this.#held.add(native)
    forgetOldest(this.#held, MAX_LIVE)
    native.on('click', () => {
      drop()
      if (onClick) onClick()
      else onActivate()
    })
    native.on('action', ({ actionIndex }) => {
      drop()
      shown[actionIndex]?.run()
    })
    if (endsAtClose(platform)) native.on('close', drop)
    native.on('failed', drop)
    native.show()
    return () => {
      if (drop()) closeQuietly(native)
    }
  }
}
