import {
  MeetingAskPolicy,
  MeetingAudioGate,
  RecordingBoard,
  systemAudioSupported,
} from '../../shared/capture/meeting.ts'
import { CodedError } from '../../shared/core/codedError.ts'
import { t } from '../../shared/texts/messages.ts'
import type { RecordingLight } from '../../shared/windows/localPage.ts'
import type { Application } from '../application.ts'
import { log } from '../core/log.ts'
import { confirmOptions } from '../core/native.ts'
import { RateLimit } from '../core/rateLimit.ts'
import { steadyNow } from '../core/steadyClock.ts'
import type { MainWindow } from '../windows/mainWindow.ts'
import { MeetingLight, type MeetingLightDeps } from './meetingLight.ts'

const RECORDING_CALLS = { withGesture: 12, withoutGesture: 12, windowMs: 10_000 }

/** Gives the site's pages the computer's sound if the person agrees, and controls the recording light. */
export class Meetings {
  readonly #application: Application
  readonly #os: NodeJS.Platform
  readonly #gate = new MeetingAudioGate()
  readonly #policy = new MeetingAskPolicy()
  readonly #board = new RecordingBoard()
  readonly #calls = new RateLimit(RECORDING_CALLS)
  readonly #light: MeetingLight
  /** The pages about which the person is being asked. */
  readonly #asking = new Set<number>()

  constructor(application: Application, light: MeetingLightDeps, os: NodeJS.Platform = process.platform) {
    this.#application = application
    this.#light = new MeetingLight(light)
    this.#os = os
  }

  get light(): RecordingLight | null {
    return this.#light.state
  }

  /** Whether the page is recording. A recording ends with its page. */
  records(owner: number): boolean {
    return this.#board.records(owner)
  }

  overlay(window: Pick<MainWindow, 'win'>): boolean {
    return this.#light.overlay(window)
  }

  /** Asks the person whether the page may record the computer's sound. The page must request it right after that. */
  async askForSound(owner: number): Promise<void> {
    const { context, gestures, pages, platform } = this.#application
    const { lang } = context
    const refuse = (code: string) => new CodedError(code, t(lang, 'meeting.refused'))
    if (!systemAudioSupported(this.#os)) throw refuse('unavailable')
    if (this.#asking.has(owner)) throw refuse('refused')
    if (!this.#policy.mayAsk(owner, gestures.recent(owner), gestures.lastAt(owner), steadyNow()))
      throw refuse('refused')
    const question = confirmOptions(
      t(lang, 'meeting.confirmTitle'),
      t(lang, 'meeting.confirmBody'),
      t(lang, 'meeting.confirmStart'),
      t(lang, 'common.cancel'),
    )
    this.#asking.add(owner)
    const answer = await platform
      .showQuestion(pages.windowFor(owner), question)
      .finally(() => this.#asking.delete(owner))
    const accepted = answer === 0
    this.#policy.answered(owner, accepted, steadyNow())
    if (!accepted) throw refuse('refused')
    this.#gate.arm(owner, steadyNow())
    log.info('notes de réunion : son de l’ordinateur accepté par la personne')
  }

  /** Returns true once after the person allowed the page to record the computer's sound. */
  takeSound(owner: number): boolean {
    if (!this.#application.pages.isSite(owner) || !this.#gate.take(owner, steadyNow())) return false
    this.#refreshAfter(this.#board.grant(owner))
    log.info('notes de réunion : son de l’ordinateur donné à la page')
    return true
  }

  /** Must be called when the person shares a screen with the page, together with the computer's sound. */
  sharesSound(owner: number): void {
    if (!this.#application.pages.isSite(owner)) return
    this.#refreshAfter(this.#board.grant(owner))
    log.info('partage d’écran : son de l’ordinateur donné à la page')
  }

  /** Whether the page may report another change of its recording. Limits the rate. */
  mayTell(owner: number): boolean {
    return this.#calls.allow(owner, false)
  }

  setRecording(owner: number, on: boolean): void {
    this.#refreshAfter(this.#board.set(owner, on))
  }

  /** Must be called when the page has loaded another document, crashed or been destroyed. */
  pageGone(owner: number): void {
    this.#gate.forget(owner)
    if (!this.#application.pages.isSite(owner)) {
      this.#policy.forget(owner)
      this.#calls.forget(owner)
    }
    this.#refreshAfter(this.#board.forget(owner))
  }

  /** Reloads every page that may record, because nothing else ends a recording for certain. */
  stopRecording(): void {
    const { quickWindow, stopReload, windows } = this.#application
    for (const owner of this.#board.senders) {
      const window = windows.windowOf(owner)
      const contents =
        window?.site.webContents ?? (quickWindow.isQuickSite(owner) ? quickWindow.siteContents : undefined)
      if (!contents || contents.isDestroyed()) {
        this.pageGone(owner)
        continue
      }
      log.info('notes de réunion : « Arrêter », page rechargée')
      stopReload(contents)
    }
  }

  #refreshAfter(changed: boolean): void {
    if (changed) this.#light.set(this.#board.state)
  }
}
