import type { SettingKey, Settings } from '../../shared/core/settings.ts'
import type { Lang } from '../../shared/texts/language.ts'

/** What the entries of all menus do. */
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

/** What the menus show, as it is when they are made. Their actions act on what is there when they are chosen. */
export interface MenuContext {
  readonly lang: Lang
  readonly platform: NodeJS.Platform
  readonly settings: Settings
  readonly devtools: boolean
  /** The version of an update that the person was told of. */
  readonly updateReady: string | undefined
  readonly updatesAvailable: boolean
  /** The one opened last first. */
  readonly recentFolders: readonly string[]
  /** Where the agent works now. */
  readonly busyFolders: readonly string[]
  readonly explorerMenuOn: boolean
  readonly actions: MenuActions
}
