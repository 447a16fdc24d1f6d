import { type BaseWindow, Menu } from 'electron'
import { buildAppMenu } from './appMenu.ts'
import type { MenuContext } from './menuContext.ts'

/** Shows the application's menu as the menu bar of macOS or as a pop-up. */
export const appMenu = {
  /** The folders that the macOS menu bar shows as busy. */
  busyFolders: [] as readonly string[],
  /** Replaces the macOS menu bar. */
  set(context: MenuContext): void {
    this.busyFolders = context.busyFolders
    Menu.setApplicationMenu(Menu.buildFromTemplate(buildAppMenu(context)))
  },
  popUp: (context: MenuContext, window: BaseWindow, at: { x: number; y: number }, onClosed: () => void): void =>
    Menu.buildFromTemplate(buildAppMenu(context)).popup({ window, ...at, callback: onClosed }),
}
