import { MIN_UNRESTRICTED_VERSION, versionAtLeast } from '../../shared/agent/kivoFacts.ts'
import type { ResetResult, UnrestrictedSupport } from '../../shared/agent/unrestricted.ts'
import { log } from '../core/log.ts'
import { type Bridge, isLive, write } from './connections.ts'
import { end } from './end.ts'
import type { LauncherCommand } from './kivoLauncher.ts'
import { launcherInfo } from './launcherInfo.ts'
import { cancelSession } from './permissions.ts'

/** The mode in which the agent asks for nothing is open only to agents that start while the person has it unlocked. */

async function capableAgent(bridge: Bridge): Promise<LauncherCommand | Exclude<UnrestrictedSupport, 'ok'>> {
  const cmd = bridge.deps.findKivo()
  const { version } = cmd ? await launcherInfo(bridge, cmd) : { version: null }
  if (!cmd || version === null) return 'missing'
  return versionAtLeast(version, MIN_UNRESTRICTED_VERSION) ? cmd : 'old'
}

export async function unrestrictedSupport(bridge: Bridge): Promise<UnrestrictedSupport> {
  const agent = await capableAgent(bridge)
  return typeof agent === 'string' ? agent : 'ok'
}

export async function resetKeptUnrestricted(bridge: Bridge): Promise<ResetResult> {
  const agent = await capableAgent(bridge)
  if (typeof agent === 'string') return agent
  const done = await bridge.deps.lockKeptUnrestricted(agent).catch(() => false)
  log.info('onglet Code : modes gardés Sans limite ramenés en Autonome', done ? 'fait' : 'en échec')
  return done ? 'done' : 'failed'
}

/** Has what a lock could not do done before the next agent starts. Its failure keeps no agent from starting. */
export async function payCleanup(bridge: Bridge, version: string): Promise<void> {
  const { unrestrictedCleanup } = bridge.deps
  if (!unrestrictedCleanup.pending() || !versionAtLeast(version, MIN_UNRESTRICTED_VERSION)) return
  bridge.cleaning ??= resetKeptUnrestricted(bridge)
    .then((result) => {
      if (result === 'done') unrestrictedCleanup.done()
    })
    .catch((error) => log.warn('onglet Code : remise en Autonome en échec', error))
    .finally(() => {
      bridge.cleaning = undefined
    })
  await bridge.cleaning
}

/** Ends every agent that may use the mode, what it is doing first. Gives their number. */
export function lockUnrestricted(bridge: Bridge): number {
  const open = [...bridge.conns.values()].filter((conn) => conn.unrestricted && isLive(conn))
  for (const conn of open) {
    const waiting = [...conn.waiting.values()].map(({ sessionId }) => sessionId)
    const busy = new Set([...conn.prompts.values(), ...waiting, ...conn.questions.values()])
    for (const sessionId of busy) {
      if (!sessionId) continue
      write(conn, { jsonrpc: '2.0', method: 'session/cancel', params: { sessionId } })
      cancelSession(bridge, conn, { sessionId })
    }
    conn.endMessage =
      'Session fermée : le mode Sans limite vient d’être bloqué dans les réglages avancés de Kivo Desktop. Rouvrez-la pour continuer.'
    void end(bridge, conn, 'exited')
  }
  if (open.length > 0) log.info('onglet Code : Sans limite bloqué, sessions arrêtées', open.length)
  return open.length
}
