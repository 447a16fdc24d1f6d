import type { Application } from '../application.ts'
import type { MainWindow } from '../windows/mainWindow.ts'

/** Brings the application forward and ends it, for menus, keys, pages and the system alike. */
export class Lifecycle {
  readonly #application: Application
  #quitting = false
  #nextStart: readonly string[] | undefined

  constructor(application: Application) {
    this.#application = application
  }

  /** True from the beginning of a quit on: no window hides or minimises any more instead of closing. */
  get quitting(): boolean {
    return this.#quitting
  }

  /** The window to act on now, or a new one; none while the application ends, which a new window would keep from ending. */
  mainWindow(): MainWindow | undefined {
    const { windows } = this.#application
    return this.#quitting ? undefined : (windows.current() ?? windows.open())
  }

  showMain(): void {
    this.mainWindow()?.showAndFocus()
  }

  /** Shows the main window, and each window that was closed while something went on in it. */
  showAll(): void {
    const main = this.mainWindow()
    main?.showAndFocus()
    if (!main) return
    for (const window of this.#application.windows.all) if (window.closedAway) window.showAndFocus()
  }

  /** From now on every window closes for good, without asking. */
  prepareQuit(): void {
    this.#quitting = true
    for (const window of this.#application.windows.all) window.prepareQuit()
  }

  /** What the application is to be started with once it has ended; nothing when it is to stay closed. */
  get nextStart(): readonly string[] | undefined {
    return this.#nextStart
  }

  /** Has the application start once more when it has ended. One link, folder or task can wait for that: the last one. */
  startAgain(args: readonly string[] = []): void {
    if (args.length > 0 || !this.#nextStart) this.#nextStart = args
  }

  async quit(): Promise<void> {
    const { leave, platform } = this.#application
    if (!(await leave.confirmLeave('quit'))) return
    this.prepareQuit()
    platform.quit()
  }

  async installUpdate(): Promise<void> {
    // The menu entry stays there while the agents end, and a second choice would start the setup program twice.
    if (this.#quitting) return
    const { leave, updater } = this.#application
    if (updater.readyVersion && (await leave.confirmLeave('update'))) updater.install()
  }
}
