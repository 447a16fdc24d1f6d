import { type BaseWindow, Menu } from 'electron'
import { buildAppMenu } from './appMenu.ts'
import type { MenuContext } from './menuContext.ts'

/** The application's menu in the places where the platform shows it. */
export const appMenu = {
  /** The folders that the bar of a Mac calls busy. */
  busyFolders: [] as readonly string[],
  /** The bar of a Mac. */
  set(context: MenuContext): void {
    this.busyFolders = context.busyFolders
    Menu.setApplicationMenu(Menu.buildFromTemplate(buildAppMenu(context)))
  },
  popUp: (context: MenuContext, window: BaseWindow, at: { x: number; y: number }, onClosed: () => void): void =>
    Menu.buildFromTemplate(buildAppMenu(context)).popup({ window, ...at, callback: onClosed }),
}
