import { randomBytes } from 'node:crypto'
import { setImmediate as nextTurn, setTimeout as sleep } from 'node:timers/promises'
import { report } from '../events.ts'
import { attendFrame } from '../page/attend.ts'
import { type BridgeConfig, type FromPage, prepareBridge, type ToPage } from '../page/bridge.ts'
import { makeCodec } from '../page/codec.ts'
import { makeCrossing } from '../page/crossing.ts'
import { preparePage } from '../page/document.ts'
import { keepPermissions } from '../page/permissions.ts'
import { keepPresence } from '../page/presence.ts'
import { fromChromium, toChromium } from '../protocol.ts'
import { browser } from './browser.ts'

export const codec = makeCodec()

/** Names that no page can guess. */
const SECRET = `knock${randomBytes(9).toString('hex')}`
const WORLD = 'bridge'
const TO_MAIN = 'toMain'
const FROM_MAIN = 'fromMain'
const START = 'startBridge'
const HISTORY_RETRY_MS = 5
const HISTORY_TRIES = 400
const PART_CHARACTERS = 4_000_000

/** One frame of a page. It stays the same through navigations; `document` counts them. */
export class PageFrame {
  readonly id: string
  readonly parent: PageFrame | null
  session: string
  url = ''
  document = 0
  alive = true
  /** Where scripts run: the page's own world and the isolated one. */
  ownWorld = ''
  bridgeWorld = ''
  /** The page itself asked for the next navigation (a link, a form, a script). */
  asked = false

  constructor(id: string, parent: PageFrame | null, session: string) {
    this.id = id
    this.parent = parent
    this.session = session
  }
}

export interface HistoryEntry {
  id: number
  url: string
  title: string
}

/** What a page tells its owner, in the order in which it happened. */
export interface PageOwner {
  started(frame: PageFrame, url: string, sameDocument: boolean): void
  /** Asked before the request leaves; false keeps the old document. */
  mayNavigate(frame: PageFrame, url: string): boolean
  mayRedirect(frame: PageFrame, url: string): boolean
  navigated(frame: PageFrame): void
  navigatedWithin(frame: PageFrame): void
  /** The main frame shows an error page in place of its address. */
  failed(url: string, name: string): void
  contentLoaded(): void
  loaded(): void
  loading(on: boolean): void
  heard(frame: PageFrame, message: FromPage): void
  /** Asked before a script opens a socket, while it waits. */
  mayConnect(url: string): Promise<boolean>
  crashed(): void
  gone(): void
  /** The page guards its unload; true lets it go all the same. */
  leaves(): boolean
  choosesFiles(several: boolean): Promise<string[]>
  /** `alert`, `confirm` or `prompt`: the page stands still until the answer. */
  asks(type: string, message: string): Promise<boolean>
  opens(url: string, name: string, features: string): void
}

export interface PageOptions {
  context: Promise<string | undefined>
  /** The text of the bridge script, if the page has one. */
  bridge: string | undefined
  /** Scripts may have to stop and wait for the application. */
  waits: boolean
  config: Pick<BridgeConfig, 'argv' | 'schemes'>
  width: number
  height: number
  zoom: number
  dark: boolean
  online: boolean
  transparent: boolean
  userAgent: string
}

export interface PausedRequest {
  requestId: string
  request: { url: string; method: string; headers: Record<string, string>; postData?: string; hasPostData?: boolean }
  frameId: string
  resourceType: string
  redirectedRequestId?: string
}

interface FrameInfo {
  id: string
  parentId?: string
  url: string
  urlFragment?: string
  unreachableUrl?: string
}

/** Every page by its frames, for requests that name only a frame. */
const pages = new Map<string, Page>()
/** Pages that other pages opened: nothing that they load may leave. */
export const stillborn = new Set<string>()
/** Sessions of new targets, until the answer tells whose they are. */
const sessions = new Map<string, string>()

export function pageOfFrame(frame: string): Page | undefined {
  return pages.get(frame)
}

/** Called once, before the first page. */
export function acceptPages(): void {
  browser.tell('Target.setAutoAttach', {
    autoAttach: true,
    waitForDebuggerOnStart: true,
    flatten: true,
    filter: [{ type: 'page' }],
  })
}

