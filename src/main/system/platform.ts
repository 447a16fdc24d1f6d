import {
  app,
  BaseWindow,
  BrowserWindow,
  clipboard,
  desktopCapturer,
  dialog,
  globalShortcut,
  Menu,
  type MenuItemConstructorOptions,
  nativeImage,
  type OpenDialogOptions,
  shell,
  systemPreferences,
  webContents,
} from 'electron'

import { externalUrl } from '../../shared/site/urls.ts'
import { log, safeUrl } from '../core/log.ts'
import type { NativeQuestion } from '../core/native.ts'

/**
 * Returns the window if a box can appear over it, and restores a minimised one. On macOS, a hidden window would also
 * hide the box.
 */
function seen(window: BaseWindow | undefined): BaseWindow | undefined {
  if (!window || window.isDestroyed() || !(window.isVisible() || window.isMinimized())) return undefined
  if (window.isMinimized()) window.restore()
  return window
}

let tellNotOpened: (target: string) => void = () => {}

/** The functions of Electron that components call directly. A test passes its own record. */
export const platform = {
  globalShortcut,
  clipboard,
  decodePicture: (bytes: Buffer) => nativeImage.createFromBuffer(bytes),
  quit: () => app.quit(),

  /** Returns the application's focused window. */
  focusedWindow: (): BaseWindow | undefined => BaseWindow.getFocusedWindow() ?? undefined,
  /** Returns the address that a page shows, or an empty text when the page is closed. */
  addressOf: (page: number): string => webContents.fromId(page)?.getURL() ?? '',
  /** Returns true when that page has the keyboard focus. */
  hasKeyboard: (page: number): boolean => webContents.fromId(page)?.isFocused() ?? false,
  /** Returns the `BrowserWindow` of a page. Pages of main windows and of the quick window have none. */
  windowAround: (page: number): BaseWindow | undefined => {
    const contents = webContents.fromId(page)
    return (contents && BrowserWindow.fromWebContents(contents)) ?? undefined
  },
  /** Sends a message to a page if `isMeant` accepts its address. Ignores errors, because the page may be closing. */
  send(page: number, channel: string, payload?: unknown, isMeant: (address: string) => boolean = () => true): void {
    try {
      const contents = webContents.fromId(page)
      if (contents && !contents.isDestroyed() && isMeant(contents.getURL())) contents.send(channel, payload)
    } catch {}
  },

  /** Opens a file with the person's program for it. Returns an error message, or an empty text. */
  openPath: (path: string) => shell.openPath(path),
  /** Opens a file that the person asked for, and notifies them if that fails. */
  async showFile(path: string): Promise<void> {
    const problem = await shell.openPath(path)
    if (problem === '') return
    log.warn('ouverture du fichier en échec', problem)
    tellNotOpened(path)
  },
  systemVersion: () => process.getSystemVersion(),
  copyText: (text: string) => clipboard.writeText(text),
  /** Opens an address in the browser, or rejects. The caller must have checked the address. */
  openBrowser: (address: string) => shell.openExternal(address),
  /** Opens a web or mail address outside of the application, and refuses any other one. */
  openExternal(address: string): void {
    const url = externalUrl(address)
    if (!url) {
      log.warn('lien externe refusé', safeUrl(address))
      return
    }
    shell.openExternal(url).catch((error) => {
      log.warn('ouverture du navigateur en échec', error)
      tellNotOpened(url)
    })
  },
  /** Sets the callback for files and addresses that the person wanted to see and the system could not open. */
  onNotOpened(listener: (target: string) => void): void {
    tellNotOpened = listener
  },

  /** Shows the question over that window, or alone if it can't be seen. Returns the index of the pressed button. */
  async showQuestion(parent: BaseWindow | undefined, question: NativeQuestion): Promise<number> {
    const over = seen(parent)
    return (await (over ? dialog.showMessageBox(over, question) : dialog.showMessageBox(question))).response
  },

  /** Lets the person choose a folder, or create one. */
  async chooseFolder(
    parent: BaseWindow | undefined,
    texts: Pick<OpenDialogOptions, 'title' | 'buttonLabel'>,
  ): Promise<string | undefined> {
    const options: OpenDialogOptions = { ...texts, properties: ['openDirectory', 'createDirectory'] }
    const over = seen(parent)
    const { canceled, filePaths } = await (over ? dialog.showOpenDialog(over, options) : dialog.showOpenDialog(options))
    return canceled ? undefined : filePaths[0]
  },

  popUpMenu(
    window: BaseWindow,
    at: { x: number; y: number },
    entries: MenuItemConstructorOptions[],
    onClosed: () => void,
  ) {
    Menu.buildFromTemplate(entries).popup({ window, ...at, callback: onClosed })
  },

  /** Returns true when captures show other programs. On macOS the person allows that in the system's settings. */
  seesScreen: () => process.platform !== 'darwin' || systemPreferences.getMediaAccessStatus('screen') === 'granted',
  /** Requests a capture, so that the system knows that the application needs the permission. The result is ignored. */
  askForScreen: () =>
    desktopCapturer.getSources({ types: ['screen'], thumbnailSize: { width: 1, height: 1 } }).then(
      () => {},
      () => {},
    ),
  /** Returns true when the installed application runs outside of the Applications folder on macOS. */
  runsElsewhere: () => process.platform === 'darwin' && app.isPackaged && !app.isInApplicationsFolder(),
  moveToApplications: () => app.moveToApplicationsFolder(),
}

export type Platform = typeof platform
