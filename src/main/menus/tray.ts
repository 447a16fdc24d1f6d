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
  /** The file of the icon. */
  readonly icon: string
  context(): MenuContext
  /** What other features add to its menu, a group each. */
  more(): MenuItemConstructorOptions[][]
  /** Whether the desktop shows such icons: on Linux one can be made where nobody sees it. */
  isShown(): Promise<boolean>
}

const isMac = process.platform === 'darwin'
/** A desktop that has just started shows icons a moment later; others get a place for them at any time. */
const LOOK_AGAIN_MS = [1000, 2000, 5000, 10_000]
const LOOK_LATER_MS = 5 * 60_000

/**
 * The application's icon beside the clock, by which it stays at hand when its windows are closed. Without such a place its
 * setters only note their state.
 */
export class AppTray {
  readonly #deps: AppTrayDeps
  readonly #state: TrayState = { badge: 0, activity: null, recording: null, remote: '', watched: false }
  #tray: Tray | undefined
  #seen = process.platform !== 'linux'
  /** The folders that its menu calls busy. */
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

  /** Looks whether the icon is to be seen; in doubt it counts as unseen, and a closed window ends the application. */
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

  /** It was made, whether or not the desktop shows it. */
  get exists(): boolean {
    return this.#tray !== undefined && !this.#tray.isDestroyed()
  }

  /** The person can bring the application back by it. */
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

  setWatched(watched: boolean): void {
    if (this.#state.watched === watched) return
    this.#state.watched = watched
    this.rebuild()
  }

  /** `dotted` is the icon with a red dot. */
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
