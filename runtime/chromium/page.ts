import { setImmediate as nextTurn, setTimeout as sleep } from 'node:timers/promises'
import { report } from '../events.ts'
import type { FromPage, ToPage } from '../page/bridge.ts'
import { fromChromium, toChromium } from '../protocol.ts'
import { Appearance, type Look } from './appearance.ts'
import { browser } from './browser.ts'
import { added, thrown, written } from './console.ts'
import { PageFrame } from './frame.ts'
import type { PageOwner } from './page-owner.ts'
import { BRIDGE_WORLD, codec, installScripts, type PageScripts, spoken } from './scripts.ts'
import { Speech } from './speech.ts'
import { pages, takeSession } from './targets.ts'

const HISTORY_RETRY_MS = 5
const HISTORY_TRIES = 400

export interface HistoryEntry {
  id: number
  url: string
  title: string
}

export interface PageOptions {
  context: Promise<string | undefined>
  scripts: PageScripts
  /** True when scripts may have to stop until the application has answered. */
  waits: boolean
  look: Look
  userAgent: string
}

export interface PausedRequest {
  requestId: string
  request: { url: string; method: string; headers: Record<string, string>; postData?: string }
  frameId: string
  resourceType: string
  redirectedRequestId?: string
  /** Set only for documents, whose requests are paused a second time when the response arrives. */
  responseStatusCode?: number
}

interface FrameInfo {
  id: string
  parentId?: string
  url: string
  urlFragment?: string
  unreachableUrl?: string
}

/** A page in Chromium, with its frames, documents and scripts. Its events are handled one after the other, in order. */
export class Page {
  readonly #owner: PageOwner
  readonly #options: PageOptions
  readonly #frames = new Map<string, PageFrame>()
  readonly #contexts = new Map<string, PageFrame>()
  readonly #parts = new Map<string, string>()
  /** The number of documents that each session has had. */
  readonly #documents = new Map<string, number>()
  readonly #turns: (() => void | Promise<void>)[] = []
  #turning = false
  #target = ''
  #session = ''
  #closed = false
  #crashed = false
  /** True after the first load was requested. The events of the initial empty page are ignored. */
  #loads = false
  #isFirst = true
  #ended = false
  /** True from a request to close the page until the page refuses it. */
  #closing = false
  #failing = ''
  #focused = false
  /** Resolves when the page has received its last change of focus. */
  focusTold: Promise<unknown> = Promise.resolve()
  /** The code that a stopped script waits for. It runs before the script continues. */
  #toRun: { expression: string; world: string } | Promise<{ expression: string; world: string }> | undefined
  /** Resolves when the page exists. */
  #open: Promise<void> | undefined
  main: PageFrame | undefined
  readonly look: Appearance
  history: { index: number; entries: HistoryEntry[] } = { index: -1, entries: [] }

  constructor(owner: PageOwner, options: PageOptions) {
    this.#owner = owner
    this.#options = options
    this.look = new Appearance({ session: () => this.#session, sessions: () => this.#sessions() }, options.look)
  }

  /** Loads an address. Resolves when the document has arrived, or with the name of an error when it has not. */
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

  /** Creates the page. Resolves when everything is set up that the first document needs. */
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
  }

  #addFrame(id: string, parent: PageFrame | null, session: string): PageFrame {
    const frame = new PageFrame(id, parent, session)
    this.#frames.set(id, frame)
    pages.set(id, this)
    return frame
  }

