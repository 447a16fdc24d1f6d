import { OPEN_FOLDER_GRANT_MS } from '../../shared/app/openFolder.ts'
import { CodedError } from '../../shared/core/codedError.ts'
import { steadyNow } from '../core/steadyClock.ts'
import type { CodeBridge } from './codeBridge.ts'
import { joinRun } from './joinRun.ts'

/**
 * One question about a folder at a time: whoever asks meanwhile waits for the same answer. A failure is a no; a question that
 * was refused before anybody saw it was not answered at all.
 */
function askOnce(open: Map<string, Promise<boolean>>, id: string, ask: () => Promise<boolean>): Promise<boolean> {
  return joinRun(open, id, () =>
    Promise.try(ask).catch((error) => {
      if (error instanceof CodedError) throw error
      return false
    }),
  )
}

/**
 * A page may know every recent folder, yet an agent starts only where the person sent that page: they chose the folder
 * there, opened it for that page from outside, or say yes when asked. Nothing of this outlives the application.
 */
export class Grants {
  readonly #bridge: CodeBridge
  /** Folders by their ids: chosen in a page, opened from outside for a page (until when), confirmed for all. */
  readonly #picked = new Map<number, Set<string>>()
  readonly #granted = new Map<number, Map<string, number>>()
  readonly #confirmed = new Set<string>()
  /** The one open question about each folder, shared by all that wait for its answer. */
  readonly #confirming = new Map<string, Promise<boolean>>()
  readonly #trusting = new Map<string, Promise<boolean>>()

  constructor(bridge: CodeBridge) {
    this.#bridge = bridge
  }

  /** Lets a page start once in a folder that the person opened for it from outside. */
  grantStart(owner: number, id: string, ttlMs = OPEN_FOLDER_GRANT_MS): void {
    this.#granted.set(owner, this.#validGrants(owner).set(id, steadyNow() + ttlMs))
  }

  #validGrants(owner: number): Map<string, number> {
    const now = steadyNow()
    return new Map([...(this.#granted.get(owner) ?? [])].filter(([, until]) => until >= now))
  }

  /** Uses up a page's grant. True when it still held. */
  #takeGrant(owner: number, id: string): boolean {
    const grants = this.#granted.get(owner)
    const until = grants?.get(id)
    grants?.delete(id)
    if (grants?.size === 0) this.#granted.delete(owner)
    return until !== undefined && until >= steadyNow()
  }

  /** The folders in which the page may still start once. */
  grantedTo(owner: number): string[] {
    return [...this.#validGrants(owner).keys()]
  }

  /** The page was reloaded or is gone, and what the person chose in it with it. */
  forgetPage(owner: number): void {
    this.#picked.delete(owner)
  }

  #designated(owner: number, id: string): boolean {
    const until = this.#granted.get(owner)?.get(id)
    return this.#picked.get(owner)?.has(id) === true || (until !== undefined && until >= steadyNow())
  }

  markPicked(owner: number, id: string): void {
    this.#takeGrant(owner, id)
    const picked = this.#picked.get(owner) ?? new Set()
    this.#picked.set(owner, picked.add(id))
  }

  /** A folder has left the list: whoever opens it again must say so again. */
  dropGrants(id: string): void {
    for (const picked of this.#picked.values()) picked.delete(id)
    this.#confirmed.delete(id)
    for (const owner of [...this.#granted.keys()]) this.#takeGrant(owner, id)
  }

  /** Asks the person whether to trust a folder, unless nothing shows that they want it opened here. */
  async trustQuestion(
    owner: number,
    folder: string,
    connId: string,
    needGesture: boolean,
  ): Promise<'trusted' | 'later' | 'not_asked'> {
    const { deps } = this.#bridge
    const id = this.#bridge.folders.folderId(folder)
    if (needGesture && !this.#designated(owner, id) && !deps.gestures.recent(owner)) return 'not_asked'
    const presence = this.#bridge.pages.presence(owner)
    const yes = await askOnce(this.#trusting, id, () => deps.askTrust({ owner, connId, folder }))
    // After a reload the answer was given to another document, which designated nothing.
    if (!presence.aborted) this.markPicked(owner, id)
    return yes && deps.trust.isTrusted(folder) ? 'trusted' : 'later'
  }

  /** Whether an agent may start for the page in a trusted folder. Asks the person when they did not choose it there. */
  async allowedToStart(owner: number, dir: string): Promise<boolean> {
    const { deps } = this.#bridge
    const id = this.#bridge.folders.folderId(dir)
    if (this.#picked.get(owner)?.has(id) || this.#confirmed.has(id)) return true
    if (this.#takeGrant(owner, id)) {
      this.markPicked(owner, id)
      return true
    }
    return askOnce(this.#confirming, id, async () => {
      const yes = await deps.folderOpening.confirm(owner, dir)
      if (yes) this.#confirmed.add(id)
      return yes
    })
  }
}
