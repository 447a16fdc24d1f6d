import type { Application } from '../application.ts'
import { steadyNow } from '../core/steadyClock.ts'
import { DictationGesture, isShortcutKeyUp } from './dictationGesture.ts'

/** Dictation into the quick window. It lasts while the person holds the shortcut. */
export class Dictation {
  readonly #application: Application
  readonly #gesture = new DictationGesture()

  constructor(application: Application) {
    this.#application = application
  }

  /** Starts dictation. Ignores the reports that the system repeats while the shortcut is held. */
  start(fromShortcut: boolean): void {
    if (fromShortcut && this.#gesture.press(steadyNow()) === 'repeat') return
    const { quickWindow } = this.#application
    if (quickWindow.ready) {
      quickWindow.show()
      quickWindow.signal('dictate')
    } else quickWindow.show({ dictate: true })
  }

  /** Ends dictation when the shortcut is released. Must be called for each `keyUp` event in the quick window. */
  onKeyUp(press: { type: string; key: string; code: string }): void {
    const { context, quickWindow } = this.#application
    if (!this.#gesture.holding || !isShortcutKeyUp(press, context.settings.get().dictateShortcut)) return
    if (this.#gesture.release()) quickWindow.signal('dictate-release')
  }
}