  /** Sets up the session of a page, or of a frame from another site, before its first script runs. */
  #prepare(session: string, isPage: boolean): Promise<unknown> {
    browser.listen(session, (method, params) => this.#hear(session, method, params))
    const tell = (method: string, params: object = {}) => browser.tell(method, params, session)
    tell('Page.enable')
    tell('Page.setInterceptFileChooserDialog', { enabled: true })
    tell('Runtime.enable')
    tell('Log.enable')
    tell('Inspector.enable')
    tell('Emulation.setUserAgentOverride', { userAgent: this.#options.userAgent })
    this.look.apply(session, isPage)
    if (this.#options.waits) tell('Debugger.enable')
    installScripts(tell, this.#options.scripts)
    tell('Target.setAutoAttach', {
      autoAttach: true,
      waitForDebuggerOnStart: true,
      flatten: true,
      // Every worker starts paused, so it must be attached here and resumed. Otherwise it would wait forever.
      filter: [{ type: 'iframe' }, { type: 'worker' }],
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

  async reload(ignoreCache = false): Promise<void> {
    if (!this.#crashed) {
      this.tell('Page.reload', { ignoreCache })
      return
    }
    // A session that reloads a crashed page ignores `debugger` statements from then on. The bridge script needs them,
    // so a temporary session does the reload.
    await browser.ask('Target.attachToTarget', { targetId: this.#target, flatten: true })
    const sessionId = takeSession(this.#target)
    await browser.ask('Page.reload', { ignoreCache }, sessionId)
    browser.tell('Target.detachFromTarget', { sessionId })
  }

  /** Notifies the page that it has gained or lost the focus. */
  setFocused(focused: boolean): void {
    if (this.#focused === focused) return
    this.#focused = focused
    const frames = [...this.#frames.values()].filter((frame) => frame.bridgeWorld)
    this.focusTold = Promise.all(frames.map((frame) => this.send(frame, { kind: 'focus', on: focused })))
  }

  /** Returns the session of the page and of each frame that runs in its own process. */
  #sessions(): Set<string> {
    return new Set([...this.#frames.values()].map((frame) => frame.session))
  }

  /** Runs code in a frame, in the page's own world or in the isolated one. */
  async evaluate(expression: string, world: 'own' | 'bridge', gesture = false, frame = this.main): Promise<unknown> {
    this.#open ??= this.#create()
    await this.#open
    const target = frame ?? this.main
    // The script must see the effect of all messages that were sent before it.
    if (world === 'own') await target?.speech?.heard
    // A crashed page would answer only after the next load, if ever.
    if (this.#crashed) throw new Error('The page is gone')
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

  /** Runs code in a separate world of the main frame, which exists as long as the document. */
  async evaluateIn(worldName: string, expression: string): Promise<unknown> {
    const { executionContextId: contextId } = await this.ask<{ executionContextId: number }>(
      'Page.createIsolatedWorld',
      { frameId: this.main?.id, worldName },
    )
    const { result, exceptionDetails } = await this.ask<{ result: { value?: unknown }; exceptionDetails?: object }>(
      'Runtime.evaluate',
      { expression, contextId, awaitPromise: true, returnByValue: true },
    )
    if (exceptionDetails) throw new Error('Script failed to execute')
    return result.value
  }

  /** Sends a message to the bridge script of a frame, if there is a document. Resolves when it was delivered. */
  send(frame: PageFrame, message: ToPage): Promise<void> {
    return frame.speech?.say(message) ?? Promise.resolve()
  }

  /** Closes the page. With `ask`, the page may refuse. */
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

  /** Cleans up after the page was closed, and notifies its owner. */
  end(): void {
    if (this.#ended) return
    this.#ended = true
    for (const frame of this.#frames.values()) {
      frame.alive = false
      pages.delete(frame.id)
      browser.forget(frame.session)
    }
    this.#frames.clear()
    // The owner must not be notified during the call that closed the page.
    setImmediate(() => this.#turn(() => this.#owner.gone()))
  }

  /** Asks the owner whether a request for a document may be sent. All earlier events of the page are handled first. */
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

  /** Returns the address of a frame's current document. */
  addressIn(frameId: string): string {
    return this.#frames.get(frameId)?.url ?? ''
  }

  answered({ frameId, responseStatusCode = -1 }: PausedRequest): void {
    const frame = this.#frames.get(frameId)
    if (frame) frame.status = responseStatusCode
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
        // The page was closed while this event was handled, so the event has no meaning any more.
      }
      // A caller that awaits one event must be able to await the next one before it fires.
      await nextTurn()
    }
    this.#turning = false
  }

  #hear(session: string, method: string, params: unknown): void {
    // A crash is handled before the queue, where an earlier event may wait for an answer that can never come.
    if (method === 'Inspector.targetCrashed') {
      browser.forgetScripts(session)
      if (session === this.#session) this.#crashed = true
    }
    const document = this.#documents.get(session) ?? 0
    if (method === 'Runtime.executionContextsCleared') this.#documents.set(session, document + 1)
    const handler = this.#handlers[method]
    if (!handler || (!this.#loads && method.startsWith('Page.'))) return
    // A new frame is added before the queue, because its first request follows at once and would be refused as unknown.
    if (method === 'Page.frameAttached') {
      handler(params as never, session, document)
      return
    }
    this.#turn(() => handler(params as never, session, document))
  }

  readonly #handlers: Record<string, (params: never, session: string, document: number) => void | Promise<void>> = {
    'Target.attachedToTarget': (params: { sessionId: string; targetInfo: { targetId: string; type: string } }) => {
      const { sessionId, targetInfo } = params
      if (targetInfo.type === 'worker') {
        browser.tell('Runtime.runIfWaitingForDebugger', {}, sessionId)
        return
      }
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
      this.#crashed = false
      // The previous document took the pending close request with it, so the new one gets its own.
      if (this.#closing) this.tell('Page.close')
      await this.#readHistory()
      this.#failing = info.unreachableUrl ? frame.url : ''
      if (!this.#failing) this.#owner.navigated(frame)
      // A document from the cache sends no request, and must not keep the status of this one.
      frame.status = -1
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
        // While Chromium still looks for the cause of a DNS error, its error page has a temporary code.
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
      // Not awaited, because the page continues while the person chooses.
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
    'Runtime.consoleAPICalled': (params: Parameters<typeof written>[0]) => this.#owner.wrote(written(params)),
    'Runtime.exceptionThrown': (params: Parameters<typeof thrown>[0]) => this.#owner.wrote(thrown(params)),
    'Log.entryAdded': (params: Parameters<typeof added>[0]) => {
      const line = added(params)
      if (line) this.#owner.wrote(line)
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
      if (name !== BRIDGE_WORLD) return
      frame.bridgeWorld = uniqueId
      frame.speech = new Speech(session, uniqueId)
      if (this.#focused) this.send(frame, { kind: 'focus', on: true })
      this.#contexts.set(`${session} ${id}`, frame)
    },
    'Runtime.executionContextsCleared': (_: unknown, session) => {
      for (const key of this.#contexts.keys()) if (key.startsWith(session)) this.#contexts.delete(key)
    },
    'Runtime.executionContextDestroyed': ({ executionContextId }: { executionContextId: number }, session) => {
      this.#contexts.delete(`${session} ${executionContextId}`)
    },
    'Runtime.bindingCalled': (params: { payload: string; executionContextId: number }, session) => {
      const key = `${session} ${params.executionContextId}`
      const frame = this.#contexts.get(key)
      if (!frame) return
      const text = (this.#parts.get(key) ?? '') + params.payload.slice(1)
      if (params.payload.startsWith('+')) {
        this.#parts.set(key, text)
        return
      }
      this.#parts.delete(key)
      const message = codec.decode(text) as FromPage
      const { ownWorld, bridgeWorld } = frame
      if (message.kind === 'run') this.#toRun = { expression: `${message.name}(${message.source})`, world: ownWorld }
      else if (message.kind === 'connect') {
        this.#toRun = this.#owner.mayConnect(message.url).then((allowed) => {
          return { expression: [...spoken({ kind: 'connect', allowed })].join('\n'), world: bridgeWorld }
        })
      } else this.#owner.heard(frame, message)
    },
    'Debugger.paused': async (_: unknown, session, document) => {
      const run = await this.#toRun
      this.#toRun = undefined
      const answer = run
        ? browser.ask('Runtime.evaluate', { expression: run.expression, uniqueContextId: run.world }, session)
        : Promise.resolve()
      // The script may continue only after the answer. The event queue doesn't wait, because a page that is left never
      // answers.
      answer
        .catch(() => {})
        .then(() => {
          // A newer document may have stopped too. It must not continue before it has its own answer.
          if ((this.#documents.get(session) ?? 0) === document) browser.tell('Debugger.resume', {}, session)
        })
    },
    'Page.screencastFrame': (
      params: { data: string; sessionId: number; metadata: { deviceWidth: number; deviceHeight: number } },
      session,
    ) => {
      browser.tell('Page.screencastFrameAck', { sessionId: params.sessionId }, session)
      this.look.filmed(params.data, params.sessionId, params.metadata)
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
        // The initial empty page must not be in the history, or the person could go back to it.
        if (this.#isFirst) await browser.ask('Page.resetNavigationHistory', {}, this.#session)
        this.#isFirst = false
        return await browser.ask('Page.getNavigationHistory', {}, this.#session)
      } catch (error) {
        // The request fails while a page changes its process.
        if (this.#ended || tries === HISTORY_TRIES) throw error
        await sleep(HISTORY_RETRY_MS)
      }
    }
  }
}