export function attached(params: {
  sessionId: string
  targetInfo: { targetId: string; openerId?: string; type: string }
}): void {
  const { sessionId, targetInfo } = params
  // A page that another one opens never comes to life: its opener's guard was asked, and the application opens what it wants.
  if (targetInfo.openerId) {
    stillborn.add(targetInfo.targetId)
    browser.tell('Runtime.runIfWaitingForDebugger', {}, sessionId)
    browser.tell('Target.closeTarget', { targetId: targetInfo.targetId })
    return
  }
  sessions.set(targetInfo.targetId, sessionId)
}

export function detached({ targetId }: { targetId: string }): void {
  pages.get(targetId)?.end()
}

export function takeSession(target: string): string {
  const session = sessions.get(target) ?? ''
  sessions.delete(target)
  return session
}

/** One page of Chromium: its frames, its documents, its scripts. All that it tells comes in order, one after the other. */
export class Page {
  readonly #owner: PageOwner
  readonly #options: PageOptions
  readonly #frames = new Map<string, PageFrame>()
  readonly #contexts = new Map<string, { frame: PageFrame; document: number }>()
  readonly #parts = new Map<string, string>()
  readonly #turns: (() => void | Promise<void>)[] = []
  #turning = false
  #target = ''
  #session = ''
  #closed = false
  /** An address was asked for: what the empty page before it does is nobody's business. */
  #loads = false
  #isFirst = true
  #ended = false
  /** Asked to close, and not yet refused by the page. */
  #closing = false
  #failing = ''
  #visible = true
  #focused = false
  /** Resolves when the page knows whether it has the keyboard. */
  focusTold: Promise<unknown> = Promise.resolve()
  readonly #watchers = new Set<(picture: Buffer) => void>()
  /** What a script that stopped waits for: it runs before that script goes on. */
  #toRun: { expression: string; world: string } | Promise<{ expression: string; world: string }> | undefined
  /** Resolves when the page exists. */
  #open: Promise<void> | undefined
  main: PageFrame | undefined
  history: { index: number; entries: HistoryEntry[] } = { index: -1, entries: [] }

  constructor(owner: PageOwner, options: PageOptions) {
    this.#owner = owner
    this.#options = options
  }

  /** Resolves when the address has come, with the name of an error when it has not. */
  async load(address: string): Promise<string | undefined> {
    this.#open ??= this.#create()
    await this.#open
    this.#loads = true
    const answer = this.ask<{ errorText?: string }>('Page.navigate', { url: toChromium(address) })
    const error = await answer.then(
      ({ errorText }) => errorText?.replace('net::', ''),
      () => 'ERR_INVALID_URL',
    )
    return new Promise((resolve) => this.#turn(() => resolve(error)))
  }

  /** Resolves when everything stands that must be there before the first document. */
  async #create(): Promise<void> {
    const browserContextId = await this.#options.context
    const { targetId } = await browser.ask<{ targetId: string }>('Target.createTarget', {
      url: '',
      newWindow: true,
      browserContextId,
    })
    const session = takeSession(targetId)
    this.#target = targetId
    this.#session = session
    if (this.#closed) {
      browser.tell('Target.closeTarget', { targetId })
      return
    }
    this.main = this.#addFrame(targetId, null, session)
    await this.#prepare(session, true)
    if (!this.#visible) this.#showUp().catch(() => {})
    this.#film()
  }

  #addFrame(id: string, parent: PageFrame | null, session: string): PageFrame {
    const frame = new PageFrame(id, parent, session)
    this.#frames.set(id, frame)
    pages.set(id, this)
    return frame
  }

