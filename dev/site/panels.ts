import type { PanelKind } from '../../src/shared/panels/contract.ts'
import type { PanelEvent, PanelShortcut } from '../../src/shared/panels/events.ts'
import type { CodeApi } from '../../src/shared/site/kivoAI.ts'
import { boundsOf, h, type Site } from './elements.ts'
import { ReviewList } from './reviewList.ts'

/** The places of the panels: a column before the conversation, one after it, and the lower part of the latter. */
const PLACES = { explorer: 'side', search: 'side', git: 'side', editor: 'main', terminal: 'below' } as const
type Place = (typeof PLACES)[PanelKind]

/** The panels that this site can open. */
const OFFERED: readonly PanelKind[] = ['explorer', 'search', 'git', 'editor', 'terminal']

const SHORTCUTS: Readonly<Partial<Record<PanelShortcut, PanelKind>>> = {
  explorer: 'explorer',
  search: 'search',
  git: 'git',
}

const SIZES = { side: 260, main: 440, below: 240 }
const LEAST = { side: 180, main: 260, below: 100 }

interface Kept {
  readonly open: Partial<Record<Place, PanelKind>>
  readonly sizes: Record<Place, number>
}

/** How long after the last key the person no longer counts as typing. */
const TYPED_MS = 600

const STORE = 'code-panels'

function load(): Kept {
  try {
    const { open = {}, sizes = {} } = JSON.parse(localStorage.getItem(STORE) ?? '{}')
    return { open, sizes: { ...SIZES, ...sizes } }
  } catch {
    return { open: {}, sizes: { ...SIZES } }
  }
}

export interface PanelUses {
  /** Adds a text to the person's message. */
  add(text: string): void
  focusMessage(): void
  note(text: string): void
  /** Hides the previews, because they cover a panel that the person wants to see. */
  hidePreviews(): void
  /** Opens another folder, which is ready to work in. */
  openFolder(folderId: string): void
}

/** The code panels of one agent connection. The application places their views around the conversation. */
export class Panels {
  /** The element that contains the conversation and the places of the panels. */
  readonly element: HTMLElement
  /** A button for each panel. */
  readonly keys: HTMLElement
  readonly #site: Site
  readonly #agents: CodeApi
  readonly #connId: string
  readonly #uses: PanelUses
  readonly #kept = load()
  readonly #slots: Readonly<Record<Place, HTMLElement>>
  readonly #edges: Readonly<Record<Place, HTMLElement>>
  readonly #right: HTMLElement
  readonly #mounted = new Map<Place, { readonly kind: PanelKind; readonly id: Promise<string> }>()
  readonly #git = h('span', { className: 'hint' })
  readonly #review: ReviewList
  readonly #cleanups: (() => void)[] = []
  /** True after a terminal panel was opened. Its shells may outlive it and the agent, which the site isn't told. */
  static hadTerminals = false

