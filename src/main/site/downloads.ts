import { existsSync, mkdirSync } from 'node:fs'
import { basename, dirname, join } from 'node:path'
import { app, type BaseWindow, BrowserWindow, type DownloadItem, type Session, shell, type WebContents } from 'electron'

import { safeFilename, uniqueName } from '../../shared/documents/files.ts'
import type { Lang } from '../../shared/texts/language.ts'
import { t } from '../../shared/texts/messages.ts'
import { log } from '../core/log.ts'
import type { SettingsStore } from '../core/settingsStore.ts'
import { steadyNow } from '../core/steadyClock.ts'
import type { BackgroundWork } from '../system/background.ts'
import type { MainWindow } from '../windows/mainWindow.ts'
import type { WindowRegistry } from '../windows/registry.ts'
import { CODE_EXPORT_FILTERS, CodeExportDialogs, type CodeExportType, codeExportDownload } from './codeExport.ts'
import { giveName, keepExportType, markFromInternet, removeRest } from './downloadedFile.ts'
import { doneNotice, failedNotice } from './downloadNotice.ts'
import { isBlank } from './guards.ts'
import type { NotificationCenter } from './notifications.ts'

/** How long an interrupted download may wait. Chromium retries a few times at once, and then would wait forever. */
const GIVE_UP_MS = 15_000

export interface DownloadOptions {
  readonly lang: Lang
  readonly allowedOrigins: readonly string[]
  readonly settings: Pick<SettingsStore, 'get'>
  readonly notifications: Pick<NotificationCenter, 'notice'>
  readonly windows: Pick<WindowRegistry<MainWindow>, 'current'>
  /** Restores its progress on the taskbar button, which downloads use too. */
  readonly background: Pick<BackgroundWork, 'restoreBar'>
  /** Returns the main window or quick window that shows the page. */
  windowOf(contents: WebContents): BaseWindow | undefined
}

interface Download {
  readonly name: string
  readonly address: string
  readonly begunAt: number
  readonly window: BaseWindow | undefined
  /** The temporary file of a running download. Undefined when the person chooses the path. */
  readonly part: string | undefined
  readonly exportType: CodeExportType | undefined
  received: number
  total: number
  isWhole: boolean
}

/** Returns the downloads folder, or undefined if it can't be created, for example on a missing drive. */
function downloadsFolder(): string | undefined {
  try {
    const folder = app.getPath('downloads')
    mkdirSync(folder, { recursive: true })
    return folder
  } catch (error) {
    log.warn('téléchargement : dossier inutilisable', error)
    return undefined
  }
}

/** Saves the files that pages of the site download, under a safe name, and notifies the person. */
export class Downloads {
  readonly #options: DownloadOptions
  readonly #dialogs = new CodeExportDialogs()
  readonly #running = new Set<Download>()
  /** The windows whose taskbar button shows the progress of downloads. */
  readonly #withBar = new WeakSet<BaseWindow>()

  constructor(options: DownloadOptions) {
    this.#options = options
  }

