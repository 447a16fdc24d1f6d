import { OPEN_FOLDER_GRANT_MS } from '../../shared/app/openFolder.ts'
import { CodedError } from '../../shared/core/codedError.ts'
import { steadyNow } from '../core/steadyClock.ts'
import type { CodeBridge } from './codeBridge.ts'
import { joinRun } from './joinRun.ts'

/**
 * Asks one question at a time about each folder. Concurrent callers share the answer. A failure counts as a no, except
 * for a `CodedError`: the approval queue refused the question before the person saw it.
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
 * Decides in which folders a page may start agents. A page may know every recent folder, but an agent starts only where
 * the person chose the folder in that page, opened it for that page from outside, or confirmed it. All grants are lost
 * when the application quits.
 */
export class Grants {
  readonly #bridge: CodeBridge
  /** The folders that the person chose in each page. All members below know folders by their ids. */
  readonly #picked = new Map<number, Set<string>>()
  /** The folders that were opened from outside for each page, and until when the page may start there. */
  readonly #granted = new Map<number, Map<string, number>>()
  /** The trusted folders whose opening the person confirmed. This applies to all pages. */
  readonly #confirmed = new Set<string>()
  /** The open question about opening each folder, shared by concurrent callers. */
  readonly #confirming = new Map<string, Promise<boolean>>()
  /** The open question about trusting each folder, shared by concurrent callers. */
  readonly #trusting = new Map<string, Promise<boolean>>()

  constructor(bridge: CodeBridge) {
    this.#bridge = bridge
  }

  /** Lets a page start an agent once in a folder that the person opened for it from outside. */
  grantStart(owner: number, id: string, ttlMs = OPEN_FOLDER_GRANT_MS): void {
    this.#granted.set(owner, this.#validGrants(owner).set(id, steadyNow() + ttlMs))
  }

  #validGrants(owner: number): Map<string, number> {
    const now = steadyNow()
    return new Map([...(this.#granted.get(owner) ?? [])].filter(([, until]) => until >= now))
  }

  /** Removes a page's permission to start once in a folder. Returns true when it was still valid. */
  #takeGrant(owner: number, id: string): boolean {
    const grants = this.#granted.get(owner)
    const until = grants?.get(id)
    grants?.delete(id)
    if (grants?.size === 0) this.#granted.delete(owner)
    return until !== undefined && until >= steadyNow()
  }

  /** Returns the folders that were opened from outside for the page and in which it may still start an agent once. */
  grantedTo(owner: number): string[] {
    return [...this.#validGrants(owner).keys()]
  }

  /** Forgets what the person chose in a page that was reloaded or closed. */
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

  /** Revokes every permission for a folder that left the list, so that the person must choose or confirm it again. */
  dropGrants(id: string): void {
    for (const picked of this.#picked.values()) picked.delete(id)
    this.#confirmed.delete(id)
    for (const owner of [...this.#granted.keys()]) this.#takeGrant(owner, id)
  }

  /**
   * Asks the person whether to trust a folder. With `needGesture`, it asks only when the person chose the folder for
   * this page or has just clicked or typed there.
   */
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
    // After a reload, the answer belongs to the previous document, so the new one gets no permission.
    if (!presence.aborted) this.markPicked(owner, id)
    return yes && deps.trust.isTrusted(folder) ? 'trusted' : 'later'
  }

  /** Returns true when an agent may start for the page in a trusted folder. Asks the person if that is needed. */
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
