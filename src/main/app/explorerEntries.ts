import type { Application } from '../application.ts'
import { log } from '../core/log.ts'

/** So long after the start that it slows nothing down. */
const SYNC_AFTER_MS = 3000

/** The entries of the Windows Explorer, where there can be any. */
export class ExplorerEntries {
  readonly #application: Application

  constructor(application: Application) {
    this.#application = application
  }

  /** Makes them current a moment after the start. */
  start(): void {
    const { explorerMenu, menus } = this.#application
    if (!explorerMenu) return
    setTimeout(async () => {
      const result = await explorerMenu.sync()
      if (result === 'rewritten' || result === 'failed') log.info('clic droit de l’Explorateur : remise à jour', result)
      menus.refresh()
    }, SYNC_AFTER_MS)
  }

  /** Whether the person has them; null where there can be none, and until they have been read. */
  get value(): boolean | null {
    const value = this.#application.explorerMenu?.value ?? 'unknown'
    return value === 'unknown' ? null : value === 'on'
  }

  /** Adds or removes them, and says whether they are then as asked. */
  async set(on: boolean): Promise<boolean> {
    const { explorerMenu, menus } = this.#application
    if (!explorerMenu) return false
    const done = await explorerMenu.set(on)
    log.info('clic droit de l’Explorateur', on ? 'ajouté' : 'retiré', ...(done ? [] : ['(échec)']))
    menus.refresh()
    return done
  }
}
