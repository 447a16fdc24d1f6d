import { Menu, type MenuItemConstructorOptions, type NativeImage, nativeImage, Tray } from 'electron'

import type { RemoteIndicator } from '../../shared/agent/codeRemote.ts'
import type { Lang } from '../../shared/texts/language.ts'
import { t } from '../../shared/texts/messages.ts'
import type { RecordingLight } from '../../shared/windows/localPage.ts'
import { log } from '../core/log.ts'
import type { MenuContext } from './menuContext.ts'
import { type TrayState, trayMenu, trayTooltip } from './trayMenu.ts'

export interface AppTrayDeps {
  readonly lang: Lang
  /** The path of the icon file. */
  readonly icon: string
  context(): MenuContext
  /** Returns the menu items of other features, in groups. */
  more(): MenuItemConstructorOptions[][]
  /** Whether the desktop shows tray icons. On Linux an icon can be created that is never visible. */
  isShown(): Promise<boolean>
}

const isMac = process.platform === 'darwin'
/** The delays between checks whether the icon is visible. A desktop that has just started shows icons later. */
const LOOK_AGAIN_MS = [1000, 2000, 5000, 10_000]
const LOOK_LATER_MS = 5 * 60_000

/**
 * The application's tray icon. With it, the person can reopen the application after closing its windows. If there is no
 * icon, the setters only store their values.
 */
export class AppTray {
  readonly #deps: AppTrayDeps
  readonly #state: TrayState = { badge: 0, activity: null, recording: null, remote: '' }
  #tray: Tray | undefined
  #seen = process.platform !== 'linux'
  /** The folders that the tray's menu shows as busy. */
  busyFolders: readonly string[] = []

  constructor(deps: AppTrayDeps) {
    this.#deps = deps
  }

  create(): boolean {
    try {
      const tray = new Tray(this.#plainIcon())
      this.#tray = tray
      if (!isMac) tray.on('click', () => this.#deps.context().actions.showMain())
    } catch (error) {
      log.warn('icône de la zone de notification indisponible', error)
      return false
    }
    this.rebuild()
    if (!this.#seen) void this.#look()
    return true
  }

  /** Checks whether the icon is visible, and repeats that until it is. Until then, closing the last window quits. */
  async #look(time = 0): Promise<void> {
    this.#seen = await this.#deps.isShown().catch(() => false)
    if (this.#seen || !this.exists) return
    setTimeout(() => void this.#look(time + 1), LOOK_AGAIN_MS[time] ?? LOOK_LATER_MS).unref()
  }

  #plainIcon(): NativeImage {
    const image = nativeImage.createFromPath(this.#deps.icon)
    if (isMac) image.setTemplateImage(true)
    return image
  }

  /** Whether the icon was created. The desktop may still not show it. */
  get exists(): boolean {
    return this.#tray !== undefined && !this.#tray.isDestroyed()
  }

  /** Whether the person can see the icon and reopen the application with it. */
  get available(): boolean {
    return this.exists && this.#seen
  }

  rebuild(): void {
    const context = this.#deps.context()
    this.busyFolders = context.busyFolders
    if (!this.#tray || this.#tray.isDestroyed()) return
    this.#tray.setContextMenu(Menu.buildFromTemplate(trayMenu(context, this.#state, this.#deps.more())))
    this.#tellState()
  }

  #tellState(): void {
    if (this.#tray && !this.#tray.isDestroyed()) this.#tray.setToolTip(trayTooltip(this.#deps.lang, this.#state))
  }

  setBadge(count: number): void {
    if (this.#state.badge === count) return
    this.#state.badge = count
    this.#tellState()
  }

  setActivity(line: string | null): void {
    if (this.#state.activity === line) return
    this.#state.activity = line
    this.rebuild()
  }

  setRemote(state: RemoteIndicator['state']): void {
    if (this.#state.remote === state) return
    this.#state.remote = state
    this.rebuild()
  }

  /** Updates the icon and the menu for a recording. `dotted` is the icon with a red dot. */
  setRecording(light: RecordingLight | null, dotted: NativeImage | null): void {
    const before = this.#state.recording
    if (before === light) return
    this.#state.recording = light
    if ((before === null) !== (light === null)) this.#setLight(light !== null, dotted)
    this.rebuild()
  }

  #setLight(on: boolean, dotted: NativeImage | null): void {
    try {
      if (isMac) this.#tray?.setTitle(on ? `● ${t(this.#deps.lang, 'meeting.trayTitle')}` : '')
      else this.#tray?.setImage((on && dotted) || this.#plainIcon())
    } catch (error) {
      log.warn('voyant d’enregistrement non posé', error)
    }
  }

  destroy(): void {
    this.#tray?.destroy()
    this.#tray = undefined
  }
}
