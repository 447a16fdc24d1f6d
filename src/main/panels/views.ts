import { randomBytes } from 'node:crypto'
import { sameRect, validZoom } from '../../shared/panels/arming.ts'
import { bigEnough, pageRectToWindow, visibleViews } from '../../shared/panels/bounds.ts'
import { MAX_PANELS_PER_PAGE, PanelError, type PanelKind } from '../../shared/panels/contract.ts'
import type { PanelShortcut } from '../../shared/panels/events.ts'
import { type MountRequest, panelShortcut, type Rect } from '../../shared/panels/readers.ts'
import type { KeyPress } from '../../shared/windows/keys.ts'
import { cardSurface } from '../../shared/windows/palette.ts'
import { log } from '../core/log.ts'
import { steadyNow } from '../core/steadyClock.ts'
import type { PanelConnections } from './connections.ts'
import type { PanelConn, PanelHost, PanelView, PanelWindow } from './host.ts'
import type { PanelInput } from './input.ts'

/** The shortcuts of the Code page that a kind of panel handles itself. */
const OWN_KEYS: Readonly<Partial<Record<PanelKind, readonly string[]>>> = {
  terminal: ['toggle-sidebar', 'agent'],
  editor: ['agent'],
}

/**
 * The shortcuts after which the person types in the Code page. The host moves the focus there, because the page can't
 * take it from a panel.
 */
const TYPED_IN_PAGE: readonly PanelShortcut[] = ['palette', 'quick-open', 'agent']

/** How long a closed editor can still send the text that the person typed last. A busy page takes seconds for it. */
const LAST_WORDS_MS = 5000

/**
 * Creates, places and closes the views of the panels. The site's page requests a place for each view. The host clips it
 * to the visible part of that page, and hides views that are too small or covered by another view.
 */
export class PanelViews {
  readonly #host: PanelHost
  readonly #input: PanelInput
  readonly #connections: PanelConnections
  readonly #watchedWindows = new WeakSet<object>()
  readonly #watchedPages = new Set<number>()
  /** The number of placements so far, from which `placedAt` is taken. */
  #placements = 0

  constructor(host: PanelHost, input: PanelInput, connections: PanelConnections) {
    this.#host = host
    this.#input = input
    this.#connections = connections
  }

  /**
   * Opens a panel above the site's page. `accepts` lists the optional features that the page supports. Throws a
   * `PanelError` if the page may not open the panel.
   */
  mount(owner: number, { connId, kind, bounds, radius, accepts }: MountRequest): PanelView {
    const { deps, views } = this.#host
    const window = deps.windowOfSite(owner)
    if (!window) throw new PanelError('Demande refusée.')
    if (this.#host.viewsOf(owner).length >= MAX_PANELS_PER_PAGE) throw new PanelError('Trop de panneaux ouverts.')
    const conn = this.#connections.of(owner, connId)
    if (accepts) this.#declare(owner, new Set(accepts))

    const page = deps.createPage(window, kind, this.#background(radius), {
      onInput: (input) => this.#input.onInput(view, input),
      onKey: (press) => this.#onKey(view, press),
      onBlur: () => this.#input.onBlur(view),
      onCrash: (reason) => {
        if (view.closed) return
        log.warn('panneau arrêté', kind, reason)
        this.close(view, 'crashed')
      },
      onAstray: () => this.close(view, 'crashed'),
    })
    const view: PanelView = {
      id: `p_${randomBytes(12).toString('hex')}`,
      kind,
      connId,
      owner,
      window,
      page,
      rect: null,
      parked: false,
      ready: false,
      outbox: [],
      closed: false,
      bounds: null,
      want: null,
      radius,
      shownRadius: 0,
      placedAt: 0,
      shownAt: steadyNow(),
      droppedAt: null,
      keyClaim: false,
      lastClickAt: 0,
      pageFocusAt: 0,
      usedGestureAt: 0,
      confirm: null,
      claimHintAt: 0,
    }
    views.set(view.id, view)
    conn.views.push(view)
    conn.current[kind] = view
    this.#host.gestures.attach(page)
    this.#watchWindow(window)
    this.#watchPage(owner)
    this.place(view, bounds)
    const { lang, testHooks } = deps
    page.load(kind, { lang, os: process.platform, ...(testHooks && { test: '1' }) })
    log.info('panneau ouvert', kind, view.id.slice(0, 8))
    return view
  }

