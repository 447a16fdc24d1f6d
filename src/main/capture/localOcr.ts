import { type OcrResult, readOcrResult } from '../../shared/capture/ocr.ts'
import { OCR_IPC, OCR_JOB_ID, ocrUpscale, scaleOcrResult } from '../../shared/capture/ocrPage.ts'
import { OCR_ORIGIN } from '../../shared/config.ts'
import { recordOf } from '../../shared/core/json.ts'
import { isTrustedSender } from '../../shared/core/sender.ts'
import type { Size } from '../../shared/site/desktop.ts'
import { log } from '../core/log.ts'
import type { IpcDeps, Message } from '../routes/ipc.ts'
import type { TextReader } from './captureFlow.ts'
import type { ScreenPicture } from './renderEdited.ts'

const READY_TIMEOUT_MS = 20_000
const JOB_TIMEOUT_MS = 30_000
/** How long the idle page stays open. It uses a few hundred megabytes of memory. */
const IDLE_CLOSE_MS = 60_000

/** The hidden page that reads the text of a picture. */
export interface OcrPage {
  readonly id: number
  send(channel: string, payload: unknown): void
  destroy(): void
}

export interface LocalOcrDeps {
  /** Opens the page. `onGone` is called when the page did not load, crashed or was closed. */
  openPage(onGone: () => void): OcrPage
  readonly ipc: Pick<IpcDeps, 'on'>
}

interface OpenPage {
  readonly page: OcrPage
  readonly ready: Promise<boolean>
  settle(isReady: boolean): void
}

interface Job {
  /** The size of the picture that was sent to the page. */
  readonly size: Size
  readonly factor: number
  readonly sentAt: number
  readonly timer: NodeJS.Timeout
  complete(result: OcrResult | null): void
}

function newJobId(): string {
  const random = Math.random().toString(36).slice(2, 12)
  return random + Date.now().toString(36)
}

/**
 * Reads the text in pictures on this computer, in a hidden page that can only load its own files. Each reading ends: if
 * the page fails or hangs, it resolves to null.
 */
export class LocalOcr implements TextReader {
  readonly #deps: LocalOcrDeps
  readonly #jobs = new Map<string, Job>()
  #open: OpenPage | undefined
  #idle: NodeJS.Timeout | undefined

  constructor(deps: LocalOcrDeps) {
    this.#deps = deps
    deps.ipc.on(OCR_IPC.ready, (message) => {
      if (this.#isFromPage(message)) this.#open?.settle(true)
    })
    deps.ipc.on(OCR_IPC.result, (message) => {
      if (this.#isFromPage(message)) this.#answer(message.payload)
    })
  }

  async read(image: ScreenPicture): Promise<OcrResult | null> {
    try {
      return await this.#read(image)
    } catch (error) {
      log.warn('lecture du texte en échec', error)
      return null
    }
  }

  async #read(image: ScreenPicture): Promise<OcrResult | null> {
    const { width, height } = image.getSize()
    if (width <= 0 || height <= 0) return null
    const open = this.#openPage()
    const isReady = await open.ready
    // The capture has ended, and the next one may have opened another page.
    if (open !== this.#open) return null
    if (!isReady) {
      log.warn('lecture du texte : la vue n’a pas démarré')
      this.close()
      return null
    }
    const factor = ocrUpscale(width, height)
    const size = { width: Math.round(width * factor), height: Math.round(height * factor) }
    const png = (factor === 1 ? image : image.resize({ ...size, quality: 'best' })).toPNG()
    const id = newJobId()
    if (!OCR_JOB_ID.test(id)) return null
    clearTimeout(this.#idle)
    return new Promise((complete) => {
      const timer = setTimeout(() => {
        log.warn('lecture du texte : trop longue, arrêtée')
        this.close()
      }, JOB_TIMEOUT_MS)
      this.#jobs.set(id, { size, factor, sentAt: Date.now(), timer, complete })
      open.page.send(OCR_IPC.job, { id, png })
    })
  }

  close(): void {
    clearTimeout(this.#idle)
    const open = this.#open
    // Cleared first, because destroying the window calls `onGone` synchronously.
    this.#open = undefined
    open?.settle(false)
    const jobs = [...this.#jobs.values()]
    this.#jobs.clear()
    for (const { timer, complete } of jobs) {
      clearTimeout(timer)
      complete(null)
    }
    open?.page.destroy()
  }

  #openPage(): OpenPage {
    if (this.#open) return this.#open
    const { promise, resolve } = Promise.withResolvers<boolean>()
    const timer = setTimeout(() => resolve(false), READY_TIMEOUT_MS)
    let hasStarted = false
    const settle = (isReady: boolean) => {
      clearTimeout(timer)
      hasStarted ||= isReady
      resolve(isReady)
    }
    const page = this.#deps.openPage(() => {
      if (this.#open !== open) return
      if (hasStarted) this.close()
      else settle(false)
    })
    const open: OpenPage = { page, ready: promise, settle }
    this.#open = open
    return open
  }

  #isFromPage({ sender, frameUrl, isMainFrame }: Message): boolean {
    return isTrustedSender({ senderId: sender, expectedId: this.#open?.page.id, frameUrl, isMainFrame }, [OCR_ORIGIN])
  }

  #answer(payload: unknown): void {
    const { id, error, result: raw } = recordOf(payload)
    const job = typeof id === 'string' ? this.#jobs.get(id) : undefined
    if (!job || typeof id !== 'string') return
    this.#jobs.delete(id)
    clearTimeout(job.timer)
    const read = error === true ? null : readOcrResult(raw, job.size)
    const result = read && scaleOcrResult(read, job.factor)
    const outcome = result ? `${result.lines.length} ligne(s)` : 'en échec'
    log.info('lecture du texte', outcome, `${Date.now() - job.sentAt} ms`)
    job.complete(result)
    clearTimeout(this.#idle)
    this.#idle = setTimeout(() => {
      if (this.#jobs.size === 0) this.close()
    }, IDLE_CLOSE_MS).unref()
  }
}
