import { MIN_UNRESTRICTED_VERSION, versionAtLeast } from '../../shared/agent/kivoFacts.ts'
import type { ResetResult, UnrestrictedSupport } from '../../shared/agent/unrestricted.ts'
import { log } from '../core/log.ts'
import type { CodeBridge } from './codeBridge.ts'
import { isLive, write } from './connections.ts'
import { kivoLockUnrestricted, type LauncherCommand } from './kivoLauncher.ts'

/** Controls the mode in which the agent never asks for permission. Only agents started while it is unlocked get it. */
export class UnrestrictedMode {
  readonly #bridge: CodeBridge
  /** The reset of kept modes that is in flight. Launches wait for it. */
  #cleaning: Promise<void> | undefined

  constructor(bridge: CodeBridge) {
    this.#bridge = bridge
  }

  async #capableAgent(): Promise<LauncherCommand | Exclude<UnrestrictedSupport, 'ok'>> {
    const cmd = this.#bridge.deps.findKivo()
    const { version } = cmd ? await this.#bridge.program.launcherInfo(cmd) : { version: null }
    if (!cmd || version === null) return 'missing'
    return versionAtLeast(version, MIN_UNRESTRICTED_VERSION) ? cmd : 'old'
  }

  async unrestrictedSupport(): Promise<UnrestrictedSupport> {
    const agent = await this.#capableAgent()
    return typeof agent === 'string' ? agent : 'ok'
  }

  async resetKeptUnrestricted(): Promise<ResetResult> {
    const agent = await this.#capableAgent()
    if (typeof agent === 'string') return agent
    const done = await kivoLockUnrestricted(agent).catch(() => false)
    log.info('onglet Code : modes gardés Sans limite ramenés en Autonome', done ? 'fait' : 'en échec')
    return done ? 'done' : 'failed'
  }

  /** Retries a reset that failed when the mode was locked, before the next agent starts. Never rejects. */
  async payCleanup(version: string): Promise<void> {
    const { unrestrictedCleanup } = this.#bridge.deps
    if (!unrestrictedCleanup.pending() || !versionAtLeast(version, MIN_UNRESTRICTED_VERSION)) return
    this.#cleaning ??= this.resetKeptUnrestricted()
      .then((result) => {
        if (result === 'done') unrestrictedCleanup.done()
      })
      .catch((error) => log.warn('onglet Code : remise en Autonome en échec', error))
      .finally(() => {
        this.#cleaning = undefined
      })
    await this.#cleaning
  }

  /** Cancels the work of every agent that may use the mode, and ends these agents. Returns their number. */
  lockUnrestricted(): number {
    const open = this.#bridge.connections.all.filter((conn) => conn.unrestricted && isLive(conn))
    for (const conn of open) {
      const permissions = [...conn.permissions.values()].map(({ sessionId }) => sessionId)
      const busy = new Set([...conn.prompts.values(), ...permissions, ...conn.questions.values()])
      for (const sessionId of busy) {
        if (!sessionId) continue
        write(conn, { jsonrpc: '2.0', method: 'session/cancel', params: { sessionId } })
        this.#bridge.permissions.cancelSession(conn, { sessionId })
      }
      conn.endMessage =
        'Session fermée : le mode Sans limite vient d’être bloqué dans les réglages avancés de Kivo Desktop. Rouvrez-la pour continuer.'
      void this.#bridge.connections.end(conn, 'exited')
    }
    if (open.length > 0) log.info('onglet Code : Sans limite bloqué, sessions arrêtées', open.length)
    return open.length
  }
}
