/*
 * Runs the terminal page: it keeps the list of tabs, routes the host's shell events to them and
 * guards what gets pasted. At boot the font loads first, then the host's list of terminals builds
 * the page, and then the event handlers are connected. A new tab has no shell and no id until it
 * is started, so output that arrives before the host's answer is held and handed over when the tab
 * adopts its shell. Changes to the tabs end in a redraw of the tab bar, and a placeholder stands
 * in while there are none.
 */
import { MAX_TERMINALS_PER_CONN, type TerminalInfo, type TerminalList } from '../../shared/panels/terminal.ts'
import { shortcutLetter } from '../../shared/windows/keys.ts'
import { isArmed } from '../common/arming.ts'
import { panelBridge } from '../common/bridge.ts'
import { chooseDialog, confirmDialog } from '../common/dialogs.ts'
import { makeElement, makeIcon, textButton } from '../common/elements.ts'
import { isMac, primaryModifier, shortcutPrefix } from '../common/keys.ts'
import { type MenuEntry, showMenu, showMenuUnder } from '../common/menu.ts'
import { emptyState, onPanelEvents, startPanelPage } from '../common/start.ts'
import { t } from '../common/texts.ts'
import { onThemeChange } from '../common/theme.ts'
import { showToast, withErrorToast } from '../common/toast.ts'
import { trustCard } from '../common/trustCard.ts'
import { sanitizePaste } from './paste.ts'
import { readPrintedKey, USUAL_KEY } from './printedKey.ts'
import { loadTerminalFont, TerminalTab } from './tab.ts'
import { TabBar } from './tabBar.ts'

/** An event about a shell that the page doesn't know yet. */
type Early = { readonly data: string } | { readonly code: number | null }

/** The terminals of one agent connection. A shell starts only when the person clicks. */
class TerminalPage {
  /**
   * In the order of the tab bar: new tabs go to the end, and closing one keeps the order of the
   * rest.
   */
  readonly #tabs: TerminalTab[] = []
  #active: TerminalTab | undefined
  readonly #available: boolean
  readonly #message: string
  #trusted: boolean
  #key = USUAL_KEY
  readonly #bar: TabBar
  readonly #area = makeElement('div', { class: 'terminals' })
  readonly #trustCard = trustCard(t('trust.termOff'), true)
  #placeholder: HTMLElement | undefined
  /** The events of shells that came before the host's response said which tab the shell belongs to. */
  readonly #early = new Map<string, Early[]>()
  /**
   * The number of starts that wait for the host's response. Events of unknown shells are kept just
   * while it is above 0.
   */
  #starting = 0

