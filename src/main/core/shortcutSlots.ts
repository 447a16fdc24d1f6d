import { log } from './log.ts'

const SHORTCUT_SLOTS = ['quick', 'capture', 'clipboard', 'dictate'] as const
export type ShortcutSlot = (typeof SHORTCUT_SLOTS)[number]

/** The shortcuts of the system. `register` returns false when another program, or another slot, has the combination. */
interface SystemShortcuts {
  register(accelerator: string, handler: () => void): boolean
  unregister(accelerator: string): void
}

/** The application's system-wide shortcuts, one combination for each slot. */
export class ShortcutSlots {
  readonly #system: SystemShortcuts
  readonly #held = new Map<ShortcutSlot, string>()

  constructor(system: SystemShortcuts) {
    this.#system = system
  }

  #take(slot: ShortcutSlot, accelerator: string, handler: () => void): boolean {
    try {
      if (this.#system.register(accelerator, handler)) {
        this.#held.set(slot, accelerator)
        return true
      }
      log.warn('raccourci global déjà utilisé', slot, accelerator)
    } catch (error) {
      log.warn('raccourci global refusé', slot, accelerator, error)
    }
    return false
  }

  release(slot: ShortcutSlot): void {
    const accelerator = this.#held.get(slot)
    if (accelerator === undefined) return
    this.#held.delete(slot)
    try {
      this.#system.unregister(accelerator)
    } catch {}
  }

  releaseAll(): void {
    for (const slot of SHORTCUT_SLOTS) this.release(slot)
  }

  /**
   * Puts the combination into the slot, or clears the slot. Returns false and keeps the old one if the system refuses.
   */
  set(slot: ShortcutSlot, accelerator: string | null, handler: () => void): boolean {
    const before = this.#held.get(slot)
    if (accelerator !== null && before === accelerator) return true
    this.release(slot)
    if (accelerator === null || this.#take(slot, accelerator, handler)) return true
    if (before !== undefined) this.#take(slot, before, handler)
    return false
  }

  /** Returns true when the application has that combination or could register it. */
  isFree(accelerator: string): boolean {
    if ([...this.#held.values()].includes(accelerator)) return true
    try {
      if (!this.#system.register(accelerator, () => {})) return false
      this.#system.unregister(accelerator)
      return true
    } catch {
      return false
    }
  }
}