  /**
   * Stores which optional features the site's page supports. After a change, the git panels reload, because they offer
   * pull requests only if the page supports them.
   */
  #declare(owner: number, accepts: ReadonlySet<'command' | 'review'>): void {
    const before = this.#host.accepts.get(owner) ?? new Set()
    this.#host.accepts.set(owner, accepts)
    if (before.symmetricDifference(accepts).size === 0) return
    for (const conn of this.#host.connsOf(owner)) this.#host.scheduleGit(conn)
  }

  #background(radius: number): string {
    const colors = this.#host.deps.colors()
    return radius > 0 ? cardSurface(colors) : colors.background
  }

  #onKey(view: PanelView, press: KeyPress): boolean {
    const { type, key, alt, shift, control, meta } = press
    const isMac = process.platform === 'darwin'
    const held = isMac ? meta : control
    if (type === 'keyDown' && key.toLowerCase() === 'w' && held && !alt && !shift) {
      // In a shell, Ctrl+W deletes a word. It must not close the terminal and end everything that runs there.
      if (view.kind === 'editor' || (view.kind === 'terminal' && isMac)) {
        // The panel never gets this key. It must count as the person's input, or the panel may not close the tab.
        this.#host.gestures.mark(view.page.id)
        this.#host.toView(view, { type: 'close-tab' })
        return true
      }
    }
    const action = panelShortcut(press, process.platform)
    if (!action || OWN_KEYS[view.kind]?.includes(action)) return false
    if (TYPED_IN_PAGE.includes(action)) view.window.focusContent()
    this.#host.toPage(view, { type: 'shortcut', panelId: view.id, action })
    return true
  }

  #watchWindow({ win, onLayout, onFocus }: PanelWindow): void {
    if (this.#watchedWindows.has(win)) return
    this.#watchedWindows.add(win)
    onLayout(() => this.#relayOut(win))
    onFocus(() => this.#input.onWindowFocus(win))
  }

  #watchPage(owner: number): void {
    if (this.#watchedPages.has(owner)) return
    const isThere = this.#host.deps.watchSite(owner, {
      onLeftCode: () => this.#park(owner),
      onGone: () => {
        this.#watchedPages.delete(owner)
        this.closeOwner(owner)
      },
    })
    if (isThere) this.#watchedPages.add(owner)
  }

  /**
   * Hides the panels of a page that has left the Code page. They are shown again when the page gives them a new place.
   */
  #park(owner: number): void {
    const shown = this.#host.viewsOf(owner).filter((view) => !view.parked)
    for (const view of shown) {
      view.parked = true
      view.want = null
    }
    for (const win of new Set(shown.map((view) => view.window.win))) this.#layOut(win)
  }

  /** Sets the place and the corner radius that the site's page requests for a view. */
  setBounds(view: PanelView, rect: Rect, radius: number): void {
    view.parked = false
    const wasCard = view.radius > 0
    view.radius = radius
    if (wasCard !== radius > 0) {
      view.page.setBackground(this.#background(radius))
      this.#host.toView(view, { type: 'frame', card: radius > 0 })
    }
    this.place(view, rect)
  }

  /** Places a view at `rect`, in pixels of the site's page. Hides views that it covers. */
  place(view: PanelView, rect: Rect): void {
    if (view.closed) return
    view.rect = rect
    view.want = wantOf(view)
    if (view.want) view.placedAt = ++this.#placements
    this.#layOut(view.window.win)
  }

  /** Computes all places in a window again, after the window's size or the zoom of the site's page changed. */
  #relayOut(win: object): void {
    for (const view of this.#host.viewsIn(win)) view.want = wantOf(view)
    this.#layOut(win)
  }

  /** Shows each view of a window at its `want`. Hides it if that is null or if another view covers it. */
  #layOut(win: object): void {
    const views = this.#host.viewsIn(win)
    const visible = visibleViews(views)
    for (const view of views) if (!visible.has(view.id)) this.#hide(view)
    for (const view of views) if (view.want && visible.has(view.id)) this.#show(view, view.want)
  }

  #hide(view: PanelView): void {
    const wasVisible = view.bounds !== null
    // A hidden view must not keep the focus.
    if (wasVisible && view.page.focused) view.window.focusContent()
    if (wasVisible) view.page.place(null)
    view.bounds = null
    this.#input.claim(view, false)
    // A click that the person meant for the panel must have no effect in a preview below it.
    if (wasVisible) this.#host.deps.previews.rearmHost(view.window.win)
  }

  #show(view: PanelView, target: Rect): void {
    const zoom = validZoom(view.window.site()?.zoom ?? 1)
    // The panels always have the same zoom as the site's page.
    if (view.page.zoom !== zoom) view.page.setZoom(zoom)
    const radius = Math.round(view.radius * zoom)
    if (radius !== view.shownRadius) {
      view.shownRadius = radius
      view.page.setRadius(radius)
    }
    if (sameRect(view.bounds, target)) return
    const wasVisible = view.bounds !== null
    view.page.place(target)
    view.bounds = target
    this.#input.arm(view)
    if (wasVisible) this.#host.deps.previews.rearmHost(view.window.win)
  }

  /**
   * Makes the panels of a window ignore input for a moment, because a question that covered them has disappeared.
   * Otherwise, the second click of a double click on the question would have an effect in a panel.
   */
  rearm(win: object): void {
    for (const view of this.#host.viewsIn(win)) if (view.bounds) this.#input.arm(view)
  }

  applyTheme(): void {
    const { dark, background } = this.#host.deps.colors()
    for (const view of this.#host.views.values()) {
      view.page.setBackground(this.#background(view.radius))
      this.#host.toView(view, { type: 'theme', dark, background })
    }
  }

  /** Closes a panel and notifies the site's page, unless the page requested this or is closed itself (`page`). */
  close(view: PanelView, reason: 'page' | 'crashed' | 'conn_ended'): void {
    if (view.closed) return
    view.closed = true
    const wasVisible = view.bounds !== null
    view.bounds = null
    this.#host.views.delete(view.id)
    const conn = this.#host.conns.get(view.connId)
    if (conn) leave(conn, view)
    if (view.page.focused && !view.window.closed) view.window.focusContent()
    const canTell = view.kind === 'editor' && view.ready && reason !== 'crashed' && !view.page.gone
    if (conn && canTell) this.#hearOut(view, conn.folder)
    else view.page.close()
    if (reason !== 'page') this.#host.toPage(view, { type: 'closed', panelId: view.id, reason })
    if (view.window.closed) return
    if (wasVisible) this.#host.deps.previews.rearmHost(view.window.win)
    this.#layOut(view.window.win)
  }

  /** Hides a closed editor and destroys it some seconds later, so that it can still send what the person typed last. */
  #hearOut(view: PanelView, folder: string): void {
    const { page } = view
    this.#host.leaving.set(page.id, { view, folder })
    page.place(null)
    page.send({ type: 'ending' })
    setTimeout(() => {
      this.#host.leaving.delete(page.id)
      page.close()
    }, LAST_WORDS_MS).unref()
  }

  closeOwner(owner: number): void {
    this.#host.accepts.delete(owner)
    for (const view of this.#host.viewsOf(owner)) this.close(view, 'page')
  }
}

/**
 * Returns the place in the window that the view would have if no other view covered it. Returns null if it must stay
 * hidden, for example because the visible part would be too small.
 */
function wantOf({ rect, parked, window, kind }: PanelView): Rect | null {
  const site = window.closed ? undefined : window.site()
  if (!rect || parked || !site) return null
  const want = pageRectToWindow(rect, site.area, site.zoom)
  return want && bigEnough(kind, want, site.zoom) ? want : null
}

/** Removes a closed view from its connection. Another view of the same kind then handles the requests for this kind. */
function leave(conn: PanelConn, view: PanelView): void {
  conn.views.splice(conn.views.indexOf(view), 1)
  if (conn.current[view.kind] !== view) return
  const next = conn.views.find((other) => other.kind === view.kind)
  if (next) conn.current[view.kind] = next
  else delete conn.current[view.kind]
}
