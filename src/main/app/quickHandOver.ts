import { pendingCapture } from '../../shared/app/quickPending.ts'
import { CaptureRefused } from '../../shared/capture/refused.ts'
import { cleanText, lastWordsKept, MAX_PENDING_TEXT } from '../../shared/site/desktop.ts'
import { t } from '../../shared/texts/messages.ts'
import type { Application } from '../application.ts'
import { log } from '../core/log.ts'
import { AttachBatcher } from './attachBatcher.ts'
import { readClipboardIntake } from './clipboardIntake.ts'
import { readFilesIntake } from './filesIntake.ts'

/** Passes files, captures and the clipboard to the quick window. */
export class QuickHandOver {
  readonly #application: Application
  readonly #arriving = new AttachBatcher((paths) => void this.#show(paths))
  #reading = false

  constructor(application: Application) {
    this.#application = application
  }

  /** Attaches files with which the application was started, or which the system asked it to open. */
  files(paths: readonly string[]): void {
    this.#arriving.add(paths)
  }

  async #show(paths: readonly string[]): Promise<void> {
    try {
      this.#application.quickWindow.show(await readFilesIntake(paths))
    } catch (error) {
      log.warn('fichiers vers Kivo : en échec', error)
    }
  }

  /** Lets the person capture a part of the screen, in any program. */
  async capture(): Promise<void> {
    const { captureFlow, context, notifications, onboarding, quickWindow } = this.#application
    if (captureFlow.busy) return
    try {
      const taken = await captureFlow.run('region', { allowText: true })
      if (!taken) return
      quickWindow.show(pendingCapture(taken))
      quickWindow.signal('capture')
      onboarding.gestureSeen('capture')
    } catch (error) {
      const isRefused = error instanceof CaptureRefused
      log.warn('capture d’écran en échec', isRefused ? error.message : error)
      if (isRefused && context.settings.get().notifications) {
        notifications.notice({ title: t(context.lang, 'menu.capture'), body: error.message })
      }
    }
  }

  /** Shortens a text to the length that the page accepts, and notifies the person where it was cut. */
  cut(text: string): string {
    const { context, notifications } = this.#application
    const end = lastWordsKept(text)
    if (end !== undefined) {
      const max = MAX_PENDING_TEXT.toLocaleString(context.lang)
      const body = t(context.lang, 'quick.textCutBody', { max, end })
      notifications.notice({ title: t(context.lang, 'quick.textCut'), body, always: true })
    }
    return cleanText(text)
  }

  /** Passes the content of the clipboard to the quick window. */
  async clipboard(): Promise<void> {
    if (this.#reading) return
    this.#reading = true
    const { context, platform, quickWindow } = this.#application
    const { clipboard, decodePicture: decode } = platform
    const source = { clipboard, platform: process.platform, decode, cut: (text: string) => this.cut(text) }
    try {
      quickWindow.show(await readClipboardIntake(source, new Date(), t(context.lang, 'clipboard.imageName')))
    } catch (error) {
      log.warn('presse-papiers : lecture en échec', error)
      quickWindow.show({ source: 'clipboard', refused: ['unreadable'] })
    } finally {
      this.#reading = false
    }
  }
}
