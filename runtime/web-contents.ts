/*
 * Presents a Chromium page to the application as an object that can answer at once. `Page` reports
 * what happens to the object from `#owner`, which updates private fields and raises the
 * application's events, and the getters read those fields. Commands go the other way, to `page`,
 * its `look` or the `host`. `loadURL` joins both directions: it stores a `Load`, and later events
 * settle its promise. The map `all` holds each page from its construction until `gone`, so that
 * changes of the system or theme reach the open ones.
 */
import { EventEmitter, once } from 'node:events'
import { readFileSync } from 'node:fs'
import type { Parameters, WebPreferences, WindowOpenHandlerResponse } from 'electron'
import { app } from './app.ts'
import type { PageFrame } from './chromium/frame.ts'
import { Page } from './chromium/page.ts'
import type { PageOwner } from './chromium/page-owner.ts'
import { deskChanged } from './desk-host.ts'
import { edit } from './edit-commands.ts'
import { later, raise, report } from './events.ts'
import { frameMain, originOf, type WebFrameMain } from './frames.ts'
import { NavigationHistory } from './history.ts'
import { receive } from './messages.ts'
import { type NativeImage, nativeImage } from './native-image.ts'
import { nativeTheme } from './native-theme.ts'
import { netErrorNumber } from './net-errors.ts'
import type { MenuPlace } from './page/attend.ts'
import type { FromPage } from './page/bridge.ts'
import { copyImage, download } from './page-images.ts'
import { chooseFiles, ScriptDialogs } from './page-questions.ts'
import { decidePermission } from './permissions.ts'
import { ownSchemes } from './protocol.ts'
import { type Session, session } from './session.ts'
import { beginSharing, endSharing, nextPicture } from './sharing.ts'
import { pointer, system } from './system.ts'
import type { BaseWindow } from './windows.ts'
import { factorOf, sharedLevel, shareLevel } from './zoom.ts'

/**
 * The type of the session is replaced by the runtime's own, because the constructor uses its
 * `context` and `webRequest`.
 */
export type Preferences = Omit<WebPreferences, 'session'> & { session?: Session }

interface OpenDetails {
  url: string
  frameName: string
  features: string
  disposition: string
}

/** The functions of the window for a page in it. */
export interface Host {
  focus(contents: WebContents): void
  /** Gives the page the focus within its window, without bringing the window to the front. */
  takeKeyboard(contents: WebContents): void
  hasFocus(contents: WebContents): boolean
  window(): BaseWindow | undefined
}

/**
 * A call of `loadURL` whose promise is still open. `started` tells the beginning of this load from
 * that of a later navigation which replaces it.
 */
interface Load {
  url: string
  started: boolean
  resolve(): void
  reject(error: Error): void
}

const all = new Map<number, WebContents>()
/**
 * Ids count up from 1 and are not used again after a page is gone.
 */
let lastId = 0

function loadError(name: string, number: number, url: string): Error {
  return Object.assign(new Error(`${name} (${number}) loading '${url}'`), { errno: number, code: name, url })
}

/** The process arguments of each session. Pages of one site share a process, and with it the first page's arguments. */
const processArguments = new WeakMap<Session, readonly string[]>()

/**
 * The first list that isn't empty holds for the later pages of its session. If the first page
 * passes nothing, the second `--a` and the third `--b`, they get nothing, `--a` and `--a`.
 */
function argumentsIn(session: Session, own: readonly string[] = []): readonly string[] {
  const shared = processArguments.get(session) ?? own
  if (shared.length > 0) processArguments.set(session, shared)
  return shared
}

/** A page, as the application knows it. Every question is answered at once, from the page's last events. */
export class WebContents extends EventEmitter {
  readonly id: number = ++lastId
  readonly session: Session
  /** Set by the view or window that shows the page. */
  host: Host | undefined
  readonly page: Page
  readonly navigationHistory: NavigationHistory
  /** The place in the view where the person last pressed the right mouse button. */
  menuPress: { x: number; y: number } | undefined
  readonly #dialogs: ScriptDialogs
  /** True when every navigation gives the page the focus within its window. */
  readonly #focusesOnNavigation: boolean
  #zoomLevel = 0
  #sharesZoom = true
  #destroyed = false
  #crashed = false
  #loading = false
  #title = ''
  /** The address of a load that the application has started, until the page arrives. */
  #pendingUrl = ''
  #load: Load | undefined
  #openHandler: ((details: OpenDetails) => WindowOpenHandlerResponse) | undefined

