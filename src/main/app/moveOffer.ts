/*
 * Asks the person once per start, after a delay, and attempts the move if they accept. Starting
 * only sets the timer; the offer itself asks, moves and handles the outcome. A move that reports
 * false is only logged, while one that throws also shows a notice.
 */
import { t } from '../../shared/texts/messages.ts'
import type { Application } from '../application.ts'
import { log } from '../core/log.ts'
import { confirmOptions, noticeOptions } from '../core/native.ts'

const OFFER_AFTER_MS = 3000

/** Offers to move the application to the Applications folder on macOS. It can't update itself anywhere else. */
export class MoveOffer {
  readonly #application: Application

  constructor(application: Application) {
    this.#application = application
  }

  start(): void {
    if (!this.#application.platform.runsElsewhere() || process.env.KIVOAI_DESKTOP_TEST === '1') return
    // The timer is detached with unref, so that a pending offer doesn't keep the process alive.
    setTimeout(() => {
      this.offer().catch((error) => log.warn('déplacement dans Applications en échec', error))
    }, OFFER_AFTER_MS).unref()
  }

  async offer(): Promise<void> {
    const { context, platform, windows } = this.#application
    const { lang } = context
    const parent = windows.current()?.win
    const question = confirmOptions(
      t(lang, 'confirm.moveToApplicationsTitle'),
      t(lang, 'confirm.moveToApplicationsBody'),
      t(lang, 'confirm.moveToApplicationsOk'),
      t(lang, 'confirm.notNow'),
    )
    // Answer 0 is the confirm button; any other answer ends the offer without a trace.
    if ((await platform.showQuestion(parent, question)) !== 0) return
    log.info('déplacement dans Applications demandé')
    try {
      if (!platform.moveToApplications()) log.warn('déplacement dans Applications : non fait')
    } catch (error) {
      log.warn('déplacement dans Applications en échec', error)
      const notice = noticeOptions(
        t(lang, 'confirm.moveFailedTitle'),
        t(lang, 'confirm.moveFailedBody'),
        t(lang, 'common.ok'),
      )
      await platform.showQuestion(undefined, notice)
    }
  }
}
