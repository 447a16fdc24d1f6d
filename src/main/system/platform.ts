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

/** The window for a box to belong to, if it can be seen. On a Mac, a box over a hidden window is as hidden. */
function seen(window: BaseWindow | undefined): BaseWindow | undefined {
  if (!window || window.isDestroyed() || !(window.isVisible() || window.isMinimized())) return undefined
  if (window.isMinimized()) window.restore()
  return window
}

let tellNotOpened: (target: string) => void = () => {}

/** What the application asks of the platform by a plain call. A test gives the record its own. */
export const platform = {
  globalShortcut,
  clipboard,
  decodePicture: (bytes: Buffer) => nativeImage.createFromBuffer(bytes),
  quit: () => app.quit(),

  /** The one of our windows that has the keyboard. */
  focusedWindow: (): BaseWindow | undefined => BaseWindow.getFocusedWindow() ?? undefined,
  /** The address that a page shows; "" when it is gone. */
  addressOf: (page: number): string => webContents.fromId(page)?.getURL() ?? '',
  /** Whether what the person types now goes to that page. */
  hasKeyboard: (page: number): boolean => webContents.fromId(page)?.isFocused() ?? false,
  /** The window that the platform made around a page. Main windows and the quick window lay their pages out themselves. */
  windowAround: (page: number): BaseWindow | undefined => {
    const contents = webContents.fromId(page)
    return (contents && BrowserWindow.fromWebContents(contents)) ?? undefined
  },
  /** Tells a page something, as long as what it shows is meant. One that is just going may throw, and needs to hear nothing. */
  send(page: number, channel: string, payload?: unknown, isMeant: (address: string) => boolean = () => true): void {
    try {
      const contents = webContents.fromId(page)
      if (contents && !contents.isDestroyed() && isMeant(contents.getURL())) contents.send(channel, payload)
    } catch {}
  },

  /** Opens a file with the program that the person has for it. Gives why not, or "". */
  openPath: (path: string) => shell.openPath(path),
  /** Opens a file that the person asked for, and tells them when that fails. */
  async showFile(path: string): Promise<void> {
    const problem = await shell.openPath(path)
    if (problem === '') return
    log.warn('ouverture du fichier en échec', problem)
    tellNotOpened(path)
  },
  systemVersion: () => process.getSystemVersion(),
  copyText: (text: string) => clipboard.writeText(text),
  /** Opens an address in the browser, or fails when there is none. Whoever calls it has judged the address. */
  openBrowser: (address: string) => shell.openExternal(address),
  /** Hands a web or mail address to the system; the one way for any other address to leave the application. */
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
  /** Calls it with each file or address that the person wanted to see and the system could not open. */
  onNotOpened(listener: (target: string) => void): void {
    tellNotOpened = listener
  },

  /** Shows the question over that window, or free when the window is gone, and answers with the place of the button. */
  async showQuestion(parent: BaseWindow | undefined, question: NativeQuestion): Promise<number> {
    const over = seen(parent)
    return (await (over ? dialog.showMessageBox(over, question) : dialog.showMessageBox(question))).response
  },

  /** Has the person choose a folder, which they may also make there. */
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

  /** Whether pictures of the screen show what other programs draw: on a Mac the person decides that in the system's settings. */
  seesScreen: () => process.platform !== 'darwin' || systemPreferences.getMediaAccessStatus('screen') === 'granted',
  /** Lets the system know that the application wants to see the screen. What it gives does not matter. */
  askForScreen: () =>
    desktopCapturer.getSources({ types: ['screen'], thumbnailSize: { width: 1, height: 1 } }).then(
      () => {},
      () => {},
    ),
  /** On a Mac, an installed application that runs from elsewhere than its folder of applications. */
  runsElsewhere: () => process.platform === 'darwin' && app.isPackaged && !app.isInApplicationsFolder(),
  moveToApplications: () => app.moveToApplicationsFolder(),
}

export type Platform = typeof platform
