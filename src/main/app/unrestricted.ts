/*
 * Connects the shared toggleUnrestricted to the application by handing it functions that read and
 * store the setting, ask the person, and lock or reset through the code bridge. The outcome then
 * decides what follows: 'unchanged' ends silently, every other outcome is logged, and a failure is
 * also explained in a dialog.
 */
import { MIN_UNRESTRICTED_VERSION } from '../../shared/agent/kivoFacts.ts'
import { type ToggleOutcome, toggleUnrestricted } from '../../shared/agent/unrestricted.ts'
import type { Lang } from '../../shared/texts/language.ts'
import { t } from '../../shared/texts/messages.ts'
import type { Application } from '../application.ts'
import { log } from '../core/log.ts'
import { confirmOptions, type NativeQuestion, noticeOptions } from '../core/native.ts'

function unrestrictedDialog(lang: Lang): NativeQuestion {
  const [title, body] = [t(lang, 'confirm.unrestrictedTitle'), t(lang, 'confirm.unrestrictedBody')]
  const question = confirmOptions(title, body, t(lang, 'confirm.unrestrictedOk'), t(lang, 'approval.modeCancel'))
  return { ...question, type: 'warning' }
}

/**
 * The last three share a title, as unlocking failed in each case, but their bodies give different
 * causes.
 */
const FAILURES = {
  locked_kept: ['confirm.unrestrictedKeptLeftTitle', 'confirm.unrestrictedKeptLeftBody'],
  reset_failed: ['confirm.unrestrictedUnlockFailedTitle', 'confirm.unrestrictedUnlockFailedBody'],
  unsupported: ['confirm.unrestrictedUnlockFailedTitle', 'confirm.unrestrictedOldBody'],
  missing: ['confirm.unrestrictedUnlockFailedTitle', 'confirm.unrestrictedMissingBody'],
} as const

/** Returns the message that explains why the mode could not be changed, or undefined if it was. */
function unrestrictedFailure(outcome: ToggleOutcome, lang: Lang): NativeQuestion | undefined {
  // After these three are ruled out, the outcome must be a key of FAILURES. A new kind of failure
  // therefore doesn't compile until it has its texts.
  if (outcome === 'unchanged' || outcome === 'locked' || outcome === 'unlocked') return undefined
  const [title, body] = FAILURES[outcome]
  return noticeOptions(t(lang, title), t(lang, body, { version: MIN_UNRESTRICTED_VERSION }), t(lang, 'common.ok'))
}

/** Locks and unlocks the mode in which the agent never asks, for the whole application. Only a menu can change it. */
export class Unrestricted {
  readonly #application: Application

  constructor(application: Application) {
    this.#application = application
  }

  async toggle(on: boolean): Promise<void> {
    const { codeBridge, context } = this.#application
    const { lang, settings } = context
    const outcome = await toggleUnrestricted(on, {
      // Read on each call, so the current value is seen even after a question has been open for a
      // while.
      get: () => settings.get().unrestrictedUnlocked,
      set: (unlocked) => settings.set('unrestrictedUnlocked', unlocked),
      // Any answer other than button 0 counts as a no.
      ask: async () => (await this.#show(unrestrictedDialog(lang))) === 0,
      lock: () => codeBridge.unrestricted.lockUnrestricted(),
      reset: () => codeBridge.unrestricted.resetKeptUnrestricted(),
      support: () => codeBridge.unrestricted.unrestrictedSupport(),
      cleanup: (pending) => settings.set('unrestrictedCleanup', pending),
    })
    if (outcome === 'unchanged') return
    log.info('Code : mode Sans limite', outcome)
    const failure = unrestrictedFailure(outcome, lang)
    // Not awaited, so toggle ends and the menu caller can refresh the menus while the message is
    // still open.
    if (failure) void this.#show(failure)
  }

  #show(question: NativeQuestion): Promise<number> {
    const { platform, windows } = this.#application
    // Without a current window, the question is shown with no parent.
    return platform.showQuestion(windows.current()?.win, question)
  }
}
