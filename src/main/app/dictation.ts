import type { Application } from '../application.ts'
import { steadyNow } from '../core/steadyClock.ts'
import { DictationGesture, isShortcutKeyUp } from './dictationGesture.ts'

/** The shortcut that the person holds while they dictate into the quick window. */
export class Dictation {
  readonly #application: Application
  readonly #gesture = new DictationGesture()

  constructor(application: Application) {
    this.#application = application
  }

  /** Only the shortcut is held, and let go again. */
  start(fromShortcut: boolean): void {
    if (fromShortcut && this.#gesture.press(steadyNow()) === 'repeat') return
    const { quickWindow } = this.#application
    if (quickWindow.ready) {
      quickWindow.show()
      quickWindow.signal('dictate')
    } else quickWindow.show({ dictate: true })
  }

  /** To be called for each key that is let go in the quick window. */
  onKeyUp(press: { type: string; key: string; code: string }): void {
    const { context, quickWindow } = this.#application
    if (!this.#gesture.holding || !isShortcutKeyUp(press, context.settings.get().dictateShortcut)) return
    if (this.#gesture.release()) quickWindow.signal('dictate-release')
  }
}
