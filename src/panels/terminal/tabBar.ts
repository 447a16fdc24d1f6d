/*
 * Draws the strip of terminal tabs and turns clicks and keys into calls to the callbacks it was
 * given. It holds no decision about which tabs exist or which one is active: the owner passes the
 * full state to `show`, which adds, updates and removes elements to match. A map from tab to
 * elements carries them from one call to the next.
 */
import { iconButton, makeElement, makeIcon } from '../common/elements.ts'
import { t } from '../common/texts.ts'
import type { TerminalTab } from './tab.ts'

interface TabBarUses {
  activate(tab: TerminalTab): void
  close(tab: TerminalTab): void
  open(): void
  send(): void
  more(button: Element): void
}

interface TabElement {
  readonly element: HTMLElement
  readonly name: HTMLElement
  readonly state: HTMLElement
}

/**
 * Any other key gives undefined, so no focus moves.
 */
const STEPS: Readonly<Partial<Record<string, number>>> = { ArrowLeft: -1, ArrowRight: 1 }

/** The row of tabs. A tab keeps its element, because an element that is replaced during a press gets no click event. */
export class TabBar {
  readonly element: HTMLElement
  readonly #list = makeElement('div', { class: 'strip', role: 'tablist' })
  readonly #uses: TabBarUses
  readonly #tabs = new Map<TerminalTab, TabElement>()
  readonly #new: HTMLElement
  readonly #end: HTMLElement

  constructor(uses: TabBarUses) {
    this.#uses = uses
    this.#new = iconButton('plus', t('terminal.new'), uses.open, { class: 'icon-btn new' })
    const send = makeElement(
      'button',
      { type: 'button', class: 'btn small', title: t('terminal.sendHint'), onClick: uses.send },
      makeIcon('send'),
      makeElement('span', { text: t('terminal.send') }),
    )
    const more = iconButton('more', t('terminal.more'), () => uses.more(more))
    this.#end = makeElement('div', { class: 'end' }, send, more)
    this.element = makeElement('div', { class: 'tabs' }, this.#list, this.#new, this.#end)
    this.#list.addEventListener(
      'wheel',
      ({ deltaY }) => {
        // Turns vertical wheel movement into sideways scrolling, because the strip runs
        // horizontally.
        this.#list.scrollLeft += deltaY
      },
      { passive: true },
    )
  }

  /**
   * Drops the elements of tabs that are gone, then updates the rest. New tabs are appended, so the
   * strip follows the order of `tabs` as long as the owner adds new ones at its end.
   */
  show(tabs: readonly TerminalTab[], active: TerminalTab | undefined, canOpen: boolean): void {
    for (const [tab, { element }] of this.#tabs) {
      if (tabs.includes(tab)) continue
      element.remove()
      this.#tabs.delete(tab)
    }
    for (const tab of tabs) {
      const { element, name, state } = this.#tabs.get(tab) ?? this.#add(tab)
      element.title = tab.title
      name.textContent = tab.title
      state.hidden = !tab.exited
      element.ariaSelected = String(tab === active)
      // Just the active tab is a stop for the Tab key. The arrow keys reach the others.
      element.tabIndex = tab === active ? 0 : -1
    }
    this.#new.hidden = !canOpen
    this.#end.hidden = tabs.length === 0
    if (active) this.reveal(active)
  }

  reveal(tab: TerminalTab): void {
    this.#tabs.get(tab)?.element.scrollIntoView({ block: 'nearest', inline: 'nearest' })
  }

  #add(tab: TerminalTab): TabElement {
    const name = makeElement('span', { class: 'cut' })
    const state = makeElement('span', { class: 'hint', text: t('terminal.exited') })
    // The second click of a double click was meant for the tab that closed, not for the one that took its place.
    const onClose = ({ detail }: MouseEvent) => {
      // `detail` counts clicks in a row. It is 0 when the keyboard presses the button, so that
      // closes the tab too.
      if (detail < 2) this.#uses.close(tab)
    }
    const close = iconButton('x', t('terminal.close'), onClose, { class: 'icon-btn close' })
    const onClick = () => this.#uses.activate(tab)
    const element = makeElement('div', { class: 'tab', role: 'tab', onClick }, makeIcon('terminal'), name, state, close)
    element.addEventListener('keydown', (event) => {
      // Keys pressed on the close button bubble up to here and must not activate the tab.
      if (event.target === element) this.#onKey(tab, event)
    })
    this.#list.append(element)
    const made = { element, name, state }
    this.#tabs.set(tab, made)
    return made
  }

  #onKey(tab: TerminalTab, { key }: KeyboardEvent): void {
    if (key === 'Enter' || key === ' ') this.#uses.activate(tab)
    const tabs = [...this.#tabs.values()]
    const step = STEPS[key]
    // The map keeps insertion order, which is the order in the strip. At the first tab, ArrowLeft
    // looks up index -1 and finds nothing, so the focus doesn't wrap around.
    const at = tabs.findIndex(({ element }) => element === this.#tabs.get(tab)?.element)
    if (step) tabs[at + step]?.element.focus()
  }
}
