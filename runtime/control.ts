import { type ChildProcess, spawn } from 'node:child_process'
import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import type { TestContext } from 'node:test'
import { setTimeout as wait } from 'node:timers/promises'
import type { Errand, Errands, HandedOver, Report } from './desk/attend.ts'
import { look, type Seen, type Target } from './desk/look.ts'
import type { DeskMenuItem, DeskState, DeskView, DeskWindow, Rect } from './desk/model.ts'
import { type Chord, chordOf, keyOf } from './desk/typing.ts'
import type { Successor } from './relaunch.ts'

/**
 * Runs the application for a test, and acts as a person who looks, presses and types. A story says what the person does
 * and sees, not how: `const kivo = await start(t); await kivo.press('Envoyer'); await kivo.find('Bonjour')`.
 */

const WAIT_MS = 60_000
const LOOK_AGAIN_MS = 50
const SILENT_PAGE_MS = 1500
const WHEEL_PX = 600
const KILL_AFTER_MS = 8000
const KEY_HEARD_MS = 1500
const BETWEEN_CLICKS_MS = 100
/** Commands that only read. After a restart they are sent again, and all other pending commands count as done. */
const LOOKS: readonly string[] = ['state', 'evaluate', 'picture', 'address'] satisfies (keyof Errands)[]

/** The bits of the pressed buttons, as in `MouseEvent.buttons`. */
const BUTTONS = { left: 1, right: 2, middle: 4, back: 8, forward: 16 }
type Button = keyof typeof BUTTONS

const NO_KEYS = { shift: false, control: false, alt: false, meta: false }

const root = join(import.meta.dirname, '..')

export interface StartOptions {
  /** The main file, if it is not the application's own. */
  main?: string
  /** The arguments after the program on its command line. */
  args?: readonly string[]
  env?: Readonly<Record<string, string>>
  /** The folder for the settings of all programs. By default a new one. */
  config?: string
  /** Refused features: `tray`, `notifications`, `trash`, `keychain`, or a global shortcut that another program uses. */
  refused?: readonly string[]
  /** A selector. While an element of a page matches it, the page accepts no presses, so `press` waits. */
  notYet?: string
  /** True to print the application's output as well. */
  shown?: boolean
}

/** An element, with the window and the view that show it. */
type Placed = Seen & { window: DeskWindow; view: DeskView }
/** An element, and whether another window covers it. */
type Found = Placed & { behind: boolean }

interface Answer {
  /** The chosen paths, for a dialog that asks for files or folders. */
  paths?: string[]
  checked?: boolean
}

/** Rejects after the timeout that applies to every step. */
async function late(what: string): Promise<never> {
  await wait(WAIT_MS, undefined, { ref: false })
  throw new Error(`${what} after ${WAIT_MS / 1000} s`)
}

function describe(target: Target): string {
  if (typeof target === 'string') return `“${target}”`
  return target.name ? `${target.role} “${target.name}”` : target.role
}

interface Call {
  resolve(result: unknown): void
  reject(error: Error): void
  errand?: Errand
}

export class Running {
  /** The application's output so far. */
  log = ''
  /** Resolves with the exit code when the application has ended and does not restart. */
  readonly ended: Promise<number>
  /** The address of the instance that was already running and took over, or empty if it is not shown. */
  instead: string | undefined
  readonly #end: (code: number) => void
  readonly #options: StartOptions
  readonly #calls = new Map<number, Call>()
  readonly #looks = new Map<string, Promise<Seen[]>>()
  #child: ChildProcess
  #lastCall = 0
  #pointer = { window: 0, x: 0, y: 0 }
  /** The pressed mouse buttons. */
  #buttons = 0
  #code: number | undefined
  #killed = false
  /** The address at which the application is shown. It stays the same after a restart. */
  #address: string | undefined

  constructor(options: StartOptions) {
    this.#options = options
    const { promise, resolve } = Promise.withResolvers<number>()
    this.ended = promise
    this.#end = resolve
    this.#child = this.#start(options)
  }