  start(session: Session): void {
    session.on('will-download', (_event, item, contents) => this.#begin(item, contents))
    app.on('quit', () => {
      for (const { part, isWhole } of this.#running) if (part && !isWhole) removeRest(part)
    })
  }

  /** Must set the path or the dialog before it returns, because Electron ignores them later. */
  #begin(item: DownloadItem, contents: WebContents): void {
    const { lang, allowedOrigins, settings, windowOf, windows } = this.#options
    const usual = downloadsFolder()
    const folder = usual ?? app.getPath('home')
    const begunAt = Date.now()
    const address = item.getURL()
    const filename = item.getFilename()
    const name = this.#freeName(folder, safeFilename(filename))
    const exportType = this.#dialogs.allow(steadyNow())
      ? codeExportDownload({ url: address, page: contents.getURL(), filename }, allowedOrigins)?.type
      : undefined

    const defaultPath = join(folder, name)
    let part: string | undefined
    if (exportType) {
      this.#dialogs.opening(steadyNow())
      const filters = [CODE_EXPORT_FILTERS[exportType]]
      item.setSaveDialogOptions({ title: t(lang, 'download.exportTitle'), defaultPath, filters })
    } else if (!usual || settings.get().askWhereToSave) {
      item.setSaveDialogOptions({ title: t(lang, 'download.saveTitle'), defaultPath })
    } else {
      const partName = uniqueName(`${name}.part`, (one) => existsSync(join(folder, one)))
      part = join(folder, partName)
      item.setSavePath(part)
    }
    const window = windowOf(contents) ?? windows.current()?.win
    // A window that was opened only for this download is empty.
    const closeBlank = () => {
      if (!contents.isDestroyed() && !windowOf(contents) && isBlank(contents)) {
        BrowserWindow.fromWebContents(contents)?.close()
      }
    }
    const progress = { received: 0, total: 0, isWhole: false }
    this.#follow(item, closeBlank, { name, address, begunAt, window, part, exportType, ...progress })
  }

  /** Returns a free name. The final names of running downloads are taken, although their files don't exist yet. */
  #freeName(folder: string, wanted: string, self?: Download): string {
    const others = [...this.#running].filter((one) => one !== self).map(({ name }) => name.toLowerCase())
    return uniqueName(wanted, (name) => others.includes(name.toLowerCase()) || existsSync(join(folder, name)))
  }

  /** Follows a download to its end. `onPlaced` is called when the file has its path, and may be called again. */
  #follow(item: DownloadItem, onPlaced: () => void, download: Download): void {
    this.#running.add(download)
    let stalled: NodeJS.Timeout | undefined
    let gaveUp = false
    const giveUp = () => {
      gaveUp = true
      item.cancel()
    }
    const placed = () => {
      if (download.exportType) this.#dialogs.closed(steadyNow())
      onPlaced()
    }
    item.on('updated', (_event, state) => {
      clearTimeout(stalled)
      if (state === 'interrupted') stalled = setTimeout(giveUp, GIVE_UP_MS)
      if (item.getSavePath()) placed()
      // A new attempt starts at 0 bytes. The progress bar must not go back.
      download.received = Math.max(download.received, item.getReceivedBytes())
      download.total = item.getTotalBytes()
      this.#showProgress(download.window)
    })
    item.once('done', (_event, state) => {
      clearTimeout(stalled)
      placed()
      const wasCancelled = state === 'cancelled' && !gaveUp
      this.#end(download, item.getSavePath(), state === 'completed', wasCancelled).catch((error: unknown) => {
        log.warn('téléchargement : fin en échec', error)
      })
    })
  }

  async #end(download: Download, saved: string, isWhole: boolean, wasCancelled: boolean): Promise<void> {
    download.isWhole = isWhole
    const file = isWhole ? await this.#place(download, saved) : undefined
    this.#running.delete(download)
    this.#showProgress(download.window)
    if (!file && download.part) removeRest(download.part)
    else if (!file) removeRest(saved, download.begunAt)
    if (wasCancelled) return
    log.info('téléchargement', file ? 'terminé' : 'en échec')
    const { lang, notifications } = this.#options
    if (!file) {
      notifications.notice(failedNotice(lang, download.part || !saved ? download.name : basename(saved)))
      return
    }
    // The mark must be set before the person can open the file.
    await markFromInternet(file, download.address)
    notifications.notice(doneNotice(lang, file, shell))
  }

  /** Gives a finished download its final name. Resolves to undefined if the system refuses. */
  async #place(download: Download, saved: string): Promise<string | undefined> {
    const { part, name, exportType } = download
    if (exportType) return keepExportType(saved, exportType)
    if (!part) return saved
    const folder = dirname(part)
    return giveName(part, () => join(folder, this.#freeName(folder, name, download))).catch((error: unknown) => {
      log.warn('téléchargement : nom final refusé', error)
      return undefined
    })
  }

  /** Shows the combined progress of the window's downloads. Those of unknown size don't count. */
  #showProgress(window: BaseWindow | undefined): void {
    if (!window || window.isDestroyed()) return
    const known = [...this.#running].filter((one) => one.window === window && one.total > 0)
    const sum = (key: 'received' | 'total') => known.reduce((all, one) => all + one[key], 0)
    if (known.length > 0) {
      this.#withBar.add(window)
      window.setProgressBar(sum('received') / sum('total'))
    } else if (this.#withBar.delete(window)) {
      window.setProgressBar(-1)
      this.#options.background.restoreBar(window)
    }
  }
}