  constructor(preferences: Preferences = {}) {
    super()
    // A session goes before a partition, and without either the page belongs to the default
    // session.
    this.session =
      preferences.session ??
      (preferences.partition === undefined ? session.defaultSession : session.fromPartition(preferences.partition))
    // The script is read at once, so a missing file throws before a page is created or registered.
    const bridge = preferences.preload ? readFileSync(preferences.preload, 'utf8') : undefined
    this.#dialogs = new ScriptDialogs(this, preferences)
    this.#focusesOnNavigation = preferences.focusOnNavigation !== false
    // The filter, the theme and the network state are read at this moment. Later changes of the
    // theme and the network come through the listeners at the end, and the size comes from the
    // view.
    this.page = new Page(this.#owner(), {
      context: this.session.context,
      scripts: {
        bridge,
        argv: [process.execPath, ...argumentsIn(this.session, preferences.additionalArguments)],
        schemes: ownSchemes(),
        asksForSockets: this.session.webRequest.isFiltered,
      },
      waits: this.session.webRequest.isFiltered || bridge?.includes('executeInMainWorld') === true,
      look: {
        width: 800,
        height: 600,
        zoom: 1,
        dark: nativeTheme.shouldUseDarkColors,
        online: system.online,
        transparent: false,
      },
      userAgent: this.session.getUserAgent(),
    })
    // The page is registered before the event, so a listener can already find it by its id. It has
    // no `host` yet, because the view sets that after this constructor.
    all.set(this.id, this)
    this.navigationHistory = new NavigationHistory(this.page)
    raise(app, 'web-contents-created', {}, this)
  }

  /**
   * `raise` returns true when a listener has prevented the event. The answers to `mayNavigate` and
   * `mayRedirect` are therefore its opposite.
   */
  #owner(): PageOwner {
    const details = (frame: PageFrame, url: string, isSameDocument: boolean) => ({
      url,
      isSameDocument,
      isMainFrame: frame === this.page.main,
      frame: frameMain(frame),
    })
    return {
      started: (frame, url, sameDocument) => {
        const isMainFrame = frame === this.page.main
        // The first start after `loadURL` belongs to that load and only marks it. A second start
        // while the promise is open means that another navigation took its place, so the promise
        // is rejected. A navigation within the document does neither.
        if (isMainFrame && !sameDocument && this.#load) {
          if (this.#load.started) this.#settle('ERR_ABORTED', url)
          else this.#load.started = true
        }
        raise(this, 'did-start-navigation', details(frame, url, sameDocument), url, sameDocument, isMainFrame, 0, 0)
      },
      mayNavigate: (frame, url) => {
        // Each frame raises `will-frame-navigate`. Only the main frame goes on to `will-navigate`,
        // and only if the first event was not prevented.
        const refused = raise(this, 'will-frame-navigate', details(frame, url, false))
        if (refused) return false
        return frame !== this.page.main || !raise(this, 'will-navigate', details(frame, url, false), url)
      },
      mayRedirect: (frame, url) => {
        const isMainFrame = frame === this.page.main
        if (raise(this, 'will-redirect', details(frame, url, false), url, false, isMainFrame, 0, 0)) return false
        raise(this, 'did-redirect-navigation', details(frame, url, false), url, false, isMainFrame, 0, 0)
        return true
      },
      navigated: (frame) => {
        const isMainFrame = frame === this.page.main
        if (isMainFrame) {
          // From here on, `getURL` reads the address from the page itself.
          this.#pendingUrl = ''
          this.#crashed = false
          // The level for the new address is set before the events below, so their listeners read
          // the right zoom. A page with isolated zoom keeps its level.
          if (this.#sharesZoom) this.#zoomTo(sharedLevel(this.session, frame.url))
          if (this.#focusesOnNavigation) this.host?.takeKeyboard(this)
        }
        raise(this, 'did-frame-navigate', {}, frame.url, frame.status, '', isMainFrame, 0, 0)
        if (isMainFrame) raise(this, 'did-navigate', {}, frame.url, frame.status, '')
      },
      navigatedWithin: (frame) => {
        // A load that only changes the fragment, such as from `/a` to `/a#b`, brings no new
        // document. `started` stays false for it, so `loaded` would leave the promise open and
        // this event settles it. The addresses are compared, because the page can also change its
        // own address meanwhile.
        const comes = frame === this.page.main && this.#load?.url === frame.url
        if (comes) this.#pendingUrl = ''
        raise(this, 'did-navigate-in-page', {}, frame.url, frame === this.page.main, 0, 0)
        if (comes) this.#settle()
      },
      failed: (url, name) => {
        this.#pendingUrl = ''
        this.#crashed = false
        const number = netErrorNumber(name)
        raise(this, 'did-fail-load', {}, number, name, url, true, 0, 0)
        // The promise is rejected here, so the error page that finishes later finds no load to
        // resolve.
        this.#settle(name, url)
      },
      contentLoaded: () => raise(this, 'dom-ready'),
      loaded: () => {
        raise(this, 'did-finish-load')
        // An earlier error page may finish only after the next load was requested, and must not settle that load.
        if (this.#load?.started) this.#settle()
      },
      loading: (on) => this.#setLoading(on),
      heard: (frame, message) => this.#heard(frame, message),
      // A socket is put to the same filter as the session's other requests, with this page as its
      // origin.
      mayConnect: (url) =>
        this.session.webRequest.allows({
          url,
          method: 'GET',
          resourceType: 'webSocket',
          referrer: '',
          initiatorOrigin: originOf(this.getURL()),
          webContentsId: this.id,
        }),
      wrote: (line) => raise(this, 'console-message', line),
      crashed: () => {
        // The page stays registered after a crash, and its next navigation or failed load clears
        // the mark. Loading ends and an open load is rejected before the application hears of the
        // crash.
        this.#crashed = true
        this.#setLoading(false)
        this.#settle('ERR_FAILED', this.#load?.url)
        raise(this, 'render-process-gone', {}, { reason: 'crashed', exitCode: 5 })
      },
      gone: () => {
        // A second report changes nothing, so `destroyed` is raised once.
        if (this.#destroyed) return
        this.#destroyed = true
        all.delete(this.id)
        this.#settle('ERR_FAILED', this.#load?.url)
        raise(this, 'destroyed')
      },
      leaves: () => {
        // Here a prevented event means that the page is left although it objects.
        const leaves = raise(this, 'will-prevent-unload')
        // A page that refuses to close keeps its window open, so the application can't quit.
        if (!leaves) app.windows.stays()
        return leaves
      },
      choosesFiles: (several) => chooseFiles(this, several),
      asks: (type, message) => this.#dialogs.answer(type, message),
      opens: (url, frameName, features) => {
        // The handler is called so that the application can act on the address itself. Without a
        // handler, or with another answer than `allow`, nothing opens.
        const answer = this.#openHandler?.({ url, frameName, features, disposition: 'foreground-tab' })
        if (answer?.action === 'allow') throw new Error('The runtime opens no windows on behalf of pages')
      },
    }
  }

  /**
   * Handles the messages that concern this object and leaves the rest to `receive`, so a new kind
   * needs its branch before that call. Permissions, shares and pictures are questions with an id,
   * and each gets a reply through `#answer`.
   */
  #heard(frame: PageFrame, message: FromPage): void {
    if (message.kind === 'title') {
      this.#title = message.title
      raise(this, 'page-title-updated', {}, message.title, true)
      return
    }
    if (message.kind === 'permission') {
      this.#answer(frame, message.id, decidePermission(this, frame, message))
      return
    }
    if (message.kind === 'share') {
      this.#answer(frame, message.id, beginSharing(this, frame, message.wish))
      return
    }
    if (message.kind === 'picture') {
      this.#answer(frame, message.id, nextPicture(message.share))
      return
    }
    if (message.kind === 'unshare') {
      endSharing(message.share)
      return
    }
    if (message.kind === 'cursor') {
      pointer.cursor = message.cursor
      deskChanged()
      return
    }
    if (message.kind === 'menu') {
      raise(this, 'context-menu', {}, this.#menuParams(frame, message.place))
      return
    }
    receive(this, this.page, frame, message)
  }

  /**
   * The id ties the reply to its question in the page. A rejection is sent too, as text, or the
   * page would wait for ever.
   */
  #answer(frame: PageFrame, id: number, given: Promise<unknown>): void {
    given.then(
      (value) => this.page.send(frame, { kind: 'answer', id, value }),
      (error) => this.page.send(frame, { kind: 'answer', id, error: String(error) }),
    )
  }

  /**
   * Without a press of the mouse, the place in the page is scaled to the view: at zoom 1.2, the
   * place (100, 50) becomes (120, 60).
   */
  #menuParams(frame: PageFrame, place: MenuPlace): object {
    const { zoom } = this.page.look
    // A frame reports a place relative to itself, so the place of the press is used if there is one.
    const { x, y } = this.menuPress ?? { x: Math.round(place.x * zoom), y: Math.round(place.y * zoom) }
    const menuSourceType = this.menuPress ? 'mouse' : 'keyboard'
    // A press counts for one menu. If it stayed, a later menu from the keyboard would open at the
    // old place.
    this.menuPress = undefined
    return {
      ...place,
      x,
      y,
      menuSourceType,
      frame: frameMain(frame),
      frameURL: frame.parent ? frame.url : '',
      pageURL: this.getURL(),
      hasImageContents: place.mediaType === 'image',
      misspelledWord: '',
      dictionarySuggestions: [],
      spellcheckEnabled: false,
    }
  }

  #setLoading(on: boolean): void {
    // Several reports of the same state raise one event, so starts and stops alternate.
    if (this.#loading === on) return
    this.#loading = on
    raise(this, on ? 'did-start-loading' : 'did-stop-loading')
  }

  /** Settles the promise of `loadURL`, with the name of an error if it failed. */
  #settle(error?: string, url = ''): void {
    const load = this.#load
    // The load is forgotten before its promise is settled, so it can't be settled twice. Without
    // an open load, the call does nothing.
    this.#load = undefined
    if (!error) load?.resolve()
    else load?.reject(loadError(error, netErrorNumber(error), url))
  }

  loadURL(url: string): Promise<void> {
    // Only one load can be open, so an earlier one is rejected before the new one takes its place.
    this.#settle('ERR_ABORTED', this.#load?.url)
    this.#pendingUrl = url
    const promise = new Promise<void>((resolve, reject) => {
      this.#load = { url, started: false, resolve, reject }
    })
    later(() => this.#setLoading(true))
    // The answer of `page.load` may come after another `loadURL`. The comparison with this object
    // keeps it from settling the newer load.
    const load = this.#load
    this.page.load(url).then((error) => {
      // All other errors come with an error page, which then settles the load.
      if (this.#load !== load || !error || !/ABORTED|INVALID_URL/.test(error)) return
      // The address was never reached, so `getURL` goes back to that of the page.
      this.#pendingUrl = ''
      this.#settle(error, url)
      // No request was sent, so no event will end the loading.
      if (error === 'ERR_INVALID_URL') this.#setLoading(false)
    }, report)
    return promise
  }

  getURL(): string {
    // The address of a requested load goes first, so it is returned right after `loadURL`, before
    // the page has moved.
    return this.#pendingUrl || this.page.main?.url || ''
  }

  getTitle(): string {
    // Until the page has reported a title, its address stands in for one.
    return this.#title || this.getURL()
  }

  get mainFrame(): WebFrameMain {
    if (!this.page.main) throw new Error('The page has no frame yet')
    return frameMain(this.page.main)
  }

  isDestroyed(): boolean {
    return this.#destroyed
  }

  isCrashed(): boolean {
    return this.#crashed
  }

  isLoading(): boolean {
    return this.#loading
  }

  isFocused(): boolean {
    // A page that no view or window shows has no host and is never focused.
    return this.host?.hasFocus(this) ?? false
  }

  focus(): void {
    this.host?.focus(this)
  }

  send(channel: string, ...args: unknown[]): void {
    const { main } = this.page
    // A message is dropped without an error while the page has no main frame.
    if (main) this.page.send(main, { kind: 'message', channel, args })
  }

  /** Waits until the page has loaded. As in Electron, only scripts for a frame can run before. */
  async #stopsLoading(): Promise<void> {
    // A requested load counts even if `#loading` is not true yet. A page without an address has
    // loaded nothing, so a script waits for its first load.
    if (this.#loading || this.#load || !this.getURL()) await once(this, 'did-stop-loading')
  }

  async executeJavaScript(code: string, userGesture = false): Promise<unknown> {
    await this.#stopsLoading()
    return this.page.evaluate(code, 'own', userGesture)
  }

  /**
   * Runs the scripts one after another and returns the value of the last, or undefined for an
   * empty list. The number becomes part of the world's name, so two calls with 7 share their
   * variables, which the page's own scripts don't see.
   */
  async executeJavaScriptInIsolatedWorld(world: number, scripts: { code: string }[]): Promise<unknown> {
    await this.#stopsLoading()
    let value: unknown
    for (const { code } of scripts) value = await this.page.evaluateIn(`world ${world}`, code)
    return value
  }

  /**
   * These are arrow functions in fields, so they keep their page when they are handed on as plain
   * callbacks.
   */
  readonly undo = () => edit(this.page, 'undo')
  readonly redo = () => edit(this.page, 'redo')
  readonly cut = () => edit(this.page, 'cut')
  readonly copy = () => edit(this.page, 'copy')
  readonly paste = () => edit(this.page, 'paste')
  readonly pasteAndMatchStyle = () => edit(this.page, 'pasteAndMatchStyle')
  readonly selectAll = () => edit(this.page, 'selectAll')

  copyImageAt(x: number, y: number): void {
    // The caller gets no promise, so a failure can only be reported here.
    copyImage(this.page, x, y).catch(report)
  }

  downloadURL(url: string): void {
    download(this.page, url).catch(report)
  }

  async capturePage(): Promise<NativeImage> {
    return nativeImage.createFromBuffer(await this.page.look.take())
  }

  setWebRTCIPHandlingPolicy(_policy: 'disable_non_proxied_udp'): void {
    // The browser was started with this policy for all pages.
  }

  enableDeviceEmulation({ screenPosition, screenSize }: Parameters): void {
    // Of the parameters, only the size of the screen and whether it is mobile have an effect. The
    // view keeps its own size.
    this.page.look.setScreen({ ...screenSize, isMobile: screenPosition === 'mobile' })
  }

  disableDeviceEmulation(): void {
    this.page.look.setScreen(undefined)
  }

  getZoomLevel(): number {
    return this.#zoomLevel
  }

  getZoomFactor(): number {
    return factorOf(this.#zoomLevel)
  }

  /**
   * With shared zoom, the level is stored for the page's address, and then each other sharing page
   * of the session reads the level for its own address again. With isolated zoom, only this page
   * changes.
   */
  setZoomLevel(level: number): void {
    this.#zoomTo(level)
    if (!this.#sharesZoom) return
    shareLevel(this.session, this.getURL(), level)
    for (const other of all.values()) {
      if (other !== this && other.session === this.session && other.#sharesZoom) {
        other.#zoomTo(sharedLevel(other.session, other.getURL()))
      }
    }
  }

  setZoomMode(mode: 'default' | 'isolated'): void {
    // The change of mode leaves the present zoom as it is. It counts from the next navigation or
    // the next `setZoomLevel`.
    this.#sharesZoom = mode === 'default'
  }

  /**
   * The stored level and the factor of the page change only here, so that they stay in step.
   */
  #zoomTo(level: number): void {
    this.#zoomLevel = level
    this.page.look.setZoom(factorOf(level))
  }

  forcefullyCrashRenderer(): void {
    // `isCrashed` turns true only when the page reports the crash.
    this.page.tell('Page.crash')
  }

  /** Always 0, because Chromium doesn't report the process of a page. */
  getOSProcessId(): number {
    return 0
  }

  openDevTools(): void {
    console.error('This runtime has no developer tools: a page can be examined on a real Electron.')
  }

  inspectElement(_x: number, _y: number): void {
    this.openDevTools()
  }

  reload(): void {
    // Nobody waits for a reload, so its failure is dropped here instead of becoming an unhandled
    // rejection.
    this.page.reload().catch(() => {})
  }

  reloadIgnoringCache(): void {
    this.page.reload(true).catch(() => {})
  }

  stop(): void {
    this.page.tell('Page.stopLoading')
  }

  /** Closes the page. Only with `waitForBeforeUnload` can the page refuse. */
  close(options?: { waitForBeforeUnload?: boolean }): void {
    // This only asks for the end. `isDestroyed` stays false until the page reports that it is
    // gone.
    if (!this.#destroyed) this.page.close(options?.waitForBeforeUnload === true)
  }

  setWindowOpenHandler(handler: (details: OpenDetails) => WindowOpenHandlerResponse): void {
    // A new handler replaces the one before, so the last call decides.
    this.#openHandler = handler
  }
}

/**
 * These look pages up in `all`, so a destroyed page is no longer found.
 */
export const webContents = {
  fromId: (id: number): WebContents | undefined => all.get(id),
  /** Returns the page that a frame belongs to. */
  fromFrame: (frame: WebFrameMain): WebContents | undefined =>
    [...all.values()].find(({ page }) => page.main && frameMain(page.main) === frame.top),
  // The caller gets a new array, so pages may come and go while it is read.
  getAllWebContents: (): WebContents[] => [...all.values()],
}

export function contentsOfPage(page: Page): WebContents | undefined {
  return [...all.values()].find((contents) => contents.page === page)
}

// A new page takes the current state in its constructor, so only open pages must be told of a
// change.
system.on('changed', () => {
  for (const contents of all.values()) contents.page.look.setOnline(system.online)
})

nativeTheme.on('updated', () => {
  for (const contents of all.values()) contents.page.look.setDark(nativeTheme.shouldUseDarkColors)
})
