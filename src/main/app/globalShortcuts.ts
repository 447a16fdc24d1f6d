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

/** The four shortcuts that work in every program. Suspended while the person may type one on the settings page. */
export class GlobalShortcuts {
  readonly #application: Application
  /** The shortcuts that the system refused at the start and that have not changed since. */
  readonly #taken = new Set<Slot>()
  #suspended = false
  /** When the system last reported each shortcut. */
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
    // Dictation needs the repeated reports to know how long the keys are held.
    dictate: () => this.#application.dictation.start(true),
  }

  /** Returns a handler that runs `act` once per press. The system reports a held shortcut repeatedly. */
  #once(slot: Slot, act: () => void): () => void {
    return () => {
      const now = steadyNow()
      const before = this.#reportedAt.get(slot)
      this.#reportedAt.set(slot, now)
      if (before === undefined || now - before >= REPEAT_GAP_MS) act()
    }
  }

  /** Registers the shortcuts from the settings, and notifies the person of each one that is taken. */
  start(): void {
    const { context, notifications, onboarding } = this.#application
    const { lang, settings } = context
    this.release()
    for (const [slot, key] of SLOTS) {
      const accelerator = settings.get()[key]
      if (accelerator === null || this.#apply(slot, accelerator)) continue
      this.#taken.add(slot)
      // The welcome assistant itself offers another shortcut for the quick window.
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

  /** Registers a shortcut. If shortcuts are suspended, this only tests whether the system accepts it. */
  #apply(slot: Slot, accelerator: string | null): boolean {
    const { shortcutSlots } = this.#application
    const done = shortcutSlots.set(slot, accelerator, this.#handlers[slot])
    if (done) this.#taken.delete(slot)
    if (this.#suspended) shortcutSlots.release(slot)
    return done
  }

  /** Changes the shortcuts in the patch, all or none. Two shortcuts can be swapped. */
  change(patch: DesktopPatch): void {
    const { context, shortcutSlots } = this.#application
    const before = context.settings.get()
    // The system doesn't report a conflict while the shortcuts are suspended.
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

  /** Returns a free shortcut for the quick window, to offer when its own is taken. */
  quickFallback(): string | undefined {
    const { context, shortcutSlots } = this.#application
    const { captureShortcut, clipboardShortcut, dictateShortcut } = context.settings.get()
    const used = [captureShortcut, clipboardShortcut, dictateShortcut]
    return QUICK_SHORTCUT_FALLBACKS.find((keys) => !used.includes(keys) && shortcutSlots.isFree(keys))
  }

  /** Suspends or restores the shortcuts, depending on the focused window. */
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
