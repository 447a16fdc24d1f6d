import { existsSync } from 'node:fs'
import { dirname, join } from 'node:path'
import { setTimeout as wait } from 'node:timers/promises'

import { CONTACT_EMAIL, HELP_URL, PRODUCT_NAME, WHATS_NEW_URL } from '../../shared/config.ts'
import { platformName } from '../../shared/core/desktopSettings.ts'
import { t } from '../../shared/texts/messages.ts'
import type { Application } from '../application.ts'
import { log } from '../core/log.ts'
import { noticeOptions } from '../core/native.ts'
import { shortcutLines } from './shortcutLines.ts'

/**
 * The licence files that Electron ships, Chromium's first. They lie beside the program, on macOS in its resources. In a
 * package, Electron's own file has another name.
 */
const LICENSES = ['LICENSES.chromium.html', 'LICENSE.electron.txt', 'LICENSE']
const ASK_PAGE_MS = 1000
/** A script that asks the site to show its own list of shortcuts. Its result is true if the site did. */
const ASK_PAGE = "!window.dispatchEvent(new Event('kivoai-desktop-shortcuts', {cancelable: true}))"

/** The "About" window and the help that the application offers. */
export class About {
  readonly #application: Application
  #copies = 0

  constructor(application: Application) {
    this.#application = application
  }

  open(): void {
    this.#application.aboutWindow.open()
  }

  /** Returns the versions that the person should include in a request for help. */
  info(): string {
    const { context, platform } = this.#application
    const { electron = '', chrome = '' } = process.versions
    return [
      `${PRODUCT_NAME} ${context.appVersion}`,
      t(context.lang, 'about.engine', { electron, chrome }),
      `${platformName(process.platform)} ${platform.systemVersion()} ${process.arch}`,
    ].join('\n')
  }

  get copies(): number {
    return this.#copies
  }

  /** Copies the version information. The new count makes the page confirm the copy. */
  async #copyInfo(): Promise<void> {
    const { aboutWindow, platform } = this.#application
    try {
      await platform.copyText(this.info())
      this.#copies += 1
      aboutWindow.push()
    } catch (error) {
      log.warn('informations non copiées', error)
    }
  }

  contact(): void {
    const { context, platform } = this.#application
    const subject = encodeURIComponent(`${PRODUCT_NAME} ${context.appVersion}`)
    platform.openExternal(`mailto:${CONTACT_EMAIL}?subject=${subject}`)
  }

  async licenses(): Promise<void> {
    const { context, platform } = this.#application
    const folders = [dirname(process.execPath), process.resourcesPath]
    const shipped = LICENSES.flatMap((name) => folders.map((folder) => join(folder, name))).find(existsSync)
    const { licenses, ocrLicenses } = context.paths
    const files = [shipped, licenses, ocrLicenses].filter((file) => file !== undefined && existsSync(file))
    for (const file of files) if (file !== undefined) await platform.showFile(file)
    if (files.length === 0) platform.openExternal(HELP_URL)
  }

  /** Handles a click in the "About" window. */
  link(which: unknown): void {
    const { platform } = this.#application
    const acts: Record<string, () => unknown> = {
      help: () => platform.openExternal(HELP_URL),
      whatsNew: () => platform.openExternal(WHATS_NEW_URL),
      contact: () => this.contact(),
      licenses: () => this.licenses(),
      copy: () => this.#copyInfo(),
    }
    if (typeof which === 'string' && Object.hasOwn(acts, which)) acts[which]?.()
  }

  /** Shows the keyboard shortcuts: the site's own list if it has one, otherwise a list in a dialog. */
  async shortcuts(): Promise<void> {
    const { context, platform, windows } = this.#application
    const window = windows.current()
    if (window) {
      window.showAndFocus()
      const shown = window.site.webContents.mainFrame.executeJavaScript(ASK_PAGE, true).catch(() => false)
      if ((await Promise.race([shown, wait(ASK_PAGE_MS, false)])) === true) return
    }
    const { lang, settings } = context
    const lines = shortcutLines(settings.get(), lang, process.platform).join('\n')
    const notice = noticeOptions(t(lang, 'shortcuts.title'), lines, t(lang, 'common.ok'))
    await platform.showQuestion(window?.win, { ...notice, type: 'none' })
  }
}
