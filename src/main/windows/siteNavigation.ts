import { setTimeout as wait } from 'node:timers/promises'
import type { WebContents } from 'electron'
import { appPath } from '../../shared/site/urls.ts'
import { nextZoomLevel } from '../../shared/windows/keys.ts'
import { log } from '../core/log.ts'
import type { HistorySnapshot } from './historyDocs.ts'
import type { SiteLoader } from './siteLoader.ts'
import type { TitleStrip } from './titleStrip.ts'
import type { ViewStack } from './viewStack.ts'
import { pageOf, type WindowState } from './windowState.ts'

/** How long the page may take to answer. After this it counts as hung and is replaced, which ends its agents. */
const ANSWER_MS = 5000

function snapshot({ navigationHistory }: WebContents): HistorySnapshot {
  return { index: navigationHistory.getActiveIndex(), urls: navigationHistory.getAllEntries().map(({ url }) => url) }
}

/** Navigates the site's page of a main window. Asks the person first if that would end what runs in the page. */
export class SiteNavigation {
  readonly #window: WindowState
  readonly #stack: ViewStack
  readonly #loader: SiteLoader
  readonly #title: TitleStrip
  /** The path of the newest link, while the person is asked whether it may replace the page. */
  #wanted: string | undefined
  /** How many links were opened. An earlier one must not replace the page after a later one. */
  #links = 0

  constructor(window: WindowState, stack: ViewStack, loader: SiteLoader, title: TitleStrip) {
    this.#window = window
    this.#stack = stack
    this.#loader = loader
    this.#title = title
  }

  start(): void {
    const { win, site, history } = this.#window
    const contents = site.webContents
    contents.on('did-navigate', () => {
      history.record(snapshot(contents), false)
      this.#title.pushSoon()
    })
    contents.on('did-navigate-in-page', (_event, _url, isMainFrame) => {
      if (!isMainFrame) return
      history.record(snapshot(contents), true)
      this.#title.pushSoon()
    })
    contents.on('zoom-changed', (_event, direction) => this.zoom(direction === 'in' ? 1 : -1))
    win.on('app-command', (_event, command) => {
      if (command === 'browser-backward') this.step(-1)
      if (command === 'browser-forward') this.step(1)
    })
  }

  /** Returns the path on the site that an address stands for, or undefined if it is not one of the site. */
  pathOf(raw: string): string | undefined {
    return appPath(raw, this.#window.options.site.origin)
  }

  /** Opens a path. If the page can't do that by itself, it is replaced, and the person may be asked first. */
  async open(path: string): Promise<void> {
    this.#links += 1
    const link = this.#links
    if (this.#wanted === undefined && (await this.openInPage(path))) return
    if (link < this.#links) return
    const isAsked = this.#wanted !== undefined
    this.#wanted = path
    if (isAsked) return
    const mayOpen = !this.#loader.isSiteShown || (await this.#mayLeave())
    const newest = this.#wanted
    this.#wanted = undefined
    if (mayOpen) this.#loader.open(this.#window.options.site.origin + newest)
    else log.info('lien non suivi : la page travaille')
  }

  #mayLeave(): Promise<boolean> {
    return Promise.try(() => this.#window.options.beforeLeavePage()).catch(() => false)
  }

  /** Asks the page to open the path without a reload. Returns whether it does. */
  async openInPage(path: string): Promise<boolean> {
    if (!this.#loader.isSiteShown) return false
    const detail = JSON.stringify({ url: path })
    const event = `new CustomEvent('kivoai-navigate', { cancelable: true, detail: ${detail} })`
    try {
      // The method of `webContents` waits until all images have loaded. The method of the frame runs at once.
      const frame = pageOf(this.#window.site)?.mainFrame
      const answer = frame?.executeJavaScript(`!window.dispatchEvent(${event})`, true)
      const isCancelled = await Promise.race([answer, wait(ANSWER_MS, undefined, { ref: false })])
      return isCancelled === true
    } catch {
      return false
    }
  }

  reload(hard: boolean): void {
    const contents = pageOf(this.#window.site)
    if (this.#window.win.isDestroyed() || !contents) return
    if (this.#loader.needsRetry) this.#loader.retry()
    else if (hard) contents.reloadIgnoringCache()
    else contents.reload()
  }

  zoom(direction: -1 | 0 | 1): void {
    const contents = pageOf(this.#window.site)
    if (!contents) return
    contents.setZoomLevel(direction === 0 ? 0 : nextZoomLevel(contents.getZoomLevel(), direction))
    this.#stack.placePreviews()
  }

  /** Goes one history entry back or forward. If that leaves the document, the person may be asked first. */
  async step(offset: -1 | 1): Promise<void> {
    const contents = pageOf(this.#window.site)
    if (!contents?.navigationHistory.canGoToOffset(offset)) return
    const before = snapshot(contents)
    if (!this.#window.history.isSameDocument(before, before.index + offset)) {
      if (!(await this.#mayLeave()) || contents.isDestroyed() || !contents.navigationHistory.canGoToOffset(offset))
        return
      const now = snapshot(contents)
      if (now.index !== before.index || now.urls.length !== before.urls.length) return
    }
    contents.navigationHistory.goToOffset(offset)
  }
}
