/*
 * Runs the real `CodePanels` in a test without Electron, with a fake window, fake pages and
 * dependencies that mostly do nothing. `testPanels` writes the project files, then returns the
 * panels together with what they did: created pages, events told to the site, and hooks that a
 * test can call or read. A test mounts a panel first and then uses `ask` with its page, which
 * clicks before it calls. `snapshotsCount` and `replacer` stand apart from this and cover git
 * snapshots and the replacing worker.
 */
import { EventEmitter } from 'node:events'
import { existsSync, mkdirSync, readdirSync, writeFileSync } from 'node:fs'
import { dirname, join } from 'node:path'
import { setTimeout as wait } from 'node:timers/promises'
import { PANEL_ARM_MS } from '../../shared/panels/arming.ts'
import { CODE_PANELS_IPC } from '../../shared/panels/channels.ts'
import type { PanelKind } from '../../shared/panels/contract.ts'
import type { PanelReply, PanelViewEvent } from '../../shared/panels/events.ts'
import type { Rect } from '../../shared/panels/readers.ts'
import { buildMatcher, type ReplaceFile, type SearchQuery } from '../../shared/panels/search.ts'
import { colorsFromSite } from '../../shared/windows/palette.ts'
import { newFolder } from '../core/testFolder.ts'
import type { CodePanelsDeps, PageListeners, PanelPage, WorkerProcess } from './host.ts'
import { CodePanels } from './manager.ts'
import { runReplace } from './replaceCore.ts'

export const OWNER = 1
/**
 * `connId('a')` is `c_` and 24 times the letter, so 26 characters. Different letters give
 * different connections.
 */
export const connId = (letter: string) => `c_${letter.repeat(24)}`
export const AREA: Rect = { x: 0, y: 0, width: 300, height: 300 }

/** A panel's page without Electron. It records what the host does with it, and a test can click in it. */
export interface TestPage extends PanelPage {
  readonly kind: PanelKind
  readonly listeners: PageListeners
  readonly events: (PanelViewEvent & Readonly<Record<string, unknown>>)[]
  readonly at: Rect | null
  click(): void
}

/** Creates the panels of a window that shows one Code page, and a project folder with these files. */
export function testPanels(files: Readonly<Record<string, string>> = {}, change: Partial<CodePanelsDeps> = {}) {
  const folder = newFolder('panels')
  for (const [path, text] of Object.entries(files)) {
    mkdirSync(dirname(join(folder, path)), { recursive: true })
    writeFileSync(join(folder, path), text)
  }
  const dataFolder = newFolder('panels-data')
  const pages: TestPage[] = []
  const told: { type: string; [name: string]: unknown }[] = []
  // The two functions do nothing until the panels register their callbacks, which then replace
  // them. Read them from `hooks` at the time of the call, because a copy taken earlier would still
  // be the empty function.
  const hooks = { leaveCode: () => {}, layOut: () => {}, clipboard: '', keyboardBack: 0 }
  const window = {
    win: {},
    closed: false,
    focused: true,
    shown: true,
    approvalShown: false,
    site: () => ({ area: { x: 0, y: 36, width: 1200, height: 800 }, zoom: 1 }),
    onLayout: (callback: () => void) => {
      hooks.layOut = callback
    },
    onFocus: () => {},
    focusContent: () => {
      hooks.keyboardBack += 1
    },
  }
  // The members of `change` are spread last, so a test can replace any default here, such as the
  // two starters that throw.
  const panels = new CodePanels({
    lang: 'fr',
    dataFolder,
    resourcesPath: undefined,
    appVersion: '0.1.0',
    testHooks: false,
    // The file lies next to the project folder, not in it, and isn't created here.
    personalInstructions: () => join(folder, '..', 'AGENTS.md'),
    windowOfSite: (owner) => (owner === OWNER ? window : undefined),
    createPage: (_window, _kind, _background, listeners) => {
      // Calls the function of the module, not this property, because the keys of an object aren't
      // in scope. Identifiers follow the order of creation: the first page is 100, the second 101.
      const page = createPage(pages.length + 100, listeners)
      pages.push(page)
      return page
    },
    watchSite: (_owner, { onLeftCode }) => {
      hooks.leaveCode = onLeftCode
      return true
    },
    agents: { viewFolder: () => folder, cliOf: () => ({ live: true, version: '0.7.0' }) },
    waiting: { requestTrust: async () => ({ trusted: true }) },
    folderChanges: { addFolder: () => ({ folderId: 'f', label: 'l' }) },
    trust: { isTrusted: () => true },
    trustWorktree: () => {},
    gitOutside: () => [],
    gestures: { lastKeyAt: () => null },
    previews: { rearmHost: () => {} },
    platform: { openExternal: () => {} },
    sendToSite: (_owner, channel, event) => {
      if (channel === CODE_PANELS_IPC.event) told.push(event as (typeof told)[number])
    },
    colors: () => colorsFromSite(null, false),
    screenReader: () => false,
    readClipboard: async () => hooks.clipboard,
    writeClipboard: async (text) => {
      hooks.clipboard = text
    },
    startSearch: () => {
      throw new Error('no process here')
    },
    startReview: () => {
      throw new Error('no process here')
    },
    trashItem: async () => {},
    showItemInFolder: () => {},
    ...change,
  })
  const mount = (kind: PanelKind, bounds = AREA, conn = connId('a')) => {
    const { panelId } = panels.mount(OWNER, { connId: conn, kind, bounds, radius: 0 })
    // Relies on `panels.mount` creating its page before it returns, so that the last page is the
    // one of this panel.
    const page = pages.at(-1)
    if (!page) throw new Error('no page')
    return { panelId, page }
  }
  /** Clicks in the page and calls an operation. Clicks again if the panels request a confirmation. */
  const ask = async (page: TestPage, op: string, args: object): Promise<PanelReply> => {
    await wait(2)
    page.click()
    const reply = await panels.call(page.id, { op, args })
    // A success and a plain refusal are both returned at once. Only a refusal with `confirm` leads
    // to the second attempt.
    if (reply.ok || !reply.confirm) return reply
    // The second click must come later than `PANEL_ARM_MS` after the request, so the wait is 10 ms
    // longer than that.
    await wait(PANEL_ARM_MS + 10)
    page.click()
    return panels.call(page.id, { op, args: { ...args, confirmed: true } })
  }
  return { panels, folder, dataFolder, window, pages, told, hooks, mount, ask }
}

