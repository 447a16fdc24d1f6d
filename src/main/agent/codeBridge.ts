import { type Bridge, type CodeBridgeDeps, newBridge } from './connections.ts'

/**
 * Stands between the Code pages of the site and the local agents. A page names folders and connections by ids that mean
 * nothing elsewhere; what it sends, and what an agent answers, passes through here.
 */
export class CodeBridge {
  readonly #bridge: Bridge

  constructor(deps: CodeBridgeDeps) {
    this.#bridge = newBridge(deps)
  }

  /** Whether any agent process is left to end. */
  get busy(): boolean {
    return this.#bridge.conns.size > 0
  }
}