  #start(options: StartOptions): ChildProcess {
    const child = launch(options, 'ipc')
    const write = (text: string) => {
      this.log += text
      if (options.shown) process.stderr.write(text)
    }
    child.stdout?.setEncoding('utf8').on('data', write)
    child.stderr?.setEncoding('utf8').on('data', write)
    let successor: string[] | undefined
    child.on('message', (message: Report | Successor | HandedOver) => {
      if ('instead' in message) {
        this.instead = message.instead
        return
      }
      if ('relaunch' in message) {
        successor = message.relaunch
        return
      }
      const { id, result, error } = message
      const call = this.#calls.get(id)
      this.#calls.delete(id)
      if (error === undefined) call?.resolve(result)
      else call?.reject(new Error(error))
    })
    child.once('close', (code) => {
      if (successor && !this.#killed) {
        this.#follow(successor)
        return
      }
      this.#code = code ?? 1
      for (const call of this.#calls.values()) call.reject(this.#gone())
      this.#end(this.#code)
    })
    return child
  }

  /** Follows a restart of the application: continues with the new instance, at the same address. */
  #follow([main, ...args]: string[]): void {
    const open = [...this.#calls]
    this.#child = this.#start({ ...this.#options, ...(main && { main }), args })
    if (this.#address) this.#send('address', [this.#address]).catch(() => {})
    for (const [id, { errand, resolve }] of open) {
      if (errand && LOOKS.includes(errand.name)) this.#child.send(errand)
      else if (this.#calls.delete(id)) resolve(undefined)
    }
  }

  /** Resolves when the application accepts commands. */
  async begin(): Promise<void> {
    await new Promise((resolve, reject) => {
      this.#calls.set(0, { resolve, reject })
    })
  }

  #gone(): Error {
    return new Error(`The application has ended with ${this.#code}\n${this.log.slice(-2000)}`)
  }

  #ask<Name extends keyof Errands>(
    name: Name,
    ...args: Parameters<Errands[Name]>
  ): Promise<Awaited<ReturnType<Errands[Name]>>> {
    const answer = this.#send(name, args) as Promise<Awaited<ReturnType<Errands[Name]>>>
    // The timeout is only for an application that hangs, so that the story doesn't hang with it.
    return Promise.race([answer, late(`No answer to “${name}”`)])
  }

  #send(name: keyof Errands, args: unknown[]): Promise<unknown> {
    return new Promise((resolve, reject) => {
      this.#lastCall += 1
      const errand: Errand = { id: this.#lastCall, name, args }
      if (this.#code !== undefined) {
        reject(this.#gone())
        return
      }
      // An application that is ending may not answer any more. Its `close` event settles the call.
      this.#calls.set(errand.id, { resolve, reject, errand })
      if (this.#child.connected) this.#child.send(errand, () => {})
    })
  }

  /** Polls until `see` returns a result. */
  async #until<Result>(what: string, see: () => Promise<Result | undefined>): Promise<Result> {
    for (const end = Date.now() + WAIT_MS; ; await wait(LOOK_AGAIN_MS)) {
      const result = await see()
      if (result !== undefined) return result
      if (Date.now() > end) throw new Error(`Not to be seen after ${WAIT_MS / 1000} s: ${what}`)
    }
  }

  /** Returns the matching elements, from the front window to the back, and whether every page has answered. */
  async #look(target: Target): Promise<{ found: Found[]; complete: boolean }> {
    const { windows, questions } = await this.read()
    const fault = questions.find((question) => question.kind === 'error')
    if (fault) throw new Error(`The application says: ${fault.title}: ${fault.message}`)
    const found: Found[] = []
    const script = `(${look})(${JSON.stringify(target)}, ${JSON.stringify(this.#options.notYet)})`
    let complete = true
    for (const window of windows.toReversed()) {
      if (!window.visible || window.state === 'minimized') continue
      for (const view of window.views.filter((one) => one.visible && !isCovered(one, window)).reverse()) {
        // A page that is loading has nothing to show, and doesn't even answer while its server is slow.
        const answer = this.#lookInto(view.contents, script)
        const seen = await Promise.race([answer, wait(SILENT_PAGE_MS, undefined, { ref: false })])
        if (!seen) complete = false
        for (const element of seen ?? []) {
          const one = { ...element, window, view }
          if (!isHidden(one)) found.push({ ...one, behind: isBehind(one, windows) })
        }
      }
    }
    return { found, complete }
  }

