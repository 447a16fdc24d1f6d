import {
  addWork,
  type LeaveAction,
  type LeaveQuestion,
  type LeaveWork,
  leaveQuestion,
  mayLose,
} from '../../shared/core/leave.ts'
import type { Lang } from '../../shared/texts/language.ts'
import { t } from '../../shared/texts/messages.ts'
import { log } from './log.ts'
import { confirmOptions, type NativeQuestion } from './native.ts'

interface LeavingWindow {
  readonly focused: boolean
  showAndFocus(): void
}

export interface LeaveQuestionsDeps<Window extends LeavingWindow> {
  readonly lang: Lang
  windows(): readonly Window[]
  workOf(window: Window): LeaveWork
  /** What would stop with the application whatever becomes of its windows. */
  ofApplication(): LeaveWork
  /** It is the last window, and the application ends when it closes. */
  endsApplication(window: Window): boolean
  /** A ready update is installed when the application quits, even if the person does not restart now. */
  installsOnQuit(): boolean
  /** The application can be brought back when no window is left to see. */
  canLiveInBackground(): boolean
  toBackground(window: Window): void
  /** Shows the question over that window and answers with the place of the button. */
  ask(window: Window | undefined, question: NativeQuestion): Promise<number>
}

/**
 * Asks before an action stops what runs in a window. While a window has its question on screen, whatever else would
 * need one there is refused; the questions about the whole application share one place as well.
 */
export class LeaveQuestions<Window extends LeavingWindow> {
  readonly #deps: LeaveQuestionsDeps<Window>
  readonly #open = new Set<Window | 'app'>()

  constructor(deps: LeaveQuestionsDeps<Window>) {
    this.#deps = deps
  }

  /** What would stop if the window closed for good. */
  #atClose(window: Window): LeaveWork {
    const { endsApplication, ofApplication, workOf } = this.#deps
    return endsApplication(window) ? addWork(workOf(window), ofApplication()) : workOf(window)
  }

  /** Whether the window may close for good only after a question. */
  asksAtClose(window: Window): boolean {
    return mayLose(this.#atClose(window))
  }

  /** Whether the action may go on. Without a window it concerns them all; `stops` is for one that ends less than the window's work. */
  async confirmLeave(action: LeaveAction, window?: Window, stops?: LeaveWork): Promise<boolean> {
    const { lang, windows, workOf, installsOnQuit, ofApplication } = this.#deps
    const targets = window ? [window] : windows()
    const ofWindow = window && (stops ?? (action === 'close' ? this.#atClose(window) : workOf(window)))
    const question = leaveQuestion(lang, action, ofWindow ?? targets.map(workOf).reduce(addWork, ofApplication()), {
      scope: window ? 'window' : 'app',
      installOnQuit: action === 'update' && installsOnQuit(),
    })
    if (!question) return true
    const shown = window ?? targets.find((target) => mayLose(workOf(target)))
    const options = confirmOptions(question.message, question.detail, question.yes, question.no)
    const pressed = await this.#ask(window ?? 'app', shown, { ...options, type: 'warning' })
    if (pressed !== undefined) log.info('confirmation avant', action, pressed === 0 ? ': acceptée' : ': annulée')
    return pressed === 0
  }

  /** Whether the window may close for good. The person may also let it finish unseen. */
  async confirmClose(window: Window): Promise<boolean> {
    const { lang, canLiveInBackground, toBackground } = this.#deps
    const work = this.#atClose(window)
    const question = leaveQuestion(lang, 'close', work, { scope: 'window', installOnQuit: false })
    const canFinishUnseen = (work.kivo > 0 || work.shared) && canLiveInBackground()
    if (!question || !canFinishUnseen) return this.confirmLeave('close', window)
    const pressed = await this.#ask(window, window, this.#closeQuestion(question))
    if (pressed === undefined) return false
    log.info('confirmation avant fermeture', [': en arrière-plan', ': acceptée'][pressed] ?? ': annulée')
    if (pressed === 0) toBackground(window)
    return pressed === 1
  }

  #closeQuestion({ message, detail, yes, no }: LeaveQuestion): NativeQuestion {
    const { lang } = this.#deps
    return {
      ...confirmOptions(message, `${t(lang, 'leave.backgroundDetail')} ${detail}`, yes, no),
      type: 'warning',
      buttons: [t(lang, 'leave.background'), yes, no],
      defaultId: 0,
      cancelId: 2,
    }
  }

  /** Nothing when the place is taken or the box could not be shown: the action is not done then. */
  async #ask(place: Window | 'app', window: Window | undefined, question: NativeQuestion): Promise<number | undefined> {
    if (this.#open.has(place)) return undefined
    this.#open.add(place)
    try {
      // Over a window behind another one some systems would hide the question as well.
      if (window && !window.focused) window.showAndFocus()
      return await this.#deps.ask(window, question)
    } catch (error) {
      log.warn('confirmation non affichée', error)
      return undefined
    } finally {
      this.#open.delete(place)
    }
  }
}
