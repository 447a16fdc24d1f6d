import { setTimeout as sleep } from 'node:timers/promises'
import { browser } from './browser.ts'

/** How long to wait for a picture, because a page draws nothing while its script is busy. */
const PICTURE_MS = 5000
/**
 * The delay until the screencast restarts, doubled each time up to `FILM_RARELY_MS`. Without a restart, a static page
 * could keep a picture of its old size.
 */
const FILM_AGAIN_MS = 150
const FILM_RARELY_MS = 5000
/**
 * How long after the last picture of a change the screencast restarts. This is longer than a cursor's blinking, because
 * each restart draws the whole page.
 */
const FILM_LAST_MS = 700
/** How long after a resize a picture may show the old content, even if it reports the new size. */
const OLD_PICTURE_MS = 300

export interface Look {
  width: number
  height: number
  zoom: number
  dark: boolean
  online: boolean
  transparent: boolean
}

/** The emulated screen that a page sees instead of the real one. */
export interface DeviceScreen {
  width: number
  height: number
  isMobile: boolean
}

interface Subject {
  /** The page's session. Empty until the page exists; `apply` then sends the settings that were made before. */
  session(): string
  /** The session of the page and of each frame that runs in its own process. */
  sessions(): Iterable<string>
}

/** Controls how a page looks and what it sees of its surroundings, and takes its pictures. */
export class Appearance {
  readonly #page: Subject
  readonly #look: Look
  readonly #watchers = new Set<(picture: Buffer) => void>()
  #visible = true
  #screen: DeviceScreen | undefined
  #filmsAgain: NodeJS.Timeout | undefined
  /** The number of the screencast that sent the last picture. Each restart has a new one. */
  #screencast = 0
  /** True after Chromium refused to start the screencast, as it does while a page changes its process. */
  #refused = false
  #sizedAt = 0

  constructor(page: Subject, look: Look) {
    this.#page = page
    this.#look = look
  }

