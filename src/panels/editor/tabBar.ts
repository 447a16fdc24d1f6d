/*
 * Draws the editor's row of tabs and the buttons at its end from the state of a workbench. Every
 * press, key or menu entry calls the workbench or a helper, and the bar shows the result at the
 * next `draw`. For each tab, and for the end buttons, a JSON string of what is displayed is kept;
 * an equal string means that the DOM is left alone. Tabs are identified by their object, not by
 * their path, so an element outlives a rename.
 */
import { visibleName } from '../../shared/approvals/visible.ts'
import { folderHint, isEditable, tabKey } from '../../shared/panels/tabs.ts'
import { whenReleased } from '../common/arming.ts'
import { panelBridge } from '../common/bridge.ts'
import { iconButton, makeElement, makeIcon } from '../common/elements.ts'
import { isMac, shortcutPrefix } from '../common/keys.ts'
import { type MenuEntry, showMenu, showMenuUnder } from '../common/menu.ts'
import { t } from '../common/texts.ts'
import { withErrorToast } from '../common/toast.ts'
import { baseName } from '../common/tools.ts'
import { toggleWordWrap } from './component.ts'
import { openDiffTab } from './diffs.ts'
import { isDirty } from './documents.ts'
import type { EditorTab, Workbench } from './workbench.ts'

/** Returns true for a document that is no file of the project, such as the personal instructions. */
const isOutside = (path: string) => path.startsWith('//kivo/')

/** Returns the location of a document as the person knows it. */
export const placeText = (path: string) => (isOutside(path) ? t('editor.personalInstructions') : visibleName(path))

/**
 * Text keys for the kinds of comparison tabs. `tabLabel` handles 'file' before it looks here,
 * because a file's hint depends on its folder and the other tabs.
 */
const HINTS = {
  agent: 'editor.tabAgent',
  git: 'editor.tabGit',
  gitStaged: 'editor.tabGitStaged',
  disk: 'editor.tabDisk',
} as const

/** Returns the name of a tab, and a hint that distinguishes it from other tabs. */
function tabLabel(tab: EditorTab, tabs: readonly EditorTab[]): { name: string; hint: string | undefined } {
  const name = visibleName(baseName(tab.path))
  if (tab.kind !== 'file') return { name, hint: t(HINTS[tab.kind]) }
  // The hint depends on the other open tabs, so opening or closing one tab can change the label of
  // another. That is why `draw` goes through all tabs.
  const folder = folderHint(tab, tabs)
  // An empty or undefined folder is passed on as it is, and `#drawTab` then leaves the hint out.
  return { name, hint: isOutside(tab.path) ? t('editor.personalInstructions') : folder && visibleName(folder) }
}

/**
 * The element of a tab, and the JSON string of the values it was last drawn with. The element is
 * reused while its tab is open; only the string is replaced.
 */
interface Shown {
  readonly element: HTMLElement
  shows: string
}

/** The open tabs, followed by the buttons for the active one. */
export class TabBar {
  /**
   * Holds the tab elements in the order of the workbench's tabs, and `#end` as its last child.
   */
  readonly element = makeElement('div', { class: 'tabs', role: 'tablist' })
  readonly #bench: Workbench
  readonly #end = makeElement('div', { class: 'end' })
  readonly #shown = new Map<EditorTab, Shown>()
  /**
   * The active tab at the last draw. `draw` compares it with the current one to decide whether to
   * scroll.
   */
  #active: EditorTab | undefined
  /**
   * The empty string equals no JSON array, so the first draw creates the end buttons.
   */
  #endShows = ''

