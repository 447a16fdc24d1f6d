import type { Application } from '../application.ts'
import type { MainWindow } from '../windows/mainWindow.ts'

/** Shows and quits the application, for menus, keys, pages and the system. */
export class Lifecycle {
  readonly #application: Application
  #quitting = false
  #nextStart: readonly string[] | undefined

  constructor(application: Application) {
    this.#application = application
  }

  /** True from the start of a quit. Windows then close instead of being hidden or minimised. */
  get quitting(): boolean {
    return this.#quitting
  }

  /** Returns the window to act on, or opens one. Undefined during a quit, because a new window would block it. */
  mainWindow(): MainWindow | undefined {
    const { windows } = this.#application
    return this.#quitting ? undefined : (windows.current() ?? windows.open())
  }

  showMain(): void {
    this.mainWindow()?.showAndFocus()
  }

  /** Shows the main window, and each hidden window whose page goes on running. */
  showAll(): void {
    const main = this.mainWindow()
    if (!main) return
    for (const window of this.#application.windows.all) if (window.closedAway) window.showAndFocus()
    // The last window shown gets the keyboard.
    main.showAndFocus()
  }

  /** Makes every window close without asking the person. */
  prepareQuit(): void {
    this.#quitting = true
    for (const window of this.#application.windows.all) window.prepareQuit()
  }

  /** The arguments with which the application starts again after it has quit. Undefined if it must not start again. */
  get nextStart(): readonly string[] | undefined {
    return this.#nextStart
  }

  /** Starts the application again after it has quit. Only the last link, folder or task is kept as arguments. */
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
    // The menu entry stays active while the agents stop. A second click would start the setup program twice.
    if (this.#quitting) return
    const { leave, updater } = this.#application
    if (updater.readyVersion && (await leave.confirmLeave('update'))) updater.install()
  }
}