  /** Applies all settings to a new session, before its first document. */
  apply(session: string, isPage: boolean): void {
    if (isPage) {
      this.#sizeUp()
      if (this.#look.transparent) this.#clearBackground()
      if (!this.#visible) this.#showUp()
      this.#film()
    }
    this.#colour(session)
    this.#connect(session)
  }

  #tell(method: string, params: object = {}): void {
    const session = this.#page.session()
    if (session) browser.tell(method, params, session)
  }

  get zoom(): number {
    return this.#look.zoom
  }

  get isTransparent(): boolean {
    return this.#look.transparent
  }

  resize(width: number, height: number): void {
    if (this.#look.width === width && this.#look.height === height) return
    Object.assign(this.#look, { width, height })
    this.#sizeUp()
  }

  /** Sets the zoom. A zoomed page is laid out as a smaller one with larger pixels. */
  setZoom(zoom: number): void {
    if (this.#look.zoom === zoom) return
    this.#look.zoom = zoom
    this.#sizeUp()
  }

  #sizeUp(): void {
    const { width, height, zoom } = this.#look
    const side = (pixels: number) => Math.max(1, Math.round(pixels / zoom))
    const screen = this.#screen && { screenWidth: this.#screen.width, screenHeight: this.#screen.height }
    this.#tell('Emulation.setDeviceMetricsOverride', {
      width: side(width),
      height: side(height),
      deviceScaleFactor: zoom,
      mobile: this.#screen?.isMobile === true,
      ...screen,
    })
    this.#sizedAt = performance.now()
    this.#expectPicture(FILM_AGAIN_MS)
  }

  #expectPicture(wait: number): void {
    clearTimeout(this.#filmsAgain)
    this.#filmsAgain = setTimeout(() => this.#film(Math.min(2 * wait, FILM_RARELY_MS)), wait).unref()
  }

  /** Sets the emulated screen, which stays through navigations and changes of process. */
  setScreen(screen: DeviceScreen | undefined): void {
    this.#screen = screen
    this.#sizeUp()
  }

  /** Takes a picture of the view in device pixels. Returns an empty buffer if it fails or takes too long. */
  async take(): Promise<Buffer> {
    const session = this.#page.session()
    const shows = this.#visible
    // A minimised page often never answers, so it is shown for the picture.
    if (!shows) this.setVisible(true)
    const asked = browser.ask<{ data: string }>('Page.captureScreenshot', { optimizeForSpeed: true }, session)
    const late = sleep(PICTURE_MS, undefined, { ref: false })
    const picture = await Promise.race([asked.catch(() => undefined), late])
    if (!shows) this.setVisible(false)
    return Buffer.from(picture?.data ?? '', 'base64')
  }

  setTransparent(transparent: boolean): void {
    if (this.#look.transparent === transparent) return
    this.#look.transparent = transparent
    this.#clearBackground()
    this.#film()
  }

  #clearBackground(): void {
    const color = this.#look.transparent ? { color: { r: 0, g: 0, b: 0, a: 0 } } : {}
    this.#tell('Emulation.setDefaultBackgroundColorOverride', color)
  }

  setDark(dark: boolean): void {
    this.#look.dark = dark
    for (const session of this.#page.sessions()) this.#colour(session)
  }

  #colour(session: string): void {
    const value = this.#look.dark ? 'dark' : 'light'
    browser.tell('Emulation.setEmulatedMedia', { features: [{ name: 'prefers-color-scheme', value }] }, session)
  }

  setOnline(online: boolean): void {
    this.#look.online = online
    for (const session of this.#page.sessions()) this.#connect(session)
  }

  #connect(session: string): void {
    const offline = !this.#look.online
    const conditions = { offline, latency: 0, downloadThroughput: -1, uploadThroughput: -1 }
    browser.tell('Network.emulateNetworkConditions', conditions, session)
  }

  /** Shows or minimises the page. A minimised page draws nothing and runs no animations. */
  setVisible(visible: boolean): void {
    if (this.#visible === visible) return
    this.#visible = visible
    this.#showUp()
    if (visible) this.#film()
  }

  #showUp(): void {
    const session = this.#page.session()
    if (!session) return
    const bounds = { windowState: this.#visible ? 'normal' : 'minimized' }
    browser
      .ask<{ windowId: number }>('Browser.getWindowForTarget', {}, session)
      .then(({ windowId }) => browser.ask('Browser.setWindowBounds', { windowId, bounds }))
      // The page was closed in the meantime.
      .catch(() => {})
  }

  /** Takes one picture, sharp at any scale. Returns undefined if the page is closed. A hidden page may never answer. */
  async picture(scale: number): Promise<Buffer | undefined> {
    const { width, height, zoom } = this.#look
    const clip = { x: 0, y: 0, width: width / zoom, height: height / zoom, scale }
    const taken = browser.ask<{ data: string }>('Page.captureScreenshot', { clip }, this.#page.session())
    return taken.then(
      ({ data }) => Buffer.from(data, 'base64'),
      () => undefined,
    )
  }

  /** Sends pictures of the page to the listener until the returned function is called. */
  watch(listener: (picture: Buffer) => void): () => void {
    this.#watchers.add(listener)
    this.#film()
    return () => {
      this.#watchers.delete(listener)
      if (this.#watchers.size === 0) this.#tell('Page.stopScreencast')
    }
  }

  #film(wait = FILM_AGAIN_MS): void {
    clearTimeout(this.#filmsAgain)
    const session = this.#page.session()
    if (!session || this.#watchers.size === 0 || !this.#visible) return
    // A static page sends a picture only when the screencast starts, so each new listener needs a restart.
    this.#tell('Page.stopScreencast')
    const format = this.#look.transparent ? { format: 'png' } : { format: 'jpeg', quality: 85 }
    this.#refused = false
    browser.ask('Page.startScreencast', format, session).catch(() => {
      this.#refused = true
      this.#expectPicture(wait)
    })
    this.#expectPicture(wait)
  }

  filmed(data: string, screencast: number, size: { deviceWidth: number; deviceHeight: number }): void {
    const { width, height, zoom } = this.#look
    const isFirst = screencast !== this.#screencast
    const isSized = performance.now() - this.#sizedAt > OLD_PICTURE_MS
    this.#screencast = screencast
    // While the application is busy, Chromium skips pictures, even the last one, but never the first of a screencast.
    if (isSized && !isFirst) this.#expectPicture(FILM_LAST_MS)
    // After a resize, some pictures still have the old size.
    if (Math.abs(size.deviceWidth - width / zoom) > 1 || Math.abs(size.deviceHeight - height / zoom) > 1) return
    // After a refusal, a picture is a late one of the previous screencast, often of the empty page before the document.
    if (isSized && isFirst && !this.#refused) clearTimeout(this.#filmsAgain)
    const picture = Buffer.from(data, 'base64')
    for (const watcher of this.#watchers) watcher(picture)
  }
}