  constructor(site: Site, agents: CodeApi, connId: string, page: HTMLElement, uses: PanelUses) {
    this.#site = site
    this.#agents = agents
    this.#connId = connId
    this.#uses = uses
    const slot = (place: Place) => h('section', { className: `panel ${place}`, hidden: true })
    this.#slots = { side: slot('side'), main: slot('main'), below: slot('below') }
    const { side, main, below } = this.#slots
    this.#edges = { side: this.#edge('side'), main: this.#edge('main'), below: this.#edge('below') }
    this.#right = h('div', { className: 'right' }, main, this.#edges.below, below)
    this.element = h('div', { className: 'workbench' }, side, this.#edges.side, page, this.#edges.main, this.#right)
    const keys = OFFERED.map((kind) => {
      const key = h(
        'button',
        { type: 'button', onclick: ({ detail }) => this.toggle(kind, detail === 0) },
        site.t(`panel.${kind}`),
      )
      key.dataset.panel = kind
      return key
    })
    const openInstructions = () =>
      agents.openInstructions(connId, 'personal').catch((error: Error) => this.#uses.note(error.message))
    const instructions = h('button', { type: 'button', onclick: openInstructions }, site.t('instructions'))
    this.keys = h('nav', { className: 'panel-keys', ariaLabel: site.t('panels') }, ...keys, instructions, this.#git)

    const showChanges = (path: string) =>
      agents.panels.openFile(connId, path, { diff: 'agent' }).catch((error: Error) => this.#uses.note(error.message))
    this.#review = new ReviewList(site, showChanges)
    // The list is above the message field.
    page.lastElementChild?.before(this.#review.element)

    const observer = new ResizeObserver(() => this.#place())
    for (const element of [this.element, ...Object.values(this.#slots)]) observer.observe(element)
    this.#cleanups.push(
      () => observer.disconnect(),
      agents.panels.onEvent((event) => this.#hear(event as PanelEvent)),
    )
    page.addEventListener('click', this.#onWord)
    this.#cleanups.push(() => page.removeEventListener('click', this.#onWord))
    this.#showSizes()
    for (const kind of Object.values(this.#kept.open)) if (kind && OFFERED.includes(kind)) this.open(kind)
    this.#show()
  }

  /** Opens a file that the agent names, such as `src/prix.ts` or `src/prix.ts:12`. */
  readonly #onWord = ({ target }: Event) => {
    const word = target instanceof HTMLElement && target.matches('code') ? target.textContent : ''
    const [, path, line] = /^([^\s:]+\.\w+)(?::(\d+))?$/.exec(word) ?? []
    if (!path) return
    this.#agents.panels
      .openFile(this.#connId, path, line ? { line: Number(line) } : {})
      .catch((error: Error) => this.#uses.note(error.message))
  }

  /** Makes a line between two areas with which the person resizes them. */
  #edge(place: Place): HTMLElement {
    const name = this.#site.t(`resize.${place}`)
    const edge = h('div', { className: `edge ${place}`, role: 'separator', tabIndex: 0, ariaLabel: name })
    const grow = (by: number) => {
      const { sizes } = this.#kept
      sizes[place] = Math.max(LEAST[place], sizes[place] + by)
      this.#showSizes()
    }
    edge.addEventListener('pointerdown', (event) => {
      edge.setPointerCapture(event.pointerId)
      event.preventDefault()
    })
    edge.addEventListener('pointermove', ({ buttons, movementX, movementY }) => {
      if (buttons === 1) grow(place === 'side' ? movementX : place === 'main' ? -movementX : -movementY)
    })
    edge.addEventListener('pointerup', () => this.#save())
    edge.addEventListener('keydown', ({ key }) => {
      const more = { side: 'ArrowRight', main: 'ArrowLeft', below: 'ArrowUp' }[place]
      const less = { side: 'ArrowLeft', main: 'ArrowRight', below: 'ArrowDown' }[place]
      if (key === more) grow(20)
      if (key === less) grow(-20)
      this.#save()
    })
    return edge
  }

  #showSizes(): void {
    for (const [place, size] of Object.entries(this.#kept.sizes))
      this.element.style.setProperty(`--${place}-panel`, `${size}px`)
    this.#place()
  }

  #save(): void {
    const open = Object.fromEntries([...this.#mounted].map(([place, { kind }]) => [place, kind]))
    localStorage.setItem(STORE, JSON.stringify({ open, sizes: this.#kept.sizes }))
  }

  /** Shows the open panels and hides the empty places. */
  #show(): void {
    const [side, main, below] = (['side', 'main', 'below'] as const).map((place) => this.#mounted.has(place))
    this.#slots.side.hidden = this.#edges.side.hidden = !side
    this.#slots.main.hidden = !main
    this.#slots.below.hidden = !below
    this.#edges.below.hidden = !(main && below)
    this.#right.hidden = this.#edges.main.hidden = !(main || below)
    for (const key of this.keys.querySelectorAll<HTMLElement>('button')) {
      key.ariaPressed = String([...this.#mounted.values()].some(({ kind }) => kind === key.dataset.panel))
    }
  }

  toggle(kind: PanelKind, byKeyboard = false): void {
    const place = PLACES[kind]
    if (this.#mounted.get(place)?.kind === kind && this.#slots[place].checkVisibility()) {
      this.close(place)
      return
    }
    this.open(kind)
    // The first thing to do in a search is to type.
    if (byKeyboard || kind === 'search') this.#enter(kind)
  }

  /** Focuses a panel after a delay, because the application refuses that while the person may still be typing. */
  #enter(kind: PanelKind): void {
    const panel = this.#mounted.get(PLACES[kind])
    setTimeout(() => panel?.id.then((id) => this.#agents.panels.focus(id)).catch(() => {}), TYPED_MS)
  }

  open(kind: PanelKind): void {
    this.#open(kind, () => {
      const bounds = boundsOf(this.#slots[PLACES[kind]])
      return this.#agents.panels.mount({ connId: this.#connId, kind, bounds, accepts: ['command', 'review'] })
    })
  }

  #open(kind: PanelKind, mount: () => Promise<{ panelId: string }>): void {
    const place = PLACES[kind]
    if (!OFFERED.includes(kind)) return
    if (this.#mounted.get(place)?.kind === kind) {
      this.#uncover(place)
      return
    }
    this.close(place)
    const id = Promise.resolve().then(async () => (await mount()).panelId)
    this.#mounted.set(place, { kind, id })
    Panels.hadTerminals ||= kind === 'terminal'
    id.catch((error: Error) => {
      this.close(place)
      this.#uses.note(error.message)
    })
    id.then(() => this.#place()).catch(() => {})
    this.#show()
    this.#uncover(place)
    this.#save()
  }

  /** Makes a panel visible. In a small window, the style sheet hides some, so others are closed until it shows. */
  #uncover(place: Place): void {
    const isCovered = () => this.element.isConnected && !this.#slots[place].checkVisibility()
    if (isCovered()) this.#uses.hidePreviews()
    for (const other of [...this.#mounted.keys()]) if (other !== place && isCovered()) this.close(other)
  }

  close(place: Place): void {
    const mounted = this.#mounted.get(place)
    if (!mounted) return
    this.#mounted.delete(place)
    mounted.id.then((id) => this.#agents.panels.unmount(id)).catch(() => {})
    this.#show()
    this.#save()
  }

  /** Reports the position of each panel to the application. */
  #place(): void {
    for (const [place, { id }] of this.#mounted) {
      const bounds = boundsOf(this.#slots[place])
      id.then((panelId) => this.#agents.panels.setBounds(panelId, bounds)).catch(() => {})
    }
  }

  #hear(event: PanelEvent): void {
    if (event.connId !== this.#connId) return
    if (event.type === 'shortcut') this.#onShortcut(event.action)
    if (event.type === 'opened') this.open('editor')
    if (event.type === 'git')
      this.#git.textContent = event.changes ? `${event.branch} · ${event.changes}` : event.branch
    if (event.type === 'review') this.#review.show(event.files, event.more)
    if (event.type === 'ask') {
      const { path, startLine, endLine } = event.reference
      this.#uses.add(startLine ? `@${path}#${startLine}-${endLine}` : `@${path}`)
    }
    if (event.type === 'command') this.#uses.add(`/${event.command}`)
    if (event.type === 'worktree') this.#uses.openFolder(event.folderId)
    if (event.type === 'commit-message-requested') {
      this.#agents.panels.setCommitMessage(this.#connId, this.#site.t('commitMessage'))
    }
    if (event.type === 'terminal-output') this.#uses.add(event.text)
    if (event.type === 'closed') this.#onClosed(event.panelId, event.reason)
  }

  #onShortcut(action: PanelShortcut): void {
    const kind = SHORTCUTS[action]
    if (kind) {
      this.open(kind)
      this.#enter(kind)
    }
    if (action === 'terminal') this.#newTerminal()
    if (action === 'agent') this.#uses.focusMessage()
    if (action === 'toggle-sidebar') {
      if (this.#mounted.has('side')) this.close('side')
      else this.open('explorer')
    }
  }

  /** Adds a terminal to the open terminal panel, or to a new panel that the application opens for it. */
  #newTerminal(): void {
    const add = () => this.#agents.panels.newTerminal(this.#connId)
    if (this.#mounted.get(PLACES.terminal)?.kind !== 'terminal') this.#open('terminal', add)
    else add().catch((error: Error) => this.#uses.note(error.message))
  }

  async #onClosed(panelId: string, reason: string): Promise<void> {
    for (const [place, { id }] of this.#mounted) {
      if ((await id.catch(() => '')) !== panelId) continue
      this.close(place)
      if (reason === 'crashed') this.#uses.note(this.#site.t('panelCrashed'))
    }
  }

  /** Cleans up after the end of the connection, which has closed the panels. */
  end(): void {
    for (const cleanUp of this.#cleanups.splice(0)) cleanUp()
    this.#mounted.clear()
    this.#review.element.remove()
    this.#show()
    this.keys.remove()
  }
}