  constructor(bench: Workbench) {
    this.#bench = bench
    this.element.append(this.#end)
    this.element.addEventListener(
      'wheel',
      (event) => {
        // Turns the vertical movement of a mouse wheel into horizontal scrolling.
        this.element.scrollLeft += event.deltaY
      },
      { passive: true },
    )
    // A narrower bar can hide the active tab. The observer also reports once at the start, when no
    // tab is active yet and `#reveal` returns at once.
    new ResizeObserver(() => this.#reveal(this.#active)).observe(this.element)
  }

  /** Updates only what has changed, so that presses, the focus and the scroll position are not lost. */
  draw(): void {
    whenReleased(() => {
      // Read inside the callback, so that a postponed run draws the tabs of that moment and not
      // those of the call.
      const { tabs, active } = this.#bench
      // Closed tabs must go first, because the loop below compares the remaining children with the
      // open tabs one by one.
      for (const [tab, { element }] of this.#shown) {
        if (tabs.includes(tab)) continue
        element.remove()
        this.#shown.delete(tab)
      }
      // `next` is the child expected at the current place. With A and B shown and the tabs A, X,
      // B: A matches, X is inserted before B, then B matches without being moved. No tab equals
      // `#end`, so `next` stops there at the latest and new tabs come before it.
      let next: Element | null = this.element.firstElementChild
      for (const tab of tabs) {
        const element = this.#drawTab(tab)
        if (element === next) next = next.nextElementSibling
        else this.element.insertBefore(element, next)
      }
      this.#drawEnd()
      // Runs after `#drawEnd`, whose result determines the width that `#reveal` measures. It is
      // limited to a change of the active tab; otherwise each redraw would undo the person's own
      // scrolling.
      if (active !== this.#active) this.#reveal(active)
      this.#active = active
    })
  }

  /** Scrolls only as far as needed to show the tab. The buttons at the end of the bar cover a part of it. */
  #reveal(tab: EditorTab | undefined): void {
    const element = tab && this.#shown.get(tab)?.element
    if (!element) return
    // With buttons 60 px wide, the tab counts as 60 px wider on the right, so scrolling stops with
    // the tab beside the buttons and not under them.
    element.style.scrollMarginRight = `${this.#end.offsetWidth}px`
    element.scrollIntoView({ block: 'nearest', inline: 'nearest' })
  }

  /**
   * Returns the element of a tab, creating it on first use and refreshing its content only if
   * something displayed has changed.
   */
  #drawTab(tab: EditorTab): HTMLElement {
    const { tabs, active, agentPaths, documents } = this.#bench
    const document = documents.get(tab.path)
    const isActive = tab === active
    // An unsaved document is marked only in tabs where it can be edited, so a read-only comparison
    // of the same path stays unmarked.
    const dirty = document !== undefined && isEditable(tab) && isDirty(document)
    const byAgent = tab.kind === 'file' && agentPaths.has(tab.path)
    const { name, hint } = tabLabel(tab, tabs)
    // Whatever the element displays must be reflected in this string. A value used below but
    // missing here would stay outdated on the screen.
    const shows = JSON.stringify([tabKey(tab), name, hint, isActive, dirty, byAgent])
    let shown = this.#shown.get(tab)
    if (!shown) {
      shown = { element: this.#makeTab(tab), shows: '' }
      this.#shown.set(tab, shown)
    }
    if (shown.shows === shows) return shown.element
    shown.shows = shows
    const { element } = shown
    element.title = placeText(tab.path)
    // Only the active tab is reached with the Tab key; the arrow keys in `#onKey` lead to the
    // others.
    element.tabIndex = isActive ? 0 : -1
    element.ariaSelected = String(isActive)
    element.classList.toggle('dirty', dirty)
    // Replaces the content but keeps the element itself, with its listeners and its focus.
    element.replaceChildren(
      ...(tab.kind === 'file' ? [] : [makeIcon(tab.kind === 'agent' ? 'kivo' : 'diff')]),
      makeElement('span', { class: 'cut', text: name }),
      ...(hint ? [makeElement('span', { class: 'hint', text: hint })] : []),
      ...(byAgent
        ? [makeElement('span', { class: 'kivo-mark', title: t('editor.agentChanged') }, makeIcon('kivo'))]
        : []),
      iconButton('x', t('editor.closeTab'), () => void this.#bench.closeTab(tab), {
        class: 'icon-btn close',
        tabindex: -1,
      }),
    )
    return element
  }

  /**
   * Attaches the listeners once per tab. They hold the tab object and read its path when they run,
   * so they stay correct after a rename.
   */
  #makeTab(tab: EditorTab): HTMLElement {
    const bench = this.#bench
    const element = makeElement('div', { class: 'tab', role: 'tab' })
    // The choice is numbered at the click, so a file chosen earlier that finishes loading later
    // does not replace this tab.
    element.addEventListener('click', () => bench.showChosen(tab, bench.newChoice()))
    element.addEventListener('mousedown', (event) => {
      // The middle button would start scrolling.
      if (event.button === 1) event.preventDefault()
    })
    element.addEventListener('auxclick', ({ button }) => {
      // This event also occurs for the right button, which must not close the tab.
      if (button === 1) void bench.closeTab(tab)
    })
    element.addEventListener('contextmenu', (event) => {
      event.preventDefault()
      showMenu(event.clientX, event.clientY, this.#menu(tab))
    })
    element.addEventListener('keydown', (event) => this.#onKey(event, tab))
    return element
  }

  #onKey(event: KeyboardEvent, tab: EditorTab): void {
    const { tabs } = this.#bench
    const step = { ArrowLeft: -1, ArrowRight: 1 }[event.key]
    if (step !== undefined) {
      // Wraps around at both ends. With three tabs, left from index 0 gives -1, which `at` reads
      // as the last tab; right from index 2 gives 3 % 3 = 0.
      const next = tabs.at((tabs.indexOf(tab) + step) % tabs.length)
      // The editor must not take the focus here, so that the next arrow key reaches a tab again.
      if (next) this.#bench.showChosen(next, this.#bench.newChoice(), false)
      if (next) this.#shown.get(next)?.element.focus()
    } else if (event.key === 'Enter' || event.key === ' ') this.#bench.showChosen(tab, this.#bench.newChoice())
    else if (event.key === 'Delete') void this.#bench.closeTab(tab)
    else if (event.key === 'ContextMenu' || (event.key === 'F10' && event.shiftKey)) {
      // The listener's own element is measured, because the target of the event may be a child of
      // it.
      const { left, bottom } = (event.currentTarget as Element).getBoundingClientRect()
      showMenu(left, bottom + 2, this.#menu(tab))
    } else return
    // Reached only for handled keys. Others return above and keep their usual effect.
    event.preventDefault()
  }

  #menu(tab: EditorTab): readonly (MenuEntry | 'sep' | false)[] {
    const bench = this.#bench
    const { path } = tab
    // A copy, because closing a tab removes it from the workbench's own array. Looping over that
    // array with A, B, C would close A, move B to index 0 and go on with C, skipping B.
    const tabs = [...bench.tabs]
    const right = tabs.slice(tabs.indexOf(tab) + 1)
    const copy = (absolute: boolean) => () =>
      void withErrorToast(() => panelBridge.call('copyPath', { path, ...(absolute && { absolute }) }))
    return [
      {
        label: t('editor.closeTab'),
        icon: 'x',
        kbd: `${shortcutPrefix()}W`,
        run: () => void bench.closeTab(tab),
      },
      { label: t('editor.closeOthers'), run: () => void bench.closeTabs(tabs.filter((other) => other !== tab)) },
      { label: t('editor.closeRight'), disabled: right.length === 0, run: () => void bench.closeTabs(right) },
      { label: t('editor.closeAll'), run: () => void bench.closeTabs(tabs) },
      'sep',
      {
        label: t('editor.revealInTree'),
        icon: 'folder',
        run: () => void panelBridge.call('revealInTree', { path }).catch(() => {}),
      },
      { label: t('explorer.copyRelative'), icon: 'copy', run: copy(false) },
      !isOutside(path) && { label: t('explorer.copyAbsolute'), icon: 'copy', run: copy(true) },
      tab.kind !== 'agent' &&
        bench.agentPaths.has(path) && {
          label: t('editor.showAgentDiff'),
          icon: 'kivo',
          run: () => void openDiffTab(bench, path, 'agent'),
        },
    ]
  }

  #drawEnd(): void {
    const bench = this.#bench
    const { active, inline, agentPaths } = bench
    const byAgent = active?.kind === 'file' && agentPaths.has(active.path)
    const compares = active !== undefined && active.kind !== 'file'
    // The path is included only for files changed by the agent, because the button's handler holds
    // the active tab. Switching between two such files therefore rebuilds the buttons, while
    // switching between other files does not.
    const shows = JSON.stringify([byAgent && active.path, compares, inline])
    if (shows === this.#endShows) return
    this.#endShows = shows
    const buttons = [iconButton('more', t('editor.more'), ({ currentTarget }) => this.#showMore(currentTarget))]
    if (byAgent) {
      const open = () => void openDiffTab(bench, active.path, 'agent')
      buttons.unshift(iconButton('kivo', t('editor.showAgentDiff'), open))
    }
    if (compares) {
      // The title names the layout that a click switches to, not the current one.
      const title = t(inline ? 'editor.sideBySide' : 'editor.inline')
      buttons.unshift(iconButton('split', title, () => bench.toggleInline()))
    }
    this.#end.replaceChildren(...buttons)
  }

  #showMore(button: EventTarget | null): void {
    const bench = this.#bench
    const prefix = shortcutPrefix()
    // Looks up the editor when the entry is chosen and focuses it first, since the menu may have
    // taken the focus. An action that the editor does not know is skipped.
    const run = (action: string) => () => {
      const { shownEditor } = bench
      shownEditor.focus()
      void shownEditor.getAction(action)?.run()
    }
    // These actions need a text.
    const disabled = !bench.shownEditor.getModel() || !bench.active
    if (!(button instanceof Element)) return
    showMenuUnder(button, [
      { label: t('editor.save'), kbd: `${prefix}S`, disabled, run: () => void bench.saveActive() },
      { label: t('editor.wrap'), kbd: isMac() ? '⌥Z' : 'Alt+Z', run: () => toggleWordWrap(bench.editors) },
      { label: t('editor.find'), icon: 'search', kbd: `${prefix}F`, disabled, run: run('actions.find') },
      {
        label: t('editor.replace'),
        icon: 'replace',
        kbd: isMac() ? '⌥⌘F' : 'Ctrl+H',
        disabled,
        run: run('editor.action.startFindReplaceAction'),
      },
      // On macOS, ⌘G finds the next match.
      {
        label: t('editor.goToLine'),
        kbd: isMac() ? '⌃G' : 'Ctrl+G',
        disabled,
        run: run('editor.action.gotoLine'),
      },
      { label: t('editor.commands'), kbd: 'F1', disabled, run: run('editor.action.quickCommand') },
      'sep',
      {
        label: t('editor.closeAll'),
        disabled: bench.tabs.length === 0,
        // Passes a copy for the same reason as in `#menu`.
        run: () => void bench.closeTabs([...bench.tabs]),
      },
    ])
  }
}
