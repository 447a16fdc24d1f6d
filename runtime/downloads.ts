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

/** A file on its way to the disk. The browser keeps it under a name of its own until it is whole. */
export class DownloadItem extends EventEmitter {
  readonly #begun: Begun
  readonly #context: Promise<string | undefined>
  /** Where it lies once it is whole; empty when it never will be. */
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

  /** 0 when the server does not say. */
  getTotalBytes(): number {
    return this.#total
  }

  /** Empty until it was set or chosen. */
  getSavePath(): string {
    return this.#path
  }

  /** Only while `will-download` is raised: afterwards the person is asked. */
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

  /** For the browser's reports. */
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

  /** Sees it through to its end, whatever that is. */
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
    // The chosen folder may lie on another disk, or be gone.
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

/** Hears what the browser tells of downloads. */
export function hearDownload(method: string, params: unknown): void {
  if (method === 'Browser.downloadProgress') {
    const progress = params as Progress
    running.get(progress.guid)?.hear(progress)
    return
  }
  const begun = params as Begun
  const page = pages.get(begun.frameId)
  const contents = page && contentsOfPage(page)
  // A page that has gone meanwhile takes its files with it.
  if (!contents) return
  const item = new DownloadItem(begun, contents.session.context)
  running.set(begun.guid, item)
  if (raise(contents.session, 'will-download', {}, item, contents)) item.cancel()
  else item.run(contents).catch(report)
}