function createPage(id: number, listeners: PageListeners): TestPage {
  const emitter = new EventEmitter()
  const events: TestPage['events'] = []
  let gone = false
  let at: Rect | null = null
  // Holds until `load` names the real kind.
  let kind: PanelKind = 'explorer'
  return {
    id,
    listeners,
    events,
    on: (event: string, listener: (...args: never[]) => void) => emitter.on(event, listener as () => void),
    once: (event: string, listener: () => void) => emitter.once(event, listener),
    // These are getters because `kind`, `gone` and `at` change after the page is created. Plain
    // properties would keep their first values.
    get kind() {
      return kind
    },
    get gone() {
      return gone
    },
    get at() {
      return at
    },
    focused: true,
    zoom: 1,
    load: (name) => {
      kind = name
    },
    // Records a shallow copy, so a later change to the event's own fields doesn't alter the
    // record. Nested objects are still shared.
    send: (event) => void events.push({ ...event }),
    setBackground: () => {},
    setRadius: () => {},
    setZoom: () => {},
    place: (bounds) => {
      at = bounds
    },
    focus: () => {},
    close: () => {
      // Set before the event, so that listeners of `destroyed` already see the page as gone.
      gone = true
      emitter.emit('destroyed')
    },
    click: () => {
      const press = { type: 'mouseDown', button: 'left', y: 100 }
      // A press reaches the host in two ways, through the page's `input-event` and through
      // `onInput`, and both get the same object.
      emitter.emit('input-event', {}, press)
      listeners.onInput(press)
    },
  }
}

/**
 * Waits until all snapshots so far are complete and in use. That is so when this process has run no git for a second.
 * The second is counted in short waits, because a busy machine may stop this process for longer than one of them.
 */
export async function snapshotsCount(shadowRoot: string): Promise<void> {
  // Needs 20 good looks in a row, each followed by 50 ms, which makes the second. One bad look
  // sets the count back to 0. There is no time limit, so the loop runs on if no index ever
  // appears.
  for (let still = 0; still < 20; await wait(50)) {
    // Only the first entry of the folder is examined, so this fits a test with a single repository
    // in it. A folder that doesn't exist yet counts as not ready.
    const [repo] = existsSync(shadowRoot) ? readdirSync(shadowRoot) : []
    const isTaken = repo !== undefined && existsSync(join(shadowRoot, repo, 'index'))
    // Node lists a running child process as `ProcessWrap`. Any child process of this one therefore
    // delays the end, not only git.
    still = isTaken && !process.getActiveResourcesInfo().includes('ProcessWrap') ? still + 1 : 0
  }
}

/** Returns a replacement for the worker process that replaces text in files. */
export function replacer(): WorkerProcess {
  let hear = (_message: unknown) => {}
  return {
    post: (sent) => {
      const { root, query, files, id } = sent as { root: string; query: SearchQuery; files: ReplaceFile[]; id: string }
      const matcher = buildMatcher(query)
      if (matcher instanceof RegExp) {
        // Answers in a later turn of the event loop, as a real process would, so `post` returns
        // before the listener is called. A query that gives no `RegExp` gets no answer at all.
        setImmediate(() => hear({ type: 'replaced', outcome: runReplace(root, query, matcher, files, id) }))
      }
    },
    onMessage: (listener) => {
      hear = listener
    },
    onExit: () => {},
    kill: () => {},
  }
}
