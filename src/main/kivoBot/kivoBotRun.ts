import type { ChildProcessWithoutNullStreams } from 'node:child_process'
import { WORKSPACE_ID } from '../../shared/agent/codeBridge.ts'
import { readPermissionStatus } from '../../shared/agent/codeSettings.ts'
import { confineToFolder } from '../../shared/agent/confine.ts'
import { MIN_ACP_WORKSPACE_VERSION, needsLogin, versionAtLeast } from '../../shared/agent/kivoFacts.ts'
import { encodeLine, LineDecoder } from '../../shared/agent/lines.ts'
import { isRecord, type JsonRecord, recordOf } from '../../shared/core/json.ts'
import type {
  canPinFolder,
  LauncherCommand,
  readKivoStatus,
  readKivoVersion,
  spawnAgent,
} from '../agent/kivoLauncher.ts'
import type { AgentNotices } from '../agent/notices.ts'
import type { ApprovalQueue } from '../approvals/approvalQueue.ts'
import { killTree, onGone, signalRest } from '../core/killTree.ts'
import { log } from '../core/log.ts'
import { accountHash } from './kivoBotKeys.ts'
import { baseName, capResult, type FailureCode, type TaskState } from './nodeMessages.ts'

interface RunRequest {
  readonly offerId: string
  /** The page in whose window the person accepted the task. */
  readonly owner: number
  readonly folder: string
  readonly prompt: string
  /** True when the agent must ask before every step, whatever the folder's mode is. */
  readonly askOnly: boolean
  readonly workspaceId: string
  readonly account: string
}

type RunOutcome =
  | { readonly ok: true; readonly text: string; readonly files: readonly string[] }
  | { readonly ok: false; readonly code: FailureCode }

export interface OfferRunnerDeps {
  findKivo(): LauncherCommand | null
  readonly readKivoVersion: typeof readKivoVersion
  readonly readKivoStatus: typeof readKivoStatus
  readonly canPinFolder: typeof canPinFolder
  readonly spawnAgent: typeof spawnAgent
  readonly approvals: Pick<ApprovalQueue, 'permission' | 'dropConn'>
  /** Returns the page whose window can show a question. The page where the person accepted the task may be closed. */
  askingPage(accepted: number): number
  readonly notices: Pick<AgentNotices, 'permission' | 'permissionAnswered'>
  onProgress?(): void
}

const TIMEOUT_MS = 30 * 60_000
const FILE_KINDS = ['edit', 'delete', 'move']
const KEEP_TEXT = 32_000
const KEEP_FILES = 200
const KILL_AFTER_CANCEL_MS = 3000
const KILL_AFTER_END_MS = 1500
const MAX_UNFINISHED = 4096

const connIdOf = (offerId: string) => `kivobot-run:${offerId}`

/** Runs the tasks that the person accepted, one at a time, each with an agent of its own. */
export class OfferRunner {
  readonly #deps: OfferRunnerDeps
  /** The agents that have not ended. An agent may outlive its task. */
  readonly #children = new Set<ChildProcessWithoutNullStreams>()
  #request: RunRequest | undefined
  #state: TaskState = 'running'
  #run: TaskRun | undefined
  #cancelled = false

  constructor(deps: OfferRunnerDeps) {
    this.#deps = deps
  }

  get busy(): boolean {
    return this.#request !== undefined
  }

  /** How far the running task is. */
  get state(): TaskState {
    return this.#state
  }

  async run(request: RunRequest): Promise<RunOutcome> {
    if (this.busy) return { ok: false, code: 'busy' }
    this.#request = request
    this.#state = 'running'
    this.#cancelled = false
    const connId = connIdOf(request.offerId)
    try {
      return await this.#perform(request, connId)
    } catch (error) {
      log.warn('PC relié : une tâche a échoué', error)
      return { ok: false, code: 'error' }
    } finally {
      this.#run = undefined
      this.#request = undefined
      this.#deps.approvals.dropConn(connId)
    }
  }

