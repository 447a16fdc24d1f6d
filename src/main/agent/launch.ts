import { randomBytes } from 'node:crypto'
import { MAX_AGENT_LINE, MAX_CONNS, MAX_CONNS_PER_FOLDER, MAX_CONNS_PER_PAGE } from '../../shared/agent/codeBridge.ts'
import { UNTRUSTED_MESSAGE, UPDATE_REQUIRED_MESSAGE } from '../../shared/agent/codeErrors.ts'
import { MIN_ACP_WORKSPACE_VERSION, MIN_UNRESTRICTED_VERSION, versionAtLeast } from '../../shared/agent/kivoFacts.ts'
import { LineDecoder } from '../../shared/agent/lines.ts'
import { asWritten } from '../../shared/texts/language.ts'
import { onGone } from '../core/killTree.ts'
import { log } from '../core/log.ts'
import { CodeBridgeError } from './codeBridgeError.ts'
import { type AgentConnection, type Bridge, isLive } from './connections.ts'
import { ended } from './end.ts'
import { folderId, remember } from './folders.ts'
import { fromAgent, lostFromAgent } from './fromAgent.ts'
import { kivoUseWorkspace, type LauncherCommand, spawnAgent } from './kivoLauncher.ts'
import { launcherInfo } from './launcherInfo.ts'
import { payCleanup } from './unrestricted.ts'

const MAX_STDERR = 8000

export function newConnId(): string {
  return `c_${randomBytes(12).toString('hex')}`
}

/** The installed agent, if it can be held to one folder. */
export async function usableAgent(bridge: Bridge): Promise<{ cmd: LauncherCommand; version: string }> {
  const cmd = bridge.deps.findKivo()
  if (!cmd) throw new CodeBridgeError('not_installed', 'Kivo CLI n’est pas installé sur cet ordinateur.')
  const { version, pinFolder } = await launcherInfo(bridge, cmd)
  if (version === null) {
    throw new CodeBridgeError('not_installed', 'Kivo CLI ne répond pas. Réinstallez-le, puis réessayez.')
  }
  if (!pinFolder) throw new CodeBridgeError('update_required', UPDATE_REQUIRED_MESSAGE)
  return { cmd, version }
}

/** Refuses one connection too many. `except` is a waiting connection whose place the new one takes. */
export function checkRoom(bridge: Bridge, owner: number, dir: string, except?: string): void {
  const conns = [...bridge.conns.values()]
  const waiting = [...bridge.dormant, ...bridge.upgrading].filter(([id]) => id !== except).map(([, conn]) => conn)
  const all = [...conns, ...waiting]
  const own = all.filter((conn) => conn.owner === owner)
  if (own.length >= MAX_CONNS_PER_PAGE || all.length >= MAX_CONNS) {
    throw new CodeBridgeError('too_many', 'Trop de sessions de Kivo CLI ouvertes : fermez-en une.')
  }
  const key = folderId(bridge, dir)
  const open = [...conns.filter(isLive), ...waiting]
  const here = open.filter((conn) => conn.owner === owner && folderId(bridge, conn.folder) === key)
  if (here.length >= MAX_CONNS_PER_FOLDER) {
    throw new CodeBridgeError('too_many', 'Ce dossier a déjà deux sessions de Kivo CLI ouvertes : fermez-en une.')
  }
}

export function cancelledStart(): CodeBridgeError {
  return new CodeBridgeError('refused', 'Ouverture du dossier annulée.')
}

export interface LaunchOrder {
  owner: number
  dir: string
  workspace: string | undefined
  cmd: LauncherCommand
  version: string
  /** The id of the waiting connection that becomes live. */
  id?: string
  /** Whether somebody still wants the agent. */
  wanted(): boolean
}