  constructor({ available, message, trusted, terminals }: TerminalList) {
    this.#available = available
    this.#message = message
    this.#trusted = trusted !== false
    this.#bar = new TabBar({
      activate: (tab) => this.activateTerminal(tab),
      close: (tab) => void this.closeTerminalTab(tab),
      open: () => this.openTerminalTab(),
      send: () => void this.sendSelection(),
      more: (button) => this.#active && showMenuUnder(button, this.#barMenu(this.#active)),
    })
    // A click on the tab bar must not take the focus from the terminal.
    this.#bar.element.addEventListener('mousedown', (event) => event.preventDefault())
    document.body.append(this.#bar.element, this.#area)
    for (const terminal of terminals) this.#tabs.push(this.#createTab(terminal.title, terminal))
    // With an empty list this is undefined, which brings up the placeholder.
    this.activateTerminal(this.#tabs.at(-1))

    // Fits the active tab alone. The areas of the others are hidden and have no size, so they are
    // fitted when they are activated.
    new ResizeObserver(() => {
      if (!this.#active) return
      this.#active.fit()
      this.#bar.reveal(this.#active)
    }).observe(this.#area)
    onThemeChange(() => {
      for (const tab of this.#tabs) tab.applyTheme()
    })
    window.addEventListener('focus', () => this.#takeKeyboard())
    // The layout is read asynchronously, so the page starts with the usual key. A placeholder that
    // is already visible is built again to show the right one.
    void readPrintedKey().then((key) => {
      this.#key = key
      if (this.#placeholder) this.showTerminalPlaceholder()
    })
  }

  /** Moves the focus to the open question, or to the terminal when there is none. */
  #takeKeyboard(): void {
    const question = document.querySelector<HTMLElement>('.dialog')
    if (!question) this.#active?.emulator.focus()
    else if (!question.contains(document.activeElement)) question.focus()
  }

  // Events from the host

  #tab(id: string): TerminalTab | undefined {
    return this.#tabs.find((tab) => tab.id === id)
  }

  /**
   * Without a start under way, no tab will claim the shell, so the event is dropped.
   */
  #hold(id: string, what: Early): void {
    if (this.#starting > 0) this.#early.set(id, [...(this.#early.get(id) ?? []), what])
  }

  onData(id: string, data: string): void {
    const tab = this.#tab(id)
    if (tab) tab.write(data)
    else this.#hold(id, { data })
  }

  onReplay(id: string, data: string): void {
    this.#tab(id)?.replay(data)
  }

  onExit(id: string, code: number | null): void {
    const tab = this.#tab(id)
    if (!tab) {
      this.#hold(id, { code })
      return
    }
    tab.end(code)
    this.#draw()
  }

  onNew(): void {
    if (this.#trusted) this.openTerminalTab()
  }

  onCloseKey(): void {
    // The host sends this even before the page is armed, but would then refuse to end the shell.
    if (this.#active && isArmed() && !document.querySelector('.dialog')) void this.closeTerminalTab(this.#active)
  }

  onTrust(trusted: boolean): void {
    this.#trusted = trusted === true
    // With tabs open there is nothing to redraw: the button for a new tab stays visible whatever
    // the trust is, and running shells go on.
    if (this.#tabs.length === 0) this.showTerminalPlaceholder()
  }

  // Tabs

  #draw(): void {
    // When trust is withdrawn while tabs are open, the button stays and `openTerminalTab` explains
    // the refusal in a toast. Without tabs, the trust card does that instead.
    this.#bar.show(this.#tabs, this.#active, this.#available && (this.#trusted || this.#tabs.length > 0))
  }

  #createTab(title: string, listed?: TerminalList['terminals'][number]): TerminalTab {
    const tab = new TerminalTab(this.#area, title, listed)
    const { area, emulator } = tab
    emulator.attachCustomKeyEventHandler((event) => {
      if (event.type !== 'keydown' || !this.#onKey(tab, event)) return true
      // The emulator ignores the key now, but the browser would still paste or type.
      event.preventDefault()
      return false
    })
    // Every press in the area lands here, but `startTerminal` ignores a tab that isn't waiting, so
    // just the first one starts a shell.
    area.addEventListener('mousedown', () => void this.startTerminal(tab))
    const onPaste = (event: ClipboardEvent) => {
      event.preventDefault()
      event.stopImmediatePropagation()
      void this.guardedPaste(tab, event.clipboardData?.getData('text/plain') ?? '')
    }
    // The capture phase runs before the emulator's own paste listeners further inside. Without it,
    // they would send the text to the shell before the person is asked.
    area.addEventListener('paste', onPaste, { capture: true })
    area.addEventListener('contextmenu', (event) => {
      event.preventDefault()
      showMenu(event.clientX, event.clientY, this.#selectionMenu(tab))
    })
    return tab
  }

  /**
   * Opens a tab that waits for a click, unless `starts` is true because the click has already
   * happened, as with the placeholder's button. At the limit it goes to the last tab instead of
   * adding one.
   */
  openTerminalTab(starts = false): void {
    if (!this.#available) {
      showToast(this.#message, 'error')
      return
    }
    if (!this.#trusted) {
      if (this.#tabs.length > 0) showToast(t('trust.termOff'))
      else this.showTerminalPlaceholder()
      return
    }
    if (this.#tabs.length >= MAX_TERMINALS_PER_CONN) {
      this.activateTerminal(this.#tabs.at(-1))
      return
    }
    // The number comes from the count of open tabs, so it can repeat after one is closed. The
    // host's title replaces it when the shell is adopted.
    const tab = this.#createTab(t('terminal.newTitle', { n: this.#tabs.length + 1 }))
    this.#tabs.push(tab)
    this.activateTerminal(tab)
    if (starts) void this.startTerminal(tab)
  }

  /**
   * `tab.start` clears `waiting` before it first awaits, so a second press during the start
   * returns at once. After a refusal the tab waits again and can be retried.
   */
  async startTerminal(tab: TerminalTab): Promise<void> {
    if (!tab.waiting) return
    this.#starting += 1
    const terminal = await tab.start()
    this.#starting -= 1
    if (terminal) this.#onStarted(tab, terminal)
    // Cleared when the last start is done, and not sooner. If two shells are starting and the
    // first is ready, the held events may belong to the second.
    if (this.#starting === 0) this.#early.clear()
  }

  #onStarted(tab: TerminalTab, terminal: TerminalInfo): void {
    const { id } = terminal
    if (tab.closed) {
      // The person closed the tab during the start and would not see that the shell runs.
      void withErrorToast(() => panelBridge.call('termClose', { id }))
      return
    }
    // The tab needs its id before the held events are drawn, because drawn output is reported to
    // the host under that id. Nothing is awaited between here and the end of the loop, so later
    // events find the tab and come after the held ones.
    tab.adopt(terminal)
    for (const early of this.#early.get(id) ?? []) {
      if ('data' in early) tab.write(early.data)
      else tab.end(early.code)
    }
    this.#draw()
  }

  /**
   * Removes the tab at once and then asks the host to end its shell. A tab that is already gone is
   * ignored, so a repeated call does nothing. If the shell is still starting there is no id yet,
   * and `#onStarted` ends it later.
   */
  async closeTerminalTab(tab: TerminalTab): Promise<void> {
    const at = this.#tabs.indexOf(tab)
    if (at < 0) return
    const { id } = tab
    this.#tabs.splice(at, 1)
    tab.dispose()
    // After the removal, the tab to the right has moved to index `at`. Closing index 2 of three
    // tabs finds nothing there and takes index 1. Closing the sole tab finds neither and leaves no
    // active tab.
    if (tab === this.#active) this.activateTerminal(this.#tabs[at] ?? this.#tabs[at - 1])
    else this.#draw()
    if (id !== undefined) await withErrorToast(() => panelBridge.call('termClose', { id }))
  }

  activateTerminal(tab: TerminalTab | undefined): void {
    this.#active = tab
    for (const other of this.#tabs) other.area.hidden = other !== tab
    this.#draw()
    this.showTerminalPlaceholder()
    if (!tab) return
    // An area that was hidden gets its size with the next layout, so fitting waits for a frame.
    // Another tab may have become active by then.
    requestAnimationFrame(() => {
      if (tab !== this.#active) return
      tab.fit()
      this.#takeKeyboard()
    })
  }

  /** Shows a message in place of the terminals while there are none. */
  showTerminalPlaceholder(): void {
    this.#placeholder?.remove()
    this.#placeholder = undefined
    this.#area.hidden = this.#tabs.length === 0
    if (this.#tabs.length > 0) return
    // The trust may have changed since the last drawing, and it decides whether the bar offers a
    // new tab.
    this.#draw()
    this.#placeholder = this.#available && !this.#trusted ? this.#trustCard : this.#emptyState()
    document.body.append(this.#placeholder)
  }

  #emptyState(): HTMLElement {
    const title = t(this.#available ? 'terminal.emptyTitle' : 'terminal.unavailableTitle')
    const heading = [makeIcon('terminal'), makeElement('b', { text: title })]
    if (!this.#available) return emptyState(...heading, this.#message)
    const text = t('terminal.empty', { kbd: `${shortcutPrefix()}${this.#key}` })
    return emptyState(
      ...heading,
      text,
      textButton(t('terminal.new'), () => this.openTerminalTab(true), 'btn', 'plus'),
    )
  }

  // Actions in a terminal

  /** Returns true when the shell must not get the key. */
  #onKey(tab: TerminalTab, event: KeyboardEvent): boolean {
    // Nothing typed before the click is meant for a shell, so each key press is swallowed.
    if (tab.waiting) return true
    const { key, code, shiftKey, ctrlKey, altKey } = event
    const letter = shortcutLetter(key, code)
    const held = primaryModifier(event) && !altKey
    if (held && letter === 'c' && tab.emulator.hasSelection()) {
      void this.copySelection(tab)
      // `copySelection` has read the text before it first awaits, so the selection can go now.
      // With it gone, pressing the shortcut again no longer copies and is passed on to the shell.
      tab.emulator.clearSelection()
      return true
    }
    if ((held && letter === 'v') || (key === 'Insert' && shiftKey && !ctrlKey)) {
      void this.pasteFromClipboard(tab)
      return true
    }
    // Outside macOS, the shortcut with Shift is kept from the shell even when nothing is selected,
    // so a copy without a selection doesn't arrive there as a plain control key.
    return held && !isMac() && shiftKey && letter === 'c'
  }

  async copySelection(tab: TerminalTab): Promise<void> {
    const text = tab.emulator.getSelection()
    if (text !== '') await withErrorToast(() => panelBridge.call('clipboardWrite', { text }))
  }

  async pasteFromClipboard(tab: TerminalTab): Promise<void> {
    const text = await withErrorToast(() => panelBridge.call('clipboardRead'))
    if (text !== undefined) await this.guardedPaste(tab, text)
  }

  /** Pastes a text. If the text can run commands, the person must confirm it first. */
  async guardedPaste(tab: TerminalTab, pasted: string): Promise<void> {
    // Checked again after the question, because the shell can exit or the tab can close while the
    // dialog is open.
    if (pasted === '' || tab.liveId === undefined) return
    const text = await confirmedPaste(pasted)
    if (text !== '' && tab.liveId !== undefined) tab.emulator.paste(text)
  }

  async sendSelection(tab = this.#active): Promise<void> {
    const text = tab?.emulator.getSelection() ?? ''
    // Trimming serves just this test. The selection is sent with its spaces and line breaks.
    if (text.trim() === '') {
      showToast(t('terminal.selectFirst'))
      return
    }
    const sent = await withErrorToast(() => panelBridge.call('emit', { type: 'terminal-output', text }))
    if (sent !== undefined) showToast(t('terminal.sent'))
  }

  /**
   * `withKeys` adds the shortcuts to the labels, which the bar's menu asks for and the context
   * menu doesn't. Whether there is a selection is read once, when the menu is built.
   */
  #selectionMenu(tab: TerminalTab, withKeys = false): readonly (MenuEntry | 'sep')[] {
    const { emulator } = tab
    const kbd = (letter: string) => (withKeys ? { kbd: `${shortcutPrefix()}${letter}` } : {})
    const disabled = !emulator.hasSelection()
    return [
      { label: t('terminal.send'), icon: 'send', disabled, run: () => void this.sendSelection(tab) },
      'sep',
      { label: t('terminal.copy'), icon: 'copy', disabled, ...kbd('C'), run: () => void this.copySelection(tab) },
      { label: t('terminal.paste'), ...kbd('V'), run: () => void this.pasteFromClipboard(tab) },
      { label: t('terminal.selectAll'), run: () => emulator.selectAll() },
      { label: t('terminal.clear'), run: () => emulator.clear() },
    ]
  }

  #barMenu(tab: TerminalTab): readonly (MenuEntry | 'sep')[] {
    const close = () => void this.closeTerminalTab(tab)
    return [
      ...this.#selectionMenu(tab, true),
      'sep',
      { label: t('terminal.close'), icon: 'trash', danger: true, run: close },
    ]
  }

  /** Gives tests access to what the person sees. */
  get hooks() {
    // Reads all lines of the active buffer, including those scrolled out of view, without the
    // spaces at their right end.
    const lines = ({ emulator: { buffer } }: TerminalTab) =>
      Array.from({ length: buffer.active.length }, (_, n) => buffer.active.getLine(n)?.translateToString(true) ?? '')
    return {
      tabs: () => this.#tabs.map(({ id, title, waiting, exited }) => ({ id, title, waiting, exited })),
      text: (id?: string) => {
        const tab = id === undefined ? this.#active : this.#tab(id)
        return tab ? lines(tab).join('\n') : ''
      },
      select: (id?: string) => (id === undefined ? this.#active : this.#tab(id))?.emulator.selectAll(),
    }
  }
}

/** Asks the person about a text that can run commands. Returns the text to paste, or "" when they decline. */
async function confirmedPaste(pasted: string): Promise<string> {
  const { text, clean, hasLines, hasControls } = sanitizePaste(pasted)
  // Control characters come first, because that dialog also mentions line breaks and the person is
  // then asked just once. For "a\x1b[31mb", the clean choice pastes "a[31mb".
  if (hasControls) {
    const body = t(hasLines ? 'terminal.pasteControlLinesBody' : 'terminal.pasteControlBody')
    const choice = await chooseDialog(t('terminal.pasteControlTitle'), body, [
      { label: t('terminal.pasteClean'), value: 'clean', primary: true },
      { label: t('terminal.pasteRaw'), value: 'raw' },
    ])
    // Any result other than the two choices, such as a dismissed dialog, pastes nothing.
    return choice === 'clean' ? clean : choice === 'raw' ? text : ''
  }
  // A single line such as "ls -l" goes through without a question, while "a\nb" needs a
  // confirmation.
  if (!hasLines || (await confirmDialog(t('terminal.pasteTitle'), t('terminal.pasteBody'), t('terminal.pasteOk')))) {
    return text
  }
  return ''
}

async function bootTerminal(): Promise<void> {
  await loadTerminalFont()
  // The emulators for listed shells are created in the constructor and measure the font, so it has
  // to be loaded by now.
  const page = new TerminalPage(await panelBridge.call('termList'))
  onPanelEvents({
    'pty-data': ({ id, data }) => page.onData(id, data),
    'pty-replay': ({ id, data }) => page.onReplay(id, data),
    'pty-exit': ({ id, code }) => page.onExit(id, code),
    'term-new': () => page.onNew(),
    'close-tab': () => page.onCloseKey(),
    trust: ({ trusted }) => page.onTrust(trusted),
    'claim-needed': () => showToast(t('terminal.clickToType')),
    claim: ({ on }) => document.body.classList.toggle('keyboard', on === true),
  })
  // The hooks are exposed just when the page's address has `test=1`.
  if (new URLSearchParams(location.search).get('test') === '1') {
    Object.assign(globalThis, { __kivoTerminal: page.hooks })
  }
}

void startPanelPage('terminal', bootTerminal)
