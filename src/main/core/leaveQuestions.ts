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
  /** Returns the work that belongs to no window and stops only when the application ends. */
  ofApplication(): LeaveWork
  /** Returns true when this is the last window and the application ends when it closes. */
  endsApplication(window: Window): boolean
  /** Returns true when a ready update is installed at the next quit, even if the person does not restart now. */
  installsOnQuit(): boolean
  /** Returns true when the person can bring the application back after its last window was hidden. */
  canLiveInBackground(): boolean
  toBackground(window: Window): void
  /** Shows the question over that window and returns the index of the button that the person pressed. */
  ask(window: Window | undefined, question: NativeQuestion): Promise<number>
}

/**
 * Asks the person before an action stops what runs in a window. Each window shows one question at a time; an action
 * that needs another one is refused. The questions about the whole application also exclude each other.
 */
export class LeaveQuestions<Window extends LeavingWindow> {
  readonly #deps: LeaveQuestionsDeps<Window>
  readonly #open = new Set<Window | 'app'>()

  constructor(deps: LeaveQuestionsDeps<Window>) {
    this.#deps = deps
  }

  /** Returns the work that stops if the window closes for good. The folder's next editor gets its unsaved text. */
  #atClose(window: Window): LeaveWork {
    const { endsApplication, ofApplication, windows, workOf } = this.#deps
    if (endsApplication(window)) return addWork(workOf(window), ofApplication())
    // A window with an open question may close, too. The application then ends.
    const goesOn = windows().some((other) => other !== window && !this.#open.has(other))
    return { ...workOf(window), unsaved: goesOn ? [] : ofApplication().unsaved }
  }

  /** Returns true when the window may close for good only after a question. */
  asksAtClose(window: Window): boolean {
    return mayLose(this.#atClose(window))
  }

  /** Returns true when the action may go on. Without a window, the action concerns all windows. */
  async confirmLeave(action: LeaveAction, window?: Window): Promise<boolean> {
    const { lang, windows, workOf, installsOnQuit, ofApplication } = this.#deps
    const targets = window ? [window] : windows()
    const ofWindow = window && (action === 'close' ? this.#atClose(window) : workOf(window))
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

  /** Returns true when the window may close for good. The person may also let its work finish in the background. */
  async confirmClose(window: Window): Promise<boolean> {
    const { lang, canLiveInBackground, toBackground } = this.#deps
    const work = this.#atClose(window)
    const question = leaveQuestion(lang, 'close', work, { scope: 'window', installOnQuit: false })
    const canFinishUnseen = work.kivo > 0 && canLiveInBackground()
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

  /** Returns nothing when another question is open or the box could not be shown. The action is not done then. */
  async #ask(place: Window | 'app', window: Window | undefined, question: NativeQuestion): Promise<number | undefined> {
    if (this.#open.has(place)) return undefined
    this.#open.add(place)
    try {
      // Some systems would hide the question together with a window that lies behind another one.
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