  /** Everything must be in place before the first script of the page or of a frame from another site. */
  #prepare(session: string, isPage: boolean): Promise<unknown> {
    browser.listen(session, (method, params) => this.#hear(session, method, params))
    const tell = (method: string, params: object = {}) => browser.tell(method, params, session)
    const { bridge, config, waits } = this.#options
    tell('Page.enable')
    tell('Page.setInterceptFileChooserDialog', { enabled: true })
    tell('Runtime.enable')
    tell('Inspector.enable')
    if (isPage) {
      this.#sizeUp()
      if (this.#options.transparent) this.#clearBackground()
    }
    tell('Emulation.setUserAgentOverride', { userAgent: this.#options.userAgent })
    this.#colour(session)
    this.#connect(session)
    if (waits) tell('Debugger.enable')
    tell('Runtime.addBinding', { name: TO_MAIN, executionContextName: WORLD })
    tell('Page.addScriptToEvaluateOnNewDocument', {
      source: `(${preparePage})('${SECRET}', ${makeCrossing}, ${keepPresence}, ${keepPermissions})`,
    })
    const settings: BridgeConfig = {
      ...config,
      secret: SECRET,
      toMain: TO_MAIN,
      fromMain: FROM_MAIN,
      start: START,
      platform: process.platform,
      arch: process.arch,
      versions: { ...process.versions },
    }
    tell('Page.addScriptToEvaluateOnNewDocument', {
      worldName: WORLD,
      source: `(${prepareBridge})(${JSON.stringify(settings)}, (${makeCodec})(), ${makeCrossing}, ${attendFrame})`,
    })
    if (bridge) {
      tell('Page.addScriptToEvaluateOnNewDocument', {
        worldName: WORLD,
        source: `${START}((require, module, exports, process, location) => {${bridge}\n})`,
      })
    }
    tell('Target.setAutoAttach', {
      autoAttach: true,
      waitForDebuggerOnStart: true,
      flatten: true,
      filter: [{ type: 'iframe' }],
    })
    return browser.ask('Runtime.runIfWaitingForDebugger', {}, session).catch(() => {})
  }

  tell(method: string, params: object = {}): void {
    this.#open?.then(() => browser.tell(method, params, this.#session)).catch(() => {})
  }

  async ask<Result>(method: string, params: object = {}): Promise<Result> {
    this.#open ??= this.#create()
    await this.#open
    return browser.ask<Result>(method, params, this.#session)
  }

  resize(width: number, height: number): void {
    if (this.#options.width === width && this.#options.height === height) return
    Object.assign(this.#options, { width, height })
    if (this.#session) this.#sizeUp()
  }

  #sizeUp(): void {
    const { width, height, zoom } = this.#options
    const side = (pixels: number) => Math.max(1, Math.round(pixels / zoom))
    browser.tell(
      'Emulation.setDeviceMetricsOverride',
      { width: side(width), height: side(height), deviceScaleFactor: zoom, mobile: false },
      this.#session,
    )
  }

  get zoom(): number {
    return this.#options.zoom
  }

  /** A zoomed page is a smaller one with larger pixels. */
  setZoom(zoom: number): void {
    if (this.#options.zoom === zoom) return
    this.#options.zoom = zoom
    if (this.#session) this.#sizeUp()
  }

  /** A page that nobody can see draws nothing and runs no animations. */
  setVisible(visible: boolean): void {
    if (this.#visible === visible) return
    this.#visible = visible
    this.#showUp().catch(() => {})
  }

  async #showUp(): Promise<void> {
    if (!this.#open) return
    await this.#open
    const targetId = this.#target
    const { windowId } = await browser.ask<{ windowId: number }>('Browser.getWindowForTarget', { targetId })
    const windowState = this.#visible ? 'normal' : 'minimized'
    await browser.ask('Browser.setWindowBounds', { windowId, bounds: { windowState } })
  }

  /** The page has the keyboard now, or lost it. */
  setFocused(focused: boolean): void {
    if (this.#focused === focused) return
    this.#focused = focused
    const frames = [...this.#frames.values()].filter((frame) => frame.bridgeWorld)
    this.focusTold = Promise.all(frames.map((frame) => this.send(frame, { kind: 'focus', on: focused })))
  }

  /** Pictures of the page, as long as somebody takes them. */
  watch(listener: (picture: Buffer) => void): () => void {
    this.#watchers.add(listener)
    this.#film()
    return () => {
      this.#watchers.delete(listener)
      if (this.#watchers.size === 0) this.tell('Page.stopScreencast')
    }
  }

  get transparent(): boolean {
    return this.#options.transparent
  }

  #film(): void {
    if (this.#watchers.size === 0) return
    // Starting again gives every new watcher a first picture of a page that stands still.
    this.tell('Page.stopScreencast')
    this.tell('Page.startScreencast', this.#options.transparent ? { format: 'png' } : { format: 'jpeg', quality: 85 })
  }

  setTransparent(transparent: boolean): void {
    if (this.#options.transparent === transparent) return
    this.#options.transparent = transparent
    if (this.#session) this.#clearBackground()
    this.#film()
  }

  #clearBackground(): void {
    const color = this.#options.transparent ? { color: { r: 0, g: 0, b: 0, a: 0 } } : {}
    browser.tell('Emulation.setDefaultBackgroundColorOverride', color, this.#session)
  }

  setDark(dark: boolean): void {
    this.#options.dark = dark
    for (const session of this.#sessions()) this.#colour(session)
  }

  setOnline(online: boolean): void {
    this.#options.online = online
    for (const session of this.#sessions()) this.#connect(session)
  }

  /** One for the page, and one for each frame that lives in a process of its own. */
  #sessions(): Set<string> {
    return new Set([...this.#frames.values()].map((frame) => frame.session))
  }

  #connect(session: string): void {
    const offline = !this.#options.online
    const conditions = { offline, latency: 0, downloadThroughput: -1, uploadThroughput: -1 }
    browser.tell('Network.emulateNetworkConditions', conditions, session)
  }

  #colour(session: string): void {
    const value = this.#options.dark ? 'dark' : 'light'
    browser.tell('Emulation.setEmulatedMedia', { features: [{ name: 'prefers-color-scheme', value }] }, session)
  }

  /** Runs code in a frame, in the page's own world or in the isolated one. */
  async evaluate(expression: string, world: 'own' | 'bridge', gesture = false, frame = this.main): Promise<unknown> {
    this.#open ??= this.#create()
    await this.#open
    const target = frame ?? this.main
    const uniqueContextId = world === 'own' ? target?.ownWorld : target?.bridgeWorld
    const { result, exceptionDetails } = await browser.ask<{
      result: { value?: unknown }
      exceptionDetails?: { text: string; exception?: { description?: string; value?: unknown } }
    }>(
      'Runtime.evaluate',
      {
        expression,
        awaitPromise: true,
        returnByValue: true,
        userGesture: gesture,
        ...(uniqueContextId ? { uniqueContextId } : {}),
      },
      target?.session,
    )
    if (!exceptionDetails) return result.value
    const { exception, text } = exceptionDetails
    throw new Error(exception?.description ?? String(exception?.value ?? text))
  }

  /** Tells the bridge script of a frame something. Nobody hears it where no document is. Resolves when it was heard. */
  send(frame: PageFrame, message: ToPage): Promise<unknown> {
    const text = codec.encode(message)
    let taken: Promise<unknown> = Promise.resolve()
    for (let at = 0; at < text.length; at += PART_CHARACTERS) {
      const end = at + PART_CHARACTERS
      const part = JSON.stringify(text.slice(at, end))
      taken = browser.ask(
        'Runtime.evaluate',
        { expression: `${FROM_MAIN}(${part}, ${end < text.length})`, uniqueContextId: frame.bridgeWorld },
        frame.session,
      )
      taken = taken.catch(() => {})
    }
    return taken
  }

  /** Ends the page: at once, or after asking it. */
  close(ask: boolean): void {
    if (!this.#open) {
      this.end()
      return
    }
    if (ask) {
      this.#closing = true
      this.tell('Page.close')
      return
    }
    this.#closed = true
    if (this.#target) browser.tell('Target.closeTarget', { targetId: this.#target })
    this.end()
  }

  /** The page is gone, by whatever way. */
  end(): void {
    if (this.#ended) return
    this.#ended = true
    for (const frame of this.#frames.values()) {
      frame.alive = false
      pages.delete(frame.id)
      browser.forget(frame.session)
    }
    this.#frames.clear()
    // Never inside the call that closed the page.
    setImmediate(() => this.#turn(() => this.#owner.gone()))
  }

  /** A request of this page for a document waits for the guards, after everything that happened before it. */
  async allows(paused: PausedRequest): Promise<boolean> {
    const frame = this.#frames.get(paused.frameId)
    if (paused.resourceType !== 'Document' || !frame) return true
    return new Promise((resolve) => {
      this.#turn(() => {
        const url = fromChromium(paused.request.url)
        const asked = frame.asked
        frame.asked = false
        if (paused.redirectedRequestId) resolve(this.#owner.mayRedirect(frame, url))
        else resolve(!asked || this.#owner.mayNavigate(frame, url))
      })
    })
  }

  #turn(work: () => void | Promise<void>): void {
    this.#turns.push(work)
    if (!this.#turning) this.#takeTurns()
  }

  async #takeTurns(): Promise<void> {
    this.#turning = true
    for (let work = this.#turns.shift(); work; work = this.#turns.shift()) {
      try {
        const pending = work()
        if (pending) await pending
      } catch {
        // The page went away in the middle: what it still had to tell has no meaning any more.
      }
      // Whoever awaits one event must be able to await the next one before it comes.
      await nextTurn()
    }
    this.#turning = false
  }

  #hear(session: string, method: string, params: unknown): void {
    const handler = this.#handlers[method]
    if (handler && (this.#loads || !method.startsWith('Page.'))) this.#turn(() => handler(params as never, session))
  }

  readonly #handlers: Record<string, (params: never, session: string) => void | Promise<void>> = {
    'Target.attachedToTarget': ({ sessionId, targetInfo }: { sessionId: string; targetInfo: { targetId: string } }) => {
      const frame = this.#frames.get(targetInfo.targetId)
      if (frame) frame.session = sessionId
      this.#prepare(sessionId, false)
    },
    'Page.frameAttached': (params: { frameId: string; parentFrameId: string }, session) => {
      if (this.#frames.has(params.frameId)) return
      this.#addFrame(params.frameId, this.#frames.get(params.parentFrameId) ?? null, session)
    },
    'Page.frameDetached': ({ frameId, reason }: { frameId: string; reason: string }) => {
      const frame = this.#frames.get(frameId)
      if (!frame || reason === 'swap') return
      frame.alive = false
      this.#frames.delete(frameId)
      pages.delete(frameId)
    },
    'Page.frameRequestedNavigation': ({ frameId, disposition }: { frameId: string; disposition: string }) => {
      const frame = this.#frames.get(frameId)
      if (frame && disposition === 'currentTab') frame.asked = true
    },
    'Page.frameStartedNavigating': (params: { frameId: string; url: string; navigationType: string }) => {
      const frame = this.#frames.get(params.frameId)
      const sameDocument = /^(sameDocument|historySameDocument)$/.test(params.navigationType)
      if (frame) this.#owner.started(frame, fromChromium(params.url), sameDocument)
    },
    'Page.frameNavigated': async ({ frame: info }: { frame: FrameInfo }, session) => {
      const frame =
        this.#frames.get(info.id) ?? this.#addFrame(info.id, this.#frames.get(info.parentId ?? '') ?? null, session)
      frame.session = session
      frame.url = fromChromium(info.unreachableUrl ?? `${info.url}${info.urlFragment ?? ''}`)
      frame.document++
      frame.asked = false
      if (frame !== this.main) {
        this.#owner.navigated(frame)
        return
      }
      // A document that comes while the one before it is asked to leave takes the question with it.
      if (this.#closing) this.tell('Page.close')
      await this.#readHistory()
      this.#failing = info.unreachableUrl ? frame.url : ''
      if (!this.#failing) this.#owner.navigated(frame)
    },
    'Page.navigatedWithinDocument': async ({ frameId, url }: { frameId: string; url: string }) => {
      const frame = this.#frames.get(frameId)
      if (!frame) return
      frame.url = fromChromium(url)
      if (frame === this.main) await this.#readHistory()
      this.#owner.navigatedWithin(frame)
    },
    'Page.frameStartedLoading': ({ frameId }: { frameId: string }) => {
      if (frameId === this.main?.id) this.#owner.loading(true)
    },
    'Page.frameStoppedLoading': ({ frameId }: { frameId: string }) => {
      if (frameId === this.main?.id) this.#owner.loading(false)
    },
    'Page.domContentEventFired': async (_: unknown, session) => {
      if (session !== this.#session) return
      if (this.#failing) {
        const name = await this.evaluate('globalThis.loadTimeDataRaw?.errorCode', 'own').catch(() => undefined)
        // While Chromium still looks for the reason, its page names the search.
        const found = typeof name === 'string' ? name.replace(/^DNS_PROBE_.*/, 'ERR_NAME_NOT_RESOLVED') : 'ERR_FAILED'
        this.#owner.failed(this.#failing, found)
      }
      this.#owner.contentLoaded()
    },
    'Page.loadEventFired': (_: unknown, session) => {
      if (session === this.#session) this.#owner.loaded()
    },
    'Page.windowOpen': (params: { url: string; windowName: string; windowFeatures: string[] }) => {
      this.#owner.opens(fromChromium(params.url), params.windowName, params.windowFeatures.join(','))
    },
    'Page.fileChooserOpened': (params: { backendNodeId: number; mode: string }, session) => {
      const { backendNodeId, mode } = params
      // The person takes their time, and the page goes on meanwhile.
      this.#owner.choosesFiles(mode === 'selectMultiple').then((files) => {
        if (files.length > 0) browser.tell('DOM.setFileInputFiles', { files, backendNodeId }, session)
      }, report)
    },
    'Page.javascriptDialogOpening': ({ type, message }: { type: string; message: string }, session) => {
      if (type !== 'beforeunload') {
        const answer = (accept: boolean) => browser.tell('Page.handleJavaScriptDialog', { accept }, session)
        this.#owner.asks(type, message).then(answer, report)
        return
      }
      const accept = this.#owner.leaves()
      if (!accept) this.#closing = false
      browser.tell('Page.handleJavaScriptDialog', { accept }, session)
    },
    'Runtime.executionContextCreated': (
      params: {
        context: { id: number; uniqueId: string; name: string; auxData: { isDefault: boolean; frameId: string } }
      },
      session,
    ) => {
      const { id, uniqueId, name, auxData } = params.context
      const frame = this.#frames.get(auxData.frameId)
      if (!frame) return
      if (auxData.isDefault) frame.ownWorld = uniqueId
      if (name !== WORLD) return
      frame.bridgeWorld = uniqueId
      if (this.#focused) this.send(frame, { kind: 'focus', on: true })
      this.#contexts.set(`${session} ${id}`, { frame, document: frame.document })
    },
    'Runtime.executionContextDestroyed': ({ executionContextId }: { executionContextId: number }, session) => {
      this.#contexts.delete(`${session} ${executionContextId}`)
    },
    'Runtime.bindingCalled': (params: { payload: string; executionContextId: number }, session) => {
      const key = `${session} ${params.executionContextId}`
      const context = this.#contexts.get(key)
      if (!context) return
      const text = (this.#parts.get(key) ?? '') + params.payload.slice(1)
      if (params.payload.startsWith('+')) {
        this.#parts.set(key, text)
        return
      }
      this.#parts.delete(key)
      const message = codec.decode(text) as FromPage
      const { ownWorld, bridgeWorld } = context.frame
      if (message.kind === 'run') this.#toRun = { expression: `${message.name}(${message.source})`, world: ownWorld }
      else if (message.kind === 'connect') {
        this.#toRun = this.#owner.mayConnect(message.url).then((allowed) => {
          const answer: ToPage = { kind: 'connect', allowed }
          return { expression: `${FROM_MAIN}(${JSON.stringify(codec.encode(answer))}, false)`, world: bridgeWorld }
        })
      } else this.#owner.heard(context.frame, message)
    },
    'Debugger.paused': async (_: unknown, session) => {
      const run = await this.#toRun
      this.#toRun = undefined
      if (run) {
        // Going on before the answer could overtake it.
        const { expression, world } = run
        await browser.ask('Runtime.evaluate', { expression, uniqueContextId: world }, session).catch(() => {})
      }
      browser.tell('Debugger.resume', {}, session)
    },
    'Page.screencastFrame': (
      params: { data: string; sessionId: number; metadata: { deviceWidth: number; deviceHeight: number } },
      session,
    ) => {
      browser.tell('Page.screencastFrameAck', { sessionId: params.sessionId }, session)
      const { width, height, zoom } = this.#options
      const { deviceWidth, deviceHeight } = params.metadata
      // After a change of size some pictures still have the old one.
      if (Math.abs(deviceWidth - width / zoom) > 1 || Math.abs(deviceHeight - height / zoom) > 1) return
      const picture = Buffer.from(params.data, 'base64')
      for (const watcher of this.#watchers) watcher(picture)
    },
    'Inspector.targetCrashed': (_: unknown, session) => {
      if (session === this.#session) this.#owner.crashed()
    },
  }

  async #readHistory(): Promise<void> {
    const { currentIndex, entries } = await this.#askHistory()
    this.history = {
      index: currentIndex,
      entries: entries.map(({ id, url, title }) => ({ id, url: fromChromium(url), title })),
    }
  }

  async #askHistory(): Promise<{ currentIndex: number; entries: HistoryEntry[] }> {
    for (let tries = 1; ; tries++) {
      try {
        // The empty page that the first document found must not be there to go back to.
        if (this.#isFirst) await browser.ask('Page.resetNavigationHistory', {}, this.#session)
        this.#isFirst = false
        return await browser.ask('Page.getNavigationHistory', {}, this.#session)
      } catch (error) {
        // While a page changes its process nobody answers for it.
        if (this.#ended || tries === HISTORY_TRIES) throw error
        await sleep(HISTORY_RETRY_MS)
      }
    }
  }
}