  /** Looks into a page. Calls share a pending answer, because a page that is always busy could never answer in time. */
  #lookInto(contents: number, script: string): Promise<Seen[]> {
    const key = `${contents} ${script}`
    const running = this.#looks.get(key)
    if (running) return running
    const answer = this.#ask('evaluate', contents, script)
      .catch(() => [])
      .finally(() => this.#looks.delete(key)) as Promise<Seen[]>
    this.#looks.set(key, answer)
    return answer
  }

  /** Waits until a page shows the target, and returns the element. */
  async find(target: Target): Promise<Found> {
    return this.#until(describe(target), async () => (await this.#look(target)).found[0])
  }

  /** Waits until no page shows the target any more. */
  async gone(target: Target): Promise<void> {
    await this.#until(`no ${describe(target)}`, async () => {
      const { found, complete } = await this.#look(target)
      return complete && found.length === 0 ? true : undefined
    })
  }

  /** Clicks the target, after scrolling to it if necessary. Waits while another element covers it or while it moves. */
  async press(target: Target, { clicks = 1, button = 'left' as Button } = {}): Promise<void> {
    let before = ''
    const found = await this.#until(`${describe(target)}, free to be pressed`, async () => {
      const { found: all } = await this.#look(target)
      const ready = all.find((element) => element.free && element.enabled && !element.behind && isOnTop(element))
      if (!ready && all[0]?.enabled) await this.#turnWheel(all[0])
      const place = ready ? JSON.stringify(placeOf(ready, ready)) : ''
      const still = place === before
      before = place
      return still ? ready : undefined
    })
    await this.#moveTo(found)
    if (clicks === 1) {
      await this.#mouse('press', button, 1)
      await this.#mouse('release', button, 1)
      return
    }
    // A person doesn't wait for a slow page between the clicks of a double click. It would become two single clicks.
    const click = async (count: number) => {
      await wait((count - 1) * BETWEEN_CLICKS_MS)
      await Promise.all([this.#mouse('press', button, count), this.#mouse('release', button, count)])
    }
    await Promise.all(Array.from({ length: clicks }, (_, at) => click(at + 1)))
  }

  /** Moves the pointer to the target, even if it can't be pressed yet. */
  async point(target: Target): Promise<void> {
    await this.#moveTo(await this.find(target))
  }

  /** Presses the left mouse button at the pointer's position, and holds it until `release`. */
  async hold(): Promise<void> {
    await this.#mouse('press', 'left', 1)
  }

  async release(): Promise<void> {
    await this.#mouse('release', 'left', 1)
  }

  async #moveTo(found: Found): Promise<void> {
    const to = { window: found.window.id, ...placeOf(found, found) }
    const from = this.#pointer.window === to.window ? this.#pointer : { x: 0, y: 0 }
    // The pointer arrives in two steps, because a page may react to its movement.
    const halfway = { ...to, x: Math.round((from.x + to.x) / 2), y: Math.round((from.y + to.y) / 2) }
    this.#pointer = to
    for (const place of [halfway, to]) {
      await this.#ask('input', {
        input: 'move',
        ...place,
        ...NO_KEYS,
        button: 'none',
        buttons: this.#buttons,
        clicks: 0,
      })
    }
  }

  async #mouse(input: 'press' | 'release', button: Button, clicks: number): Promise<void> {
    this.#buttons = input === 'press' ? BUTTONS[button] : 0
    await this.#ask('input', { input, ...this.#pointer, ...NO_KEYS, button, buttons: this.#buttons, clicks })
  }

  async #turnWheel(element: Found): Promise<void> {
    const { wheel, window } = element
    if (Math.abs(wheel.distance) < 2) return
    const deltaY = Math.max(-WHEEL_PX, Math.min(WHEEL_PX, wheel.distance))
    const place = { window: window.id, ...placeOf(element, wheel) }
    await this.#ask('input', { input: 'wheel', ...place, deltaX: 0, deltaY, ...NO_KEYS })
  }

  /** Turns the wheel until the target is in sight. */
  async scroll(target: Target): Promise<void> {
    await this.#until(`${describe(target)}, scrolled to`, async () => {
      const [element] = (await this.#look(target)).found
      if (element && !element.free) await this.#turnWheel(element)
      return element?.free ? true : undefined
    })
  }

  /** Types into the focused element. A line break is the Enter key. */
  async type(text: string): Promise<void> {
    for (const letter of text) await this.#key({ ...keyOf(letter), ...NO_KEYS })
  }

  /** Presses one key, alone or with modifiers: `Escape`, `Ctrl+Shift+O`. A key that is held down repeats. */
  async key(combination: string, { repeats = 0 } = {}): Promise<void> {
    await this.#key(chordOf(combination), repeats)
  }

  async #key(chord: Chord, repeats = 0): Promise<void> {
    for (let press = 0; press <= repeats; press++) {
      await this.#ask('input', { input: 'key-down', repeat: press > 0, ...chord })
    }
    const { text: _, ...up } = chord
    await this.#ask('input', { input: 'key-up', repeat: false, ...up })
  }

  /** Returns the windows and what the system shows beside them: menus, questions, notices, the tray. */
  read(): Promise<DeskState> {
    return this.#ask('state')
  }

  /** Waits for a dialog with this button, and presses it. */
  async answer(button: string, { paths, checked }: Answer = {}): Promise<void> {
    const act = await this.#until(`a question with “${button}”`, async () => {
      const { questions } = await this.read()
      const question = questions.findLast((one) => one.buttons.includes(button))
      return question && { question: question.id, button: question.buttons.indexOf(button) }
    })
    await this.#ask('act', {
      act: 'answer',
      ...act,
      ...(paths && { paths }),
      ...(checked !== undefined && { checked }),
    })
  }

  /** Drops files on the target. */
  async drop(target: Target, ...files: string[]): Promise<void> {
    const found = await this.find(target)
    await this.#ask('input', { input: 'drop', window: found.window.id, ...placeOf(found, found), files })
  }

  /** Chooses an entry of the open menu by its labels, one for each level. Without labels, it closes the menu. */
  async choose(...labels: string[]): Promise<void> {
    const act = await this.#until(`a menu with “${labels.join(' › ')}”`, async () => {
      const menu = (await this.read()).menus.at(-1)
      let items: readonly DeskMenuItem[] | undefined = menu?.items
      let item: DeskMenuItem | undefined
      for (const label of labels) {
        item = items?.find((one) => one.label.replaceAll('\u00a0', ' ') === label && one.enabled)
        items = item?.items
      }
      if (!menu || (!item && labels.length > 0)) return
      return { menu: menu.id, ...(item && { item: item.id }) }
    })
    await this.#ask('act', { act: 'choose', ...act })
  }

  /** Clicks a notice, or one of its buttons. */
  async notice(title: string, button?: string): Promise<void> {
    const act = await this.#until(`a notice “${title}”`, async () => {
      const notice = (await this.read()).notices.find((one) => one.title === title)
      return notice && { notice: notice.id, action: button ? notice.actions.indexOf(button) : ('click' as const) }
    })
    await this.#ask('act', { act: 'notice', ...act })
  }

  /** Clicks the application's tray icon, or opens its menu. */
  async tray(action: 'click' | 'menu'): Promise<void> {
    const tray = await this.#until('an icon in the tray', async () => (await this.read()).trays[0])
    await this.#ask('act', { act: 'tray', tray: tray.id, action })
  }

  /** Presses a button in the frame of the front window. */
  async frame(act: 'close' | 'minimize' | 'maximize' | 'restore'): Promise<void> {
    const window = await this.#until('a window in front', async () =>
      (await this.read()).windows.find((one) => one.focused),
    )
    await this.#ask('act', { act, window: window.id })
  }

  /** Gives a window a new position and size, as a drag does. */
  async place(window: number, bounds: Rect): Promise<void> {
    await this.#ask('act', { act: 'place', window, bounds })
  }

  /** Actions of the system, not of the person in the application. */
  readonly system = {
    /** Starts the program a second time, with a link or switches. Resolves with the exit code of that start. */
    launch: (...args: string[]): Promise<number> =>
      new Promise((resolve) => {
        launch({ ...this.#options, args }, 'ignore').once('close', (code) => resolve(code ?? 1))
      }),
    /** Opens a window of another program that shows a picture, below the application's windows. */
    openOther: (title: string, file: string, bounds: Rect) => this.#ask('openOther', title, file, bounds),
    /** Copies data as another program does, also in formats that no page can write. */
    copy: (formats: Readonly<Record<string, string | Buffer>>) =>
      this.#ask(
        'copy',
        Object.fromEntries(Object.entries(formats).map(([type, data]) => [type, Buffer.from(data).toString('base64')])),
      ),
    openUrl: (url: string) => this.#ask('openUrl', url),
    openFile: (path: string) => this.#ask('openFile', path),
    network: (online: boolean) => this.#ask('network', online),
    darkMode: (dark: boolean) => this.#ask('colours', dark),
    sleep: () => this.#ask('sleep'),
    wake: () => this.#ask('wake'),
    /** Kills the process of a page, as a lack of memory would. */
    crash: (contents: number) => this.#ask('crash', contents),
    /** Presses a global shortcut. Resolves with false when the application has not registered it. */
    shortcut: (accelerator: string) => this.#ask('shortcut', accelerator),
    /** Makes the system refuse a feature, or accept it again. The names are those of `refused` in the options. */
    refuse: (name: string, on = true) => this.#ask('refuse', name, on),
  }

  /** Calls a function that the story's own main file exports, for actions that are impossible from outside. */
  call(name: string, ...args: unknown[]): Promise<unknown> {
    return this.#send('call', [name, args])
  }

  /** Takes a picture of the whole screen, as PNG. */
  async picture(file?: string): Promise<Buffer> {
    const picture = Buffer.from(await this.#ask('picture'))
    if (file) writeFileSync(file, picture)
    return picture
  }

  /** Returns the address that shows the application in a browser on this machine. Rejects if the application ends. */
  async address(): Promise<string> {
    const address = (await this.#send('address', [])) as string
    this.#address = address
    return address
  }

  /**
   * Quits as a person does: with the keyboard, or by closing the windows if that has no effect. If the application asks
   * a question first, the story answers it. Resolves with the exit code.
   */
  async quit(): Promise<number> {
    await this.key('Ctrl+Q')
    await Promise.race([this.ended, wait(KEY_HEARD_MS, undefined, { ref: false })])
    const { windows, questions } = await this.read().catch(() => ({ windows: [], questions: [] }))
    for (const { id } of questions.length === 0 ? windows : []) {
      await this.#ask('act', { act: 'close', window: id }).catch(() => undefined)
    }
    return this.ended
  }

  /** Stops the application in any state, by force if necessary. */
  async kill(): Promise<void> {
    if (this.#code !== undefined) return
    this.#killed = true
    const { questions } = await this.read().catch(() => ({ questions: [] }))
    for (const { id, kind } of questions) if (kind === 'error') await this.#ask('act', { act: 'answer', question: id })
    this.#child.kill('SIGTERM')
    const timer = setTimeout(() => this.#child.kill('SIGKILL'), KILL_AFTER_MS)
    await this.ended
    clearTimeout(timer)
  }
}

/** Converts a place in the page to a place in its window. The two differ if the page is zoomed. */
function placeOf({ view, pageWidth }: Placed, { x, y }: { x: number; y: number }): { x: number; y: number } {
  const zoom = view.bounds.width / pageWidth
  return { x: Math.round(view.bounds.x + x * zoom), y: Math.round(view.bounds.y + y * zoom) }
}

function covers({ x, y, width, height }: Rect, pointX: number, pointY: number): boolean {
  return pointX >= x && pointX < x + width && pointY >= y && pointY < y + height
}

/** Returns true when one opaque view covers the whole view, so that the person can't see it. */
function isCovered(view: DeskView, { views }: DeskWindow): boolean {
  const { x, y, width, height } = view.bounds
  return views
    .slice(views.indexOf(view) + 1)
    .filter((other) => other.visible && !other.transparent)
    .some(({ bounds }) => covers(bounds, x, y) && covers(bounds, x + width - 1, y + height - 1))
}

/** Returns the views of the same window that cover the middle of the element. */
function viewsOver(found: Placed): DeskView[] {
  const { x, y } = placeOf(found, found)
  const { views } = found.window
  return views
    .slice(views.findIndex(({ contents }) => contents === found.view.contents) + 1)
    .filter(({ visible, bounds }) => visible && covers(bounds, x, y))
}

function isBehind(found: Placed, windows: readonly DeskWindow[]): boolean {
  const place = placeOf(found, found)
  const x = place.x + found.window.bounds.x + found.window.content.x
  const y = place.y + found.window.bounds.y + found.window.content.y
  const above = windows.slice(windows.findIndex(({ id }) => id === found.window.id) + 1)
  return above.some((window) => window.visible && window.state !== 'minimized' && covers(window.bounds, x, y))
}

const isHidden = (found: Placed) => viewsOver(found).some((view) => !view.transparent)
/** True when no other view is above the element. A view gets the clicks in its whole area, even where it is empty. */
const isOnTop = (found: Placed) => viewsOver(found).length === 0

function launch(
  { main = join(root, 'dist', 'main', 'index.js'), args = [], env, config, refused }: StartOptions,
  channel: 'ipc' | 'ignore',
): ChildProcess {
  return spawn(process.execPath, [join(import.meta.dirname, 'launch.ts'), main, ...args], {
    cwd: root,
    stdio: ['ignore', 'pipe', 'pipe', channel],
    serialization: 'advanced',
    env: {
      ...process.env,
      ...(config && { XDG_CONFIG_HOME: config }),
      ...(refused && { ELECTRON_RUNTIME_REFUSES: refused.join(',') }),
      ...env,
    },
  })
}

/** Starts the application for one test, and ends it with the test. A failed test leaves a picture and the log. */
export async function start(t: TestContext, options: StartOptions = {}): Promise<Running> {
  const config = options.config ?? mkdtempSync(join(tmpdir(), 'kivo-story-'))
  const running = new Running({ ...options, config })
  t.after(async () => {
    // The types of Node.js lack `passed`.
    if (!(t as TestContext & { passed: boolean }).passed) await keepTraces(t, running)
    await running.kill()
    if (!options.config) rmSync(config, { recursive: true, force: true })
  })
  await running.begin()
  return running
}

async function keepTraces(t: TestContext, running: Running): Promise<void> {
  const folder = join(root, '.test-output')
  mkdirSync(folder, { recursive: true })
  const file = join(folder, t.name.replace(/[^\p{L}\p{N}]+/gu, '-').slice(0, 80))
  await running.picture(`${file}.png`).catch(() => undefined)
  writeFileSync(`${file}.log`, running.log)
  t.diagnostic(`Picture and log: ${file}.png, ${file}.log`)
}
