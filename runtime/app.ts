import { EventEmitter } from 'node:events'
import { existsSync, readFileSync } from 'node:fs'
import { homedir, tmpdir } from 'node:os'
import { dirname, isAbsolute, join } from 'node:path'
import type { RelaunchOptions } from 'electron'
import { browser } from './chromium/browser.ts'
import { addToDesk, isWatched } from './desk-host.ts'
import { errorsRead } from './dialog.ts'
import { later, raise } from './events.ts'
import { releaseLock, type SecondStart, takeLock } from './instance.ts'
import { planRelaunch, relaunch } from './relaunch.ts'
import { configFolder, isPackaged, systemLanguages } from './system.ts'
import { defaultUserAgent, setDefaultUserAgent } from './user-agent.ts'

/** The methods of a window that the quit sequence uses. */
interface Closable {
  close(): void
  destroy(): void
}

const XDG: Record<string, [key: string, folder: string]> = {
  desktop: ['XDG_DESKTOP_DIR', 'Desktop'],
  documents: ['XDG_DOCUMENTS_DIR', 'Documents'],
  downloads: ['XDG_DOWNLOAD_DIR', 'Downloads'],
  music: ['XDG_MUSIC_DIR', 'Music'],
  pictures: ['XDG_PICTURES_DIR', 'Pictures'],
  videos: ['XDG_VIDEOS_DIR', 'Videos'],
}

/** Returns one of the person's folders, as the settings of their desktop name it. */
function userFolder(key: string, usual: string): string {
  const file = join(configFolder(), 'user-dirs.dirs')
  const named = existsSync(file) ? new RegExp(`^${key}="(.*)"`, 'm').exec(readFileSync(file, 'utf8'))?.[1] : undefined
  return named?.replace('$HOME', homedir()) ?? join(homedir(), usual)
}

/** Returns the application's folder: the nearest one above its main file that contains a `package.json`. */
function findRoot(file: string): string {
  for (let folder = dirname(file); folder !== dirname(folder); folder = dirname(folder)) {
    if (existsSync(join(folder, 'package.json'))) return folder
  }
  return dirname(file)
}

class App extends EventEmitter {
  #main = ''
  #root = process.cwd()
  #name = 'Electron'
  #version = '0.0.0'
  #ready = false
  #accessible = false
  #quitting = false
  #over = false
  #exitCode = 0
  readonly #whenReady = Promise.withResolvers<void>()
  readonly #paths = new Map<string, string>()
  readonly #windows = new Set<Closable>()
  /** Second starts that came before this instance was ready. */
  readonly #early: SecondStart[] = []

