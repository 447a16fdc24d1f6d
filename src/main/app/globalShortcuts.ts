import { CodedError } from '../../shared/core/codedError.ts'
import { type DesktopPatch, type ShortcutKey, sharesShortcut } from '../../shared/core/desktopSettings.ts'
import { QUICK_SHORTCUT_FALLBACKS } from '../../shared/core/settings.ts'
import { t } from '../../shared/texts/messages.ts'
import { shortcutLabel } from '../../shared/texts/shortcutLabel.ts'
import type { Application } from '../application.ts'
import { log } from '../core/log.ts'
import type { ShortcutSlot as Slot } from '../core/shortcutSlots.ts'
import { steadyNow } from '../core/steadyClock.ts'
import { REPEAT_GAP_MS } from './dictationGesture.ts'

const SLOTS: readonly (readonly [Slot, ShortcutKey])[] = [
  ['quick', 'quickShortcut'],
  ['capture', 'captureShortcut'],
  ['clipboard', 'clipboardShortcut'],
  ['dictate', 'dictateShortcut'],
]

/**
 * The four shortcuts that work in every program. They rest while the person may be typing one of them into the settings
 * page.
 */
export class GlobalShortcuts {
  readonly #application: Application
  /** Refused by the system at the start, and not changed since. */
  readonly #taken = new Set<Slot>()
  #suspended = false
  /** When the system last reported each of them. */
  readonly #reportedAt = new Map<Slot, number>()

  constructor(application: Application) {
    this.#application = application
  }

  readonly #handlers: Record<Slot, () => void> = {
    quick: this.#once('quick', () => {
      this.#application.quickWindow.toggle()
      this.#application.onboarding.gestureSeen('quick')
    }),
    capture: () => void this.#application.quickHandOver.capture(),
    clipboard: this.#once('clipboard', () => void this.#application.quickHandOver.clipboard()),
    // Dictation has to know how long its keys are held.
    dictate: () => this.#application.dictation.start(true),
  }

  /** The system reports a held shortcut again and again: it acts once. */
  #once(slot: Slot, act: () => void): () => void {
    return () => {
      const now = steadyNow()
      const before = this.#reportedAt.get(slot)
      this.#reportedAt.set(slot, now)
      if (before === undefined || now - before >= REPEAT_GAP_MS) act()
    }
  }

  /** Registers what the settings hold, and tells of each shortcut that another program has. */
  start(): void {
    const { context, notifications, onboarding } = this.#application
    const { lang, settings } = context
    this.release()
    for (const [slot, key] of SLOTS) {
      const accelerator = settings.get()[key]
      if (accelerator === null || this.#apply(slot, accelerator)) continue
      this.#taken.add(slot)
      // The welcome assistant offers another one for the quick window itself.
      if (slot === 'quick' && onboarding.firstRun) continue
      const shortcut = shortcutLabel(accelerator, lang, process.platform)
      const isOurs = sharesShortcut(settings.get(), { [key]: accelerator }, process.platform)
      notifications.notice({
        title: t(lang, 'notify.shortcutTaken'),
        body: t(lang, isOurs ? 'settings.shortcutSame' : 'notify.shortcutTakenBody', { shortcut }),
      })
    }
    this.sync()
  }

  /** While the shortcuts rest, a new one is registered once to learn whether the system accepts it. */
  #apply(slot: Slot, accelerator: string | null): boolean {
    const { shortcutSlots } = this.#application
    const done = shortcutSlots.set(slot, accelerator, this.#handlers[slot])
    if (done) this.#taken.delete(slot)
    if (this.#suspended) shortcutSlots.release(slot)
    return done
  }

  /** Changes the shortcuts that the patch names, all or none. Two of them may change places. */
  change(patch: DesktopPatch): void {
    const { context, shortcutSlots } = this.#application
    const before = context.settings.get()
    // While the shortcuts rest, the system would not notice.
    if (sharesShortcut(before, patch, process.platform)) {
      throw new CodedError('shortcut_same', t(context.lang, 'settings.shortcutSame'))
    }
    const named = SLOTS.filter(([, key]) => patch[key] !== undefined)
    const clear = () => {
      for (const [slot] of named) shortcutSlots.release(slot)
    }
    clear()
    if (named.every(([slot, key]) => this.#apply(slot, patch[key] ?? null))) return
    clear()
    for (const [slot, key] of named) this.#apply(slot, before[key])
    throw new CodedError('shortcut_taken', t(context.lang, 'settings.shortcutTaken'))
  }

  /** The settings whose shortcut the system refused at the start. */
  get taken(): ShortcutKey[] {
    const settings = this.#application.context.settings.get()
    return SLOTS.filter(([slot, key]) => this.#taken.has(slot) && settings[key] !== null).map(([, key]) => key)
  }

  /** A free shortcut for the quick window when its own is taken. */
  quickFallback(): string | undefined {
    const { context, shortcutSlots } = this.#application
    const { captureShortcut, clipboardShortcut, dictateShortcut } = context.settings.get()
    const used = [captureShortcut, clipboardShortcut, dictateShortcut]
    return QUICK_SHORTCUT_FALLBACKS.find((keys) => !used.includes(keys) && shortcutSlots.isFree(keys))
  }

  /** Lets the shortcuts rest or wake, as the window that has the keyboard requires. */
  sync(): void {
    const { context, pages, shortcutSlots, windows } = this.#application
    const typing = windows.all.some(
      ({ focused, siteContentsId: owner }) => focused && owner !== undefined && pages.showsSettings(owner),
    )
    if (typing === this.#suspended) return
    this.#suspended = typing
    if (typing) {
      shortcutSlots.releaseAll()
      log.info('raccourcis globaux suspendus (réglages de l’appli)')
      return
    }
    const settings = context.settings.get()
    for (const [slot, key] of SLOTS) this.#apply(slot, settings[key])
  }

  release(): void {
    this.#application.shortcutSlots.releaseAll()
  }
}