  cancel(offerId: string): void {
    if (offerId !== this.#request?.offerId) return
    this.#cancelled = true
    this.#run?.cancel()
    // Withdraws the questions of the task, so that the person can't allow its steps any more.
    this.#deps.approvals.dropConn(connIdOf(offerId))
  }

  /** Kills all agents, for the last moments of the application. */
  killNow(): void {
    this.#cancelled = true
    for (const child of this.#children) {
      try {
        // Killed at once, because no timer can follow.
        if (!signalRest(child, 'SIGKILL')) killTree(child, true)
      } catch {}
    }
  }

  async #perform(request: RunRequest, connId: string): Promise<RunOutcome> {
    const { findKivo, spawnAgent } = this.#deps
    const cmd = findKivo()
    const refusal = cmd ? await this.#check(cmd, request) : 'kivo_cli_missing'
    if (!cmd || refusal) return { ok: false, code: refusal ?? 'kivo_cli_missing' }
    if (this.#cancelled) return { ok: false, code: 'cancelled' }
    // The agent gets no key of the application and no unrestricted mode, so the person decides on every step.
    const child = spawnAgent(cmd, request.folder, request.workspaceId)
    this.#children.add(child)
    const onProgress = (state: TaskState) => {
      this.#state = state
      this.#deps.onProgress?.()
    }
    const run = new TaskRun(child, request, connId, { ...this.#deps, onProgress })
    this.#run = run
    const gone = () => {
      this.#children.delete(child)
      run.ended()
    }
    onGone(child, gone)
    // This event also reports signals that failed. Only a child without a process id never started.
    child.on('error', () => {
      if (child.pid === undefined) gone()
    })
    return run.finish()
  }

  /** Returns why this computer's agent can't do the task, or nothing if it can. */
  async #check(cmd: LauncherCommand, { workspaceId, account }: RunRequest): Promise<FailureCode | undefined> {
    const { canPinFolder, readKivoStatus, readKivoVersion } = this.#deps
    const version = await readKivoVersion(cmd)
    // Any other text could act as an option on the agent's command line.
    const isUsable = version !== null && WORKSPACE_ID.test(workspaceId)
    if (!isUsable || !versionAtLeast(version, MIN_ACP_WORKSPACE_VERSION)) return 'kivo_cli_missing'
    const status = await readKivoStatus(cmd, version)
    if (status.state === 'signed-out') return 'needs_login'
    if (status.state === 'error') return 'error'
    if (status.state !== 'ready') return 'kivo_cli_missing'
    if (!status.userId || accountHash(status.userId) !== account) return 'wrong_account'
    return (await canPinFolder(cmd, version)) ? undefined : 'kivo_cli_missing'
  }
}

type TaskRunDeps = Pick<OfferRunnerDeps, 'approvals' | 'askingPage' | 'notices'> & {
  onProgress(state: TaskState): void
}

class StepFailed extends Error {
  readonly code: FailureCode

  constructor(code: FailureCode = 'error') {
    super(code)
    this.code = code
  }
}

/** One agent that works on one task. */
class TaskRun {
  readonly #child: ChildProcessWithoutNullStreams
  readonly #request: RunRequest
  readonly #connId: string
  readonly #deps: TaskRunDeps
  readonly #replies = new Map<string, (reply: JsonRecord) => void>()
  /** The names of the files that the agent changes, each with the ids of the tool calls that change it. */
  readonly #files = new Map<string, Set<unknown>>()
  #text = ''
  #lastId = 0
  #sessionId: string | undefined
  #ended = false
  /** True when the task's outcome is known. */
  #over = false
  #killed = false
  #cancelled = false
  #timedOut = false
  #asksForLogin = false

  constructor(child: ChildProcessWithoutNullStreams, request: RunRequest, connId: string, deps: TaskRunDeps) {
    this.#child = child
    this.#request = request
    this.#connId = connId
    this.#deps = deps
    this.#listen()
  }

  #listen(): void {
    const child = this.#child
    const lines = new LineDecoder()
    child.stdout.setEncoding('utf8').on('data', (text: string) => {
      for (const message of lines.push(text)) this.#hear(message)
    })
    let unfinished = ''
    child.stderr.setEncoding('utf8').on('data', (text: string) => {
      // A line may arrive in two parts.
      unfinished += text
      this.#asksForLogin ||= needsLogin(unfinished)
      unfinished = unfinished.slice(unfinished.lastIndexOf('\n') + 1).slice(-MAX_UNFINISHED)
    })
    child.stdin.on('error', () => {})
  }

  /** Ends all pending requests, because the process has ended and its last output was read. */
  ended(): void {
    this.#ended = true
    const failed = { error: { code: -32000, message: 'exit' } }
    for (const settle of [...this.#replies.values()]) settle(failed)
  }

  #write(message: object): void {
    if (!this.#ended && this.#child.stdin.writable) this.#child.stdin.write(encodeLine(message))
  }

  #kill(): void {
    if (this.#ended) return
    this.#killed = true
    killTree(this.#child)
  }

  cancel(): void {
    this.#cancelled = true
    const params = this.#sessionId === undefined ? {} : { sessionId: this.#sessionId }
    this.#write({ jsonrpc: '2.0', method: 'session/cancel', params })
    setTimeout(() => this.#kill(), KILL_AFTER_CANCEL_MS).unref()
  }

  async finish(): Promise<RunOutcome> {
    const limit = setTimeout(() => {
      this.#timedOut = true
      this.#kill()
    }, TIMEOUT_MS).unref()
    try {
      await this.#work()
      return { ok: true, ...capResult(this.#text, [...this.#files.keys()]) }
    } catch (error) {
      if (!(error instanceof StepFailed)) throw error
      return { ok: false, code: this.#failure(error.code) }
    } finally {
      this.#over = true
      clearTimeout(limit)
      if (!this.#killed && !this.#ended) {
        // The agent may still save its conversation before it exits.
        this.#child.stdin.end()
        setTimeout(() => this.#kill(), KILL_AFTER_END_MS).unref()
      }
      log.info('PC relié : une offre est terminée')
    }
  }

  #failure(code: FailureCode): FailureCode {
    if (this.#timedOut) return 'timeout'
    if (this.#cancelled) return 'cancelled'
    return this.#asksForLogin ? 'needs_login' : code
  }

  async #work(): Promise<void> {
    const { askOnly, folder, prompt } = this.#request
    await this.#ask('initialize', { protocolVersion: 1, clientCapabilities: {} })
    const { sessionId } = await this.#ask('session/new', { cwd: folder, mcpServers: [] })
    if (typeof sessionId !== 'string') throw new StepFailed()
    this.#sessionId = sessionId
    if (askOnly) {
      await this.#ask('session/set_config_option', { sessionId, configId: 'permission_mode', value: 'ask' })
      const result = await this.#ask('_kivo/permission/status', { sessionId })
      // An agent that accepts the option without applying it would do the task without asking.
      if (result.mode !== 'ask' || readPermissionStatus({ result })?.mode !== 'ask') throw new StepFailed()
    }
    if (this.#cancelled) throw new StepFailed()
    this.#deps.onProgress('running')
    const { stopReason } = await this.#ask('session/prompt', { sessionId, prompt: [{ type: 'text', text: prompt }] })
    if (this.#cancelled || this.#timedOut || stopReason === 'cancelled') throw new StepFailed('cancelled')
  }

  async #ask(method: string, params: JsonRecord): Promise<JsonRecord> {
    const id = ++this.#lastId
    const confined = confineToFolder({ jsonrpc: '2.0', id, method, params }, this.#request.folder)
    if (!confined.ok || this.#ended) throw new StepFailed()
    const reply = await new Promise<JsonRecord>((resolve) => {
      this.#replies.set(String(id), resolve)
      this.#write(confined.message)
    })
    this.#replies.delete(String(id))
    if (reply.error !== undefined) throw new StepFailed()
    return recordOf(reply.result)
  }

  #hear(message: JsonRecord): void {
    const { id, method } = message
    const isId = typeof id === 'string' || typeof id === 'number'
    if (typeof method !== 'string') {
      if (isId) this.#replies.get(String(id))?.(message)
    } else if (method === 'session/update') this.#onUpdate(recordOf(message.params).update)
    else if (isId && method === 'session/request_permission') this.#onPermission(id, message.params)
    else if (isId) this.#write({ jsonrpc: '2.0', id, error: { code: -32601, message: 'Method not found' } })
  }

  #onUpdate(update: unknown): void {
    if (!isRecord(update)) return
    const { sessionUpdate, kind, locations, status, toolCallId } = update
    if (sessionUpdate === 'agent_message_chunk') {
      const { type, text } = recordOf(update.content)
      if (type === 'text' && typeof text === 'string') this.#text += text.slice(0, KEEP_TEXT - this.#text.length)
    }
    const isCall = sessionUpdate === 'tool_call' || sessionUpdate === 'tool_call_update'
    if (!isCall) return
    if (status === 'failed') {
      // For example because the person refused the step.
      for (const [name, calls] of this.#files) {
        if (calls.delete(toolCallId) && calls.size === 0) this.#files.delete(name)
      }
      return
    }
    if (typeof kind !== 'string' || !FILE_KINDS.includes(kind) || !Array.isArray(locations)) return
    for (const location of locations) {
      const { path } = recordOf(location)
      const name = typeof path === 'string' ? baseName(path) : ''
      const calls = this.#files.get(name)
      if (calls) calls.add(toolCallId)
      else if (name !== '' && this.#files.size < KEEP_FILES) this.#files.set(name, new Set([toolCallId]))
    }
  }

  #onPermission(id: string | number, params: unknown): void {
    const { approvals, askingPage, notices, onProgress } = this.#deps
    const { folder } = this.#request
    const answer = (outcome: object) => {
      this.#write({ jsonrpc: '2.0', id, result: { outcome } })
      if (!this.#over && !this.#cancelled) onProgress('running')
    }
    const ask = () => {
      if (this.#over || this.#cancelled || this.#ended) {
        answer({ outcome: 'cancelled' })
        return
      }
      const owner = askingPage(this.#request.owner)
      // There is no session, because no page shows this conversation.
      notices.permission(owner, { folder, folderId: '', sessionId: null, params })
      approvals.permission(
        { owner, connId: this.#connId, requestId: id, folder, params },
        (optionId, offered) => {
          if (offered.length > 0) notices.permissionAnswered(owner)
          answer(offered.includes(optionId) ? { outcome: 'selected', optionId } : { outcome: 'cancelled' })
        },
        // The page was reloaded or its window closed, which is no refusal. The queue must first drop that page's
        // questions.
        () => setImmediate(ask),
      )
    }
    if (!this.#cancelled) onProgress('waiting_permission')
    ask()
  }
}