  /** Reads the application's name and version. Called before the main file runs. */
  begin(mainFile: string): void {
    this.#main = mainFile
    this.#root = findRoot(mainFile)
    const file = join(this.#root, 'package.json')
    if (!existsSync(file)) return
    const { productName, name, version } = JSON.parse(readFileSync(file, 'utf8'))
    this.#name = productName ?? name ?? this.#name
    this.#version = version ?? this.#version
  }

  /**
   * Starts the browser and raises `ready`. Called when the main file has run to its end. An application that quits
   * before that needs no browser.
   */
  becomeReady(startBrowser: () => void): void {
    if (this.#over || this.#quitting) return
    startBrowser()
    this.#ready = true
    raise(this, 'ready', {}, {})
    this.#whenReady.resolve()
    later(() => {
      for (const start of this.#early.splice(0)) this.#tellSecond(start)
    })
  }

  isReady(): boolean {
    return this.#ready
  }

  whenReady(): Promise<void> {
    return this.#whenReady.promise
  }

  get isPackaged(): boolean {
    return isPackaged()
  }

  /** No screen reader reaches the pages of this runtime. As in Electron, the application can set the value itself. */
  get accessibilitySupportEnabled(): boolean {
    return this.#accessible
  }

  set accessibilitySupportEnabled(on: boolean) {
    this.#accessible = on
    raise(this, 'accessibility-support-changed', {}, on)
  }

  getName(): string {
    return this.#name
  }

  getVersion(): string {
    return this.#version
  }

  /** Always empty, because Chromium doesn't report its processes. */
  getAppMetrics(): { pid: number; type: string }[] {
    return []
  }

  getAppPath(): string {
    return this.#root
  }

  get userAgentFallback(): string {
    return defaultUserAgent()
  }

  set userAgentFallback(userAgent: string) {
    setDefaultUserAgent(userAgent)
  }

  focus(): void {
    // Only macOS can focus the application itself. On other systems, its windows are focused.
  }

  getLoginItemSettings(): { openAtLogin: boolean; wasOpenedAtLogin: boolean } {
    // Linux has no list of login items. To start at login, a program writes a file.
    return { openAtLogin: false, wasOpenedAtLogin: false }
  }

  /** Always false, because no launcher here could show the badge. */
  setBadgeCount(_count?: number): boolean {
    return false
  }

  /** Always false, because the system opens links only with installed programs, and this one is not installed. */
  setAsDefaultProtocolClient(_protocol: string, _path?: string, _args?: string[]): boolean {
    return false
  }

  getPreferredSystemLanguages(): string[] {
    return systemLanguages()
  }

  getLocale(): string {
    return systemLanguages()[0] ?? 'en-US'
  }

  getPath(name: string): string {
    const set = this.#paths.get(name)
    if (set) return set
    if (name === 'home') return homedir()
    if (name === 'appData') return configFolder()
    if (name === 'userData') return join(this.getPath('appData'), this.#name)
    if (name === 'sessionData') return this.getPath('userData')
    if (name === 'logs') return join(this.getPath('userData'), 'logs')
    if (name === 'temp') return tmpdir()
    if (name === 'exe') return process.execPath
    const xdg = XDG[name]
    if (!xdg) throw new Error(`Failed to get '${name}' path`)
    return userFolder(...xdg)
  }

  setPath(name: string, path: string): void {
    if (!isAbsolute(path)) throw new Error('Path must be absolute')
    if (!existsSync(path)) throw new Error(`Failed to set path: ${path} does not exist`)
    this.getPath(name)
    this.#paths.set(name, path)
  }

  setAppUserModelId(_id: string): void {
    // Only the taskbar of Windows uses this id.
  }

  enableSandbox(): void {
    // The browser sets up its own sandbox. Electron would remove this switch too late and show no page, so it is an
    // error.
    if (process.argv.includes('--no-sandbox')) throw new Error('The sandbox was closed before it was asked for')
  }

  requestSingleInstanceLock(data: unknown = null): boolean {
    const start = { argv: process.argv, cwd: process.cwd(), data }
    return takeLock(this.getPath('userData'), start, (second) => {
      if (this.#ready) this.#tellSecond(second)
      else this.#early.push(second)
    })
  }

  releaseSingleInstanceLock(): void {
    releaseLock(this.getPath('userData'))
  }

  #tellSecond({ argv, cwd, data }: SecondStart): void {
    raise(this, 'second-instance', {}, argv, cwd, data)
  }

  /** Windows call these functions when they open, when they have closed, and when one refuses to close. */
  readonly windows = {
    opened: (window: Closable): void => {
      this.#windows.add(window)
    },
    gone: (window: Closable): void => {
      if (!this.#windows.delete(window) || this.#windows.size > 0 || this.#over) return
      if (this.#quitting) this.#leave()
      else if (!this.emit('window-all-closed')) this.quit()
    },
    stays: (): void => {
      this.#quitting = false
    },
  }

  /** Quits. Asks the application, then each window, then the application again, and each of them can prevent it. */
  quit(): void {
    if (this.#quitting || this.#over) return
    if (raise(this, 'before-quit')) return
    this.#quitting = true
    if (this.#windows.size === 0) this.#leave()
    for (const window of [...this.#windows]) window.close()
  }

  #leave(): void {
    later(() => {
      const stays = raise(this, 'will-quit')
      // If a listener or its promise calls `quit()` again at this moment, the call is ignored, because this quit has
      // not ended.
      later(() => {
        if (stays) this.#quitting = false
        else this.#end()
      })
    })
  }

  /** Starts the application again when this instance has ended for any reason. Does not end it. */
  relaunch(options?: RelaunchOptions): void {
    planRelaunch(this.#main, options)
  }

  /** Exits without asking the application or its windows. */
  exit(code = 0): void {
    this.#exitCode = code
    this.#over = true
    for (const window of [...this.#windows]) window.destroy()
    later(() => this.#end())
  }

  #endProcess(): void {
    try {
      process.exit(this.#exitCode)
    } catch (error) {
      // A listener of `exit` threw an error. The second call runs no listeners.
      console.error(error)
      process.exit(1)
    }
  }

  #end(): void {
    this.#over = true
    raise(this, 'quit', {}, this.#exitCode)
    releaseLock(this.getPath('userData'))
    // If the person has the desk open, an error box stays until they have closed it.
    const read = isWatched() ? errorsRead() : Promise.resolve()
    read
      .then(() => browser.close())
      .then(relaunch)
      .finally(() => this.#endProcess())
  }
}

export const app = new App()

addToDesk({
  state: () => ({}),
  act(act) {
    if (act.act === 'open') for (const file of act.files) raise(app, 'open-file', {}, file)
  },
})
