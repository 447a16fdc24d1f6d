import { EventEmitter } from 'node:events'
import { copyFile, rename, rm } from 'node:fs/promises'
import { join } from 'node:path'
import type { BaseWindow, SaveDialogOptions } from 'electron'
import { app } from './app.ts'
import { browser } from './chromium/browser.ts'
import { pages } from './chromium/targets.ts'
import { dialog } from './dialog.ts'
import { raise, report } from './events.ts'
import { contentsOfPage, type WebContents } from './web-contents.ts'

interface Begun {
  guid: string
  frameId: string
  url: string
  suggestedFilename: string
}

interface Progress {
  guid: string
  totalBytes: number
  receivedBytes: number
  state: 'inProgress' | 'completed' | 'canceled'
  filePath?: string
}

const running = new Map<string, DownloadItem>()

/** A download. The browser stores the file under a temporary name until it is complete. */
export class DownloadItem extends EventEmitter {
  readonly #begun: Begun
  readonly #context: Promise<string | undefined>
  /** Resolves with the path of the complete file, or with an empty text if the download fails. */
  readonly #finished = Promise.withResolvers<string>()
  #dialog: SaveDialogOptions = {}
  #path = ''
  #received = 0
  #total = 0
  #cancelled = false

  constructor(begun: Begun, context: Promise<string | undefined>) {
    super()
    this.#begun = begun
    this.#context = context
  }

  getURL(): string {
    return this.#begun.url
  }

  getFilename(): string {
    return this.#begun.suggestedFilename
  }

  getReceivedBytes(): number {
    return this.#received
  }

  /** Returns 0 if the server doesn't report the size. */
  getTotalBytes(): number {
    return this.#total
  }

  /** Returns an empty text until the path was set or chosen. */
  getSavePath(): string {
    return this.#path
  }

  /** Sets the path. This must happen during `will-download`, because the person is asked afterwards. */
  setSavePath(path: string): void {
    this.#path = path
  }

  setSaveDialogOptions(options: SaveDialogOptions): void {
    this.#dialog = options
  }

  cancel(): void {
    this.#cancelled = true
    const { guid } = this.#begun
    this.#context.then((browserContextId) => browser.tell('Browser.cancelDownload', { guid, browserContextId }))
  }

  /** Handles a progress report of the browser. */
  hear({ state, receivedBytes, totalBytes, filePath = '' }: Progress): void {
    if (state !== 'inProgress') {
      running.delete(this.#begun.guid)
      this.#finished.resolve(state === 'completed' ? filePath : '')
      return
    }
    if (this.#cancelled) return
    this.#received = receivedBytes
    this.#total = totalBytes
    raise(this, 'updated', {}, 'progressing')
  }

  /** Asks for the path if none is set, waits for the end of the download, and moves the file to the path. */
  async run(contents: WebContents): Promise<void> {
    if (!this.#path) {
      const parent = contents.host?.window() as unknown as BaseWindow
      const defaultPath = join(app.getPath('downloads'), this.getFilename())
      const { filePath } = await dialog.showSaveDialog(parent, { defaultPath, ...this.#dialog })
      this.#path = filePath
      if (!filePath) this.cancel()
    }
    const file = await this.#finished.promise
    let state = file ? 'completed' : 'interrupted'
    if (this.#cancelled) state = 'cancelled'
    // The rename fails if the chosen folder is on another disk. The copy also fails if the folder was deleted.
    else if (file) {
      await rename(file, this.#path)
        .catch(() => copyFile(file, this.#path))
        .catch(() => {
          state = 'interrupted'
        })
    }
    if (file) await rm(file, { force: true })
    raise(this, 'done', {}, state)
  }
}

/** Handles the browser's events about downloads. */
export function hearDownload(method: string, params: unknown): void {
  if (method === 'Browser.downloadProgress') {
    const progress = params as Progress
    running.get(progress.guid)?.hear(progress)
    return
  }
  const begun = params as Begun
  const page = pages.get(begun.frameId)
  const contents = page && contentsOfPage(page)
  // The download is ignored if its page was closed in the meantime.
  if (!contents) return
  const item = new DownloadItem(begun, contents.session.context)
  running.set(begun.guid, item)
  if (raise(contents.session, 'will-download', {}, item, contents)) item.cancel()
  else item.run(contents).catch(report)
}
