import type { Application } from '../application.ts'
import { log } from '../core/log.ts'

/** How long after the start the entries are updated, so that the start isn't slowed down. */
const SYNC_AFTER_MS = 3000

/** The application's entries in the context menu of Windows Explorer. Other systems have none. */
export class ExplorerEntries {
  readonly #application: Application
  /** The last change, until the registry has it. */
  #change: { readonly on: boolean } | undefined

  constructor(application: Application) {
    this.#application = application
  }

  /** Updates the entries shortly after the start. */
  start(): void {
    const { explorerMenu, menus } = this.#application
    if (!explorerMenu) return
    setTimeout(async () => {
      const result = await explorerMenu.sync()
      if (result === 'rewritten' || result === 'failed') log.info('clic droit de l’Explorateur : remise à jour', result)
      menus.refresh()
    }, SYNC_AFTER_MS)
  }

  /**
   * Whether the entries exist, or will when the last change is done. A further change must be compared with that. Null
   * on other systems, and until the entries have been read.
   */
  get value(): boolean | null {
    const value = this.#application.explorerMenu?.value ?? 'unknown'
    return value === 'unknown' ? null : (this.#change?.on ?? value === 'on')
  }

  /** Adds or removes the entries. Returns whether that worked. */
  async set(on: boolean): Promise<boolean> {
    const { explorerMenu, menus } = this.#application
    if (!explorerMenu) return false
    const change = { on }
    this.#change = change
    const done = await explorerMenu.set(on).finally(() => {
      if (this.#change === change) this.#change = undefined
    })
    log.info('clic droit de l’Explorateur', on ? 'ajouté' : 'retiré', ...(done ? [] : ['(échec)']))
    menus.refresh()
    return done
  }
}
