import type { SettingKey, Settings } from '../../shared/core/settings.ts'
import type { Lang } from '../../shared/texts/language.ts'

/** The actions of all menu items. */
export interface MenuActions {
  showMain(): void
  newChat(): void
  newWindow(): void
  reload(): void
  zoom(direction: -1 | 0 | 1): void
  toggleFullscreen(): void
  devtools(): void
  back(): void
  forward(): void
  closeWindow(): void
  quit(): void
  about(): void
  helpCenter(): void
  whatsNew(): void
  shortcuts(): void
  contact(): void
  allSettings(): void
  setSetting(key: SettingKey, value: unknown): void
  manageTrusted(): void
  openFolder(): void
  openRecentFolder(path: string): void
  forgetRecentFolder(path: string): void
  clearRecentFolders(): void
  removeExplorerMenu(): void
  quickWindow(): void
  capture(): void
  meeting(): void
  clipboard(): void
  dictate(): void
  stopRecording(): void
  stopRemote(): void
  welcome(): void
  checkUpdates(): void
  installUpdate(): void
}

/** What the menus show, as it was when they were built. The actions use the state at the time of the click. */
export interface MenuContext {
  readonly lang: Lang
  readonly platform: NodeJS.Platform
  readonly settings: Settings
  readonly devtools: boolean
  /** The version of a ready update that was announced to the person. */
  readonly updateReady: string | undefined
  readonly updatesAvailable: boolean
  /** The most recently opened folder comes first. */
  readonly recentFolders: readonly string[]
  /** The recent folders in which an agent is working. */
  readonly busyFolders: readonly string[]
  readonly explorerMenuOn: boolean
  readonly actions: MenuActions
}