/** Starts the agent in a folder that was found trusted. */
export async function launch(bridge: Bridge, order: LaunchOrder): Promise<{ connId: string }> {
  const { deps } = bridge
  const { owner, dir, workspace, cmd, version, wanted } = order
  const takesWorkspace = versionAtLeast(version, MIN_ACP_WORKSPACE_VERSION)
  if (workspace !== undefined && !takesWorkspace) {
    const { ok, message } = await kivoUseWorkspace(cmd, workspace)
    const fallback = 'Kivo CLI n’a pas pu passer au workspace ouvert dans Kivo AI.'
    if (!ok) throw new CodeBridgeError('workspace', message ? asWritten(message) : fallback)
  }
  await payCleanup(bridge, version)

  // From here to the entry in `conns` nothing may wait: what is checked must still hold when the agent runs.
  if (!wanted()) throw cancelledStart()
  checkRoom(bridge, owner, dir, order.id)
  if (!deps.trust.isTrusted(dir)) throw new CodeBridgeError('untrusted', UNTRUSTED_MESSAGE)
  const appKey = randomBytes(32).toString('hex')
  const unrestricted = deps.unrestrictedUnlocked() && versionAtLeast(version, MIN_UNRESTRICTED_VERSION)
  const spawn = deps.spawnAgent ?? spawnAgent
  const child = spawn(cmd, dir, takesWorkspace ? workspace : undefined, appKey, unrestricted)
  const conn: AgentConnection = {
    id: order.id ?? newConnId(),
    owner,
    folder: dir,
    version,
    child,
    decoder: new LineDecoder(MAX_AGENT_LINE),
    stderr: '',
    reason: null,
    endMessage: null,
    exited: Promise.withResolvers(),
    done: false,
    waiting: new Map(),
    recording: new Map(),
    pageRequests: new Map(),
    questions: new Map(),
    sessions: new Map(),
    sessionCalls: new Map(),
    deleting: false,
    own: new Map(),
    prompts: new Map(),
    appKey,
    codeSettings: false,
    asking: false,
    sentModes: new Map(),
    modeInFlight: new Set(),
    modeWaiters: [],
    autonomy: null,
    awaitingSince: null,
    unrestricted,
    remote: null,
    attachAsk: null,
    background: new Set(),
  }
  bridge.conns.set(conn.id, conn)
  follow(bridge, conn)
  remember(bridge, dir)

  if (workspace !== undefined) {
    log.info('onglet Code : workspace du site', takesWorkspace ? '--workspace' : 'kivo workspace use')
  }
  if (unrestricted) log.info('onglet Code : Sans limite débloqué pour cette session (--allow-unrestricted)')
  log.info('onglet Code : Kivo CLI démarré', conn.id.slice(0, 8), child.pid ?? '?')
  deps.onConnStart(conn.id, owner)
  return { connId: conn.id }
}

/** Reads what the agent writes, until its process has ended. */
function follow(bridge: Bridge, conn: AgentConnection): void {
  const { child, decoder } = conn
  /** A message that fails costs none of those that came in one piece with it. */
  const alone = (take: () => void) => {
    try {
      take()
    } catch (error) {
      log.error('onglet Code : message de Kivo CLI en échec', conn.id.slice(0, 8), error)
    }
  }
  // Where too many files are open there are no streams, only the error.
  child.stdout?.setEncoding('utf8').on('data', (text: string) => {
    for (const message of decoder.push(text)) alone(() => fromAgent(bridge, conn, message))
    const lost = decoder.takeLostStart()
    if (lost !== undefined) alone(() => lostFromAgent(bridge, conn, lost))
  })
  child.stderr?.setEncoding('utf8').on('data', (text: string) => {
    conn.stderr = (conn.stderr + text).slice(-MAX_STDERR)
  })
  // An agent may end while it is written to; its end tells what happened.
  child.stdin?.on('error', () => {})
  child.on('error', (error: NodeJS.ErrnoException) => {
    // A process that runs reports here what could not be done to it.
    if (child.pid !== undefined) return
    log.warn('onglet Code : Kivo CLI ne démarre pas', error.code)
    ended(bridge, conn, { error })
  })
  onGone(child, (code) => ended(bridge, conn, { code }))
}
