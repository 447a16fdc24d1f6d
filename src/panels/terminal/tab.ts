import { FitAddon } from '@xterm/addon-fit'
import { Unicode11Addon } from '@xterm/addon-unicode11'
import { WebLinksAddon } from '@xterm/addon-web-links'
import { Terminal } from '@xterm/xterm'
import { DRAWN_STEP, type ListedTerminal, type TerminalInfo } from '../../shared/panels/terminal.ts'
import { panelBridge } from '../common/bridge.ts'
import { makeElement } from '../common/elements.ts'
import { primaryModifier } from '../common/keys.ts'
import { onScreenReader } from '../common/screenReader.ts'
import { t } from '../common/texts.ts'
import { errorText, withErrorToast } from '../common/toast.ts'
import { terminalTheme } from './terminalTheme.ts'

const FONT = '"JetBrains Mono", ui-monospace, "SF Mono", Menlo, Consolas, monospace'
const FONT_PX = 13
const LINE_HEIGHT = 1.25
const SCROLLBACK = 8000
/** How many characters are kept for a shell that is still starting. */
const MAX_TYPED_AHEAD = 4096

const HIDE_CURSOR = '\x1b[?25l'
const START_ANEW = '\x1bc'

/** Loads the font, which must be ready before an emulator is created because the emulator then measures it. */
export async function loadTerminalFont(): Promise<void> {
  await document.fonts.load(`${FONT_PX}px "JetBrains Mono"`).catch(() => {})
}

function openLink(event: MouseEvent, url: string): void {
  if (primaryModifier(event)) void withErrorToast(() => panelBridge.call('openExternal', { url }))
}

/** One tab: an emulator, and its shell when the person has started one. */
export class TerminalTab {
  /** The host's id of the shell, or undefined before its start. */
  id: string | undefined
  title: string
  exited = false
  #exitCode: number | null = null
  /** True until the person starts the shell by a click in the tab. */
  waiting: boolean
  closed = false
  readonly emulator: Terminal
  readonly area: HTMLElement
  readonly #fitting = new FitAddon()
  readonly #hint: HTMLElement
  /**
   * True while old output is drawn in its original size. The emulator answers requests in it again, and these answers
   * must not reach the shell a second time.
   */
  #isReplaying: boolean
  #drawn = 0
  /** What the person typed while the shell was starting. */
  #typedAhead = ''
  readonly #stopListening: () => void

  constructor(parent: HTMLElement, title: string, listed?: ListedTerminal) {
    this.title = title
    this.waiting = listed === undefined
    this.#isReplaying = listed !== undefined
    this.emulator = new Terminal({
      allowProposedApi: true,
      cursorBlink: !matchMedia('(prefers-reduced-motion: reduce)').matches,
      cursorStyle: 'bar',
      drawBoldTextInBrightColors: false,
      fontFamily: FONT,
      fontSize: FONT_PX,
      lineHeight: LINE_HEIGHT,
      macOptionIsMeta: true,
      rightClickSelectsWord: false,
      scrollback: SCROLLBACK,
      theme: terminalTheme(),
      linkHandler: {
        activate: openLink,
        // A program can print any text as a link, so the tooltip shows the real address.
        hover: (_event, url) => {
          this.area.title = URL.parse(url)?.href ?? ''
        },
        leave: () => {
          this.area.title = ''
        },
      },
      ...(listed && { cols: listed.cols, rows: listed.rows }),
    })
    this.emulator.loadAddon(this.#fitting)
    this.emulator.loadAddon(new Unicode11Addon())
    this.emulator.unicode.activeVersion = '11'
    this.emulator.loadAddon(new WebLinksAddon(openLink))
    this.area = makeElement('div', { class: 'area' })
    this.#hint = makeElement('span', { class: 'start-hint', text: t('terminal.startHint') })
    parent.append(this.area)
    this.emulator.open(this.area)
    this.emulator.textarea?.setAttribute('aria-label', title)
    this.#stopListening = onScreenReader((on) => {
      this.emulator.options.screenReaderMode = on
    })
    this.emulator.onData((data) => this.#input(data))
    this.emulator.onBinary((data) => this.#input(data))
    this.emulator.onResize(() => this.#tellSize())
    if (listed) {
      this.id = listed.id
      this.exited = listed.exited
      this.#exitCode = listed.exitCode
      this.replay(listed.replay)
    } else this.#wait()
  }

  /** The id of the shell while it runs. */
  get liveId(): string | undefined {
    return this.exited || this.closed ? undefined : this.id
  }

  #tellSize(): void {
    const id = this.liveId
    const { cols, rows } = this.emulator
    if (id !== undefined) panelBridge.call('termResize', { id, cols, rows }).catch(() => {})
  }

  #input(data: string): void {
    const id = this.liveId
    if (id !== undefined && !this.#isReplaying) panelBridge.ptyInput(id, data)
    // Before the click that starts the shell, the keys may be meant for something else.
    if (this.id === undefined && !this.waiting) {
      this.#typedAhead = (this.#typedAhead + data).slice(0, MAX_TYPED_AHEAD)
    }
  }

  #wait(): void {
    this.waiting = true
    this.area.append(this.#hint)
    this.emulator.write(HIDE_CURSOR)
  }

  /** Starts the shell. Resolves to undefined when the host refuses. */
  async start(): Promise<TerminalInfo | undefined> {
    this.waiting = false
    this.#typedAhead = ''
    this.#hint.remove()
    // This goes through the emulator's queue, because the sequence that hides the cursor may still be in it.
    this.emulator.write(START_ANEW)
    this.fit()
    const { cols, rows } = this.emulator
    try {
      return await panelBridge.call('termCreate', { cols, rows })
    } catch (error) {
      if (this.closed) return undefined
      this.emulator.write(`\r\n\x1b[31m${errorText(error)}\x1b[0m\r\n`)
      this.#wait()
      return undefined
    }
  }

  /**
   * Connects the tab with its shell, which gets what was typed since its start. Reports the size again, because it may
   * have changed during the start.
   */
  adopt({ id, title }: TerminalInfo): void {
    this.id = id
    this.title = title
    this.emulator.textarea?.setAttribute('aria-label', title)
    this.#tellSize()
    if (this.#typedAhead !== '') panelBridge.ptyInput(id, this.#typedAhead)
    this.#typedAhead = ''
  }

  /** Draws output and reports to the host when it is drawn: a shell with much output is paused until then. */
  write(data: string): void {
    this.emulator.write(data, () => this.#onDrawn(data.length))
  }

  #onDrawn(length: number): void {
    this.#drawn += length
    if (this.#drawn < DRAWN_STEP || this.id === undefined) return
    panelBridge.call('termDrawn', { id: this.id, length: this.#drawn }).catch(() => {})
    this.#drawn = 0
  }

  /** Replaces the content with the host's latest output, because the view has missed some or all of it. */
  replay(data: string): void {
    // This goes through the emulator's queue, because the emulator may still have to answer requests in older output.
    this.emulator.write(START_ANEW, () => {
      this.#isReplaying = true
    })
    this.write(data)
    this.emulator.write('', () => {
      this.#isReplaying = false
      this.fit()
    })
    if (this.exited) this.#writeEnd()
  }

  end(code: number | null): void {
    this.exited = true
    this.#exitCode = code
    this.#writeEnd()
  }

  #writeEnd(): void {
    this.emulator.write(`\r\n\x1b[2m${t('terminal.exitedLine', { code: this.#exitCode ?? '?' })}\x1b[0m\r\n`)
  }

  /** Gives the emulator as many columns and rows as fit into the tab. */
  fit(): void {
    const { clientWidth, clientHeight } = this.area
    if (this.closed || this.#isReplaying || clientWidth === 0 || clientHeight === 0) return
    try {
      this.#fitting.fit()
    } catch {}
  }

  applyTheme(): void {
    this.emulator.options.theme = terminalTheme()
  }

  dispose(): void {
    this.closed = true
    this.#stopListening()
    this.emulator.dispose()
    this.area.remove()
  }
}
