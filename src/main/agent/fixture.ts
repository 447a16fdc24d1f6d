import assert from 'node:assert/strict'
import { spawn } from 'node:child_process'
import { mkdirSync, realpathSync, rmSync } from 'node:fs'
import { join } from 'node:path'
import type { RpcId } from '../../shared/agent/codeBridge.ts'
import { CODE_IPC } from '../../shared/channels.ts'
import type { JsonRecord } from '../../shared/core/json.ts'
import type { CodeFolder } from '../../shared/core/settings.ts'
import type { ApprovalQueue, PermissionQuestion } from '../approvals/approvalQueue.ts'
import { newFolder } from '../core/testFolder.ts'
import { CodeBridge } from './codeBridge.ts'
import type { CodeBridgeDeps } from './connections.ts'
import { type LauncherCommand, spawnAgent } from './kivoLauncher.ts'

/** Runs the bridge with the development agent for a test, plays the pages and the person, and records the calls. */

// biome-ignore lint/suspicious/noExplicitAny: every message has another form, and each assertion names what it expects.
type Message = any

const AGENT = join(import.meta.dirname, '../../../dev/agent/kivo')

/** Returns the development agent, with the faults that it must show. */
export function devAgent(...words: string[]): LauncherCommand {
  return { file: AGENT, args: ['quick', ...words].map((word) => `--with=${word}`) }
}

/** A program in place of the agent: `puppet` makes it print lines, and it returns any other message as `echo`. */
const PUPPET = `
  const say = (text) => process.stdout.write(text + '\\n')
  require('readline').createInterface(process.stdin).on('line', (line) => {
    const message = JSON.parse(line)
    if (message.method === 'puppet') for (const each of message.params.say) say(JSON.stringify(each))
    else say(JSON.stringify({ jsonrpc: '2.0', method: 'echo', params: { message } }))
  })`

/** The dependencies that a test replaces. Approvals and notices can be replaced in part. */
export type DeskDeps = Partial<Omit<CodeBridgeDeps, 'approvals' | 'notices'>> & {
  approvals?: Partial<CodeBridgeDeps['approvals']>
  notices?: Partial<CodeBridgeDeps['notices']>
}

/** A permission question that waits in the approval view, and the callback for its answer. */
type Asked = PermissionQuestion & { answer: Parameters<ApprovalQueue['permission']>[1] }

export const puppet: DeskDeps = {
  spawnAgent: (_, cwd, _workspace, appKey) =>
    spawn(process.execPath, ['-e', PUPPET], { cwd, env: { KIVO_APP_CONFIRM_KEY: appKey }, detached: true }),
}

export class Desk {
  readonly home = realpathSync(newFolder('bridge'))
  readonly trusted = new Set<string>()
  readonly approvals: Asked[] = []
  /** Names of methods and listeners, in the order in which the bridge called them. */
  readonly calls: string[] = []
  readonly bridge: CodeBridge
  agent: LauncherCommand | null = devAgent()
  /** Every message to a page, with its channel. */
  readonly pushed: { owner: number; channel: string; payload: Message }[] = []
  /** The ids of the connections, in the order of their starts. */
  readonly #started: string[] = []
  readonly #pids: (number | undefined)[] = []
  #folders: readonly CodeFolder[] = []
  readonly #wake: (() => void)[] = []

  constructor({ spawnAgent: spawnOther = spawnAgent, approvals, notices, ...deps }: DeskDeps = {}) {
    process.env.KIVO_DATA_DIR = join(this.home, 'data')
    process.env.LANGUAGE = 'fr'
    const note = (name: string) => () => {
      this.calls.push(name)
    }
    const yes = async () => true
    this.bridge = new CodeBridge({
      lang: 'fr',
      findKivo: () => this.agent,
      spawnAgent: (...args) => {
        const child = spawnOther(...args)
        this.#pids.push(child.pid)
        return child
      },
      agentSignIn: { run: yes },
      unrestrictedUnlocked: () => false,
      unrestrictedCleanup: { pending: () => false, done: note('cleanup done') },
      trust: { isTrusted: (dir) => this.trusted.has(dir) },
      askTrust: async () => false,
      gestures: { recent: () => true, take: () => true },
      pickFolder: async () => null,
      folders: {
        list: () => this.#folders,
        save: (list) => {
          this.#folders = list
        },
      },
      salt: () => '0123456789abcdef0123456789abcdef',
      isNetworkFolder: () => false,
      onFoldersChanged: note('onFoldersChanged'),
      onFolderMoved: note('onFolderMoved'),
      openers: {
        revealFolder: async () => note('revealFolder')(),
        openInEditor: async () => 'files',
        openTerminal: async () => null,
      },
      send: (owner, channel, payload) => {
        // Refusals contain no-break spaces, which a test's expected text can't show.
        const text = JSON.stringify(payload).replaceAll('\u00A0', ' ')
        this.pushed.push({ owner, channel, payload: JSON.parse(text) })
        this.#stir()
      },
      notices: {
        permission: note('permission'),
        question: note('question'),
        turnEnded: (_, { cancelled }) => {
          this.calls.push(cancelled ? 'turnEnded cancelled' : 'turnEnded')
        },
        questionsSettled: note('questionsSettled'),
        permissionAnswered: note('permissionAnswered'),
        lost: note('lost'),
        ...notices,
      },
      onWorkChange: note('onWorkChange'),
      onAgentMessage: () => {},
      onPageMessage: () => {},
      onConnStart: (connId) => {
        this.#started.push(connId)
      },
      onConnEnd: note('onConnEnd'),
      liveTerminals: () => 0,
      onAttach: note('onAttach'),
      folderOpening: { confirm: yes },
      approvals: {
        permission: (question, answer) => {
          this.approvals.push({ ...question, answer })
          this.#stir()
        },
        dropConn: (connId, ids) => {
          const left = this.approvals.filter((each) => each.connId !== connId || (ids && !ids.includes(each.requestId)))
          this.approvals.splice(0, Number.POSITIVE_INFINITY, ...left)
        },
        remoteAnswered: ({ outcome }) => this.calls.push(`remoteAnswered ${outcome}`) > 0,
        mode: yes,
        keep: yes,
        blur: yes,
        sessionDelete: yes,
        share: yes,
        shareAttach: () => ({ answer: yes(), drop() {} }),
        ...approvals,
      },
      ...deps,
    })
  }

  #stir(): void {
    for (const wake of this.#wake.splice(0)) wake()
  }

  /** Waits until `find` returns a value, and returns it. */
  async until<T>(find: () => T | undefined | false, what = String(find)): Promise<T> {
    const deadline = performance.now() + 60_000
    for (;;) {
      const found = find()
      if (found) return found
      assert.ok(performance.now() < deadline, `Not in time: ${what}`)
      await new Promise<void>((resolve) => {
        this.#wake.push(resolve)
        setTimeout(resolve, 50)
      })
    }
  }

  /** Returns the process id of the connection's agent. */
  pid(conn: Conn): number | undefined {
    return this.#pids.at(this.#started.indexOf(conn.id))
  }

  trust(dir: string, trusted = true): void {
    if (trusted) this.trusted.add(dir)
    else this.trusted.delete(dir)
    this.bridge.waiting.trustChanged()
  }

  /** Creates a project folder that the person has opened before. */
  folder(name: string, trusted = true): { dir: string; folderId: string } {
    const dir = join(this.home, name)
    mkdirSync(dir, { recursive: true })
    if (trusted) this.trusted.add(dir)
    return { dir, folderId: this.bridge.folders.adoptFolder(dir) }
  }

  /** Opens a folder for a page, which starts an agent there. */
  async open(owner: number, folderId: string, options?: { allowUntrusted?: boolean }): Promise<Conn> {
    const { connId } = await this.bridge.start(owner, folderId, 'w1', options)
    return new Conn(this, owner, connId)
  }

  /** Waits a moment, so that pending callbacks run. */
  turn(): Promise<void> {
    return new Promise((resolve) => setTimeout(resolve, 20))
  }

  async close(): Promise<void> {
    await this.bridge.shutdown(2500)
    rmSync(this.home, { recursive: true, force: true })
  }
}

/** One connection as its page sees it. */
export class Conn {
  readonly desk: Desk
  readonly owner: number
  readonly id: string
  #asked = 0

  constructor(desk: Desk, owner: number, id: string) {
    this.desk = desk
    this.owner = owner
    this.id = id
  }

  #of(channel: string): Message[] {
    return this.desk.pushed
      .filter((each) => each.owner === this.owner && each.channel === channel && each.payload.connId === this.id)
      .map(({ payload }) => payload)
  }

  get messages(): Message[] {
    return this.#of(CODE_IPC.message).map(({ message }) => message)
  }

  get events(): Message[] {
    return this.#of(CODE_IPC.approval).map(({ event }) => event)
  }

  get exits(): Message[] {
    return this.#of(CODE_IPC.exit).map(({ info }) => info)
  }

  exit(): Promise<Message> {
    return this.desk.until(() => this.exits[0], 'the end of the connection')
  }

  send(message: JsonRecord): boolean {
    return this.desk.bridge.toAgent.send(this.owner, this.id, JSON.stringify({ jsonrpc: '2.0', ...message }))
  }

  /** Sends a request of the page and returns the response, from the agent or in its place. */
  ask(method: string, params: JsonRecord = {}): Promise<Message> {
    const id = `page-${this.#asked++}`
    this.send({ id, method, params })
    return this.answer(id)
  }

  answer(id: RpcId): Promise<Message> {
    return this.desk.until(
      () => this.messages.find((message) => message.id === id && !message.method),
      `answer to ${id}`,
    )
  }

  /** Makes the puppet send these messages, and returns those that reached the page. */
  async hear(...say: JsonRecord[]): Promise<Message[]> {
    const from = this.messages.length
    const mark = `mark-${this.#asked++}`
    this.send({ method: 'puppet', params: { say: [...say, { method: mark }] } })
    const marked = () => this.messages.findIndex(({ method }) => method === mark)
    await this.desk.until(() => marked() >= 0, mark)
    return this.messages.slice(from, marked())
  }

  /** Returns what reaches the agent when the page sends a message, or undefined when nothing does. */
  async passes(message: JsonRecord): Promise<Message> {
    const from = this.messages.length
    this.send(message)
    await this.hear()
    return this.messages.slice(from).find(({ method }) => method === 'echo')?.params.message
  }

  /** Opens a session in the same way as a page. */
  async session(): Promise<string> {
    await this.ask('initialize', { protocolVersion: 1 })
    const opened = await this.ask('session/new')
    assert.ok(opened.result, JSON.stringify(opened))
    return opened.result.sessionId
  }

  say(sessionId: string, text: string): Promise<Message> {
    return this.ask('session/prompt', { sessionId, prompt: [{ type: 'text', text }] })
  }

  /** Answers the next permission request in the approval view. */
  async decide(optionId: string): Promise<unknown> {
    const question = await this.desk.until(() => this.desk.approvals.find(({ connId }) => connId === this.id))
    this.desk.approvals.splice(this.desk.approvals.indexOf(question), 1)
    const offered = ['allow_once', 'allow_always', 'reject_once']
    return question.answer(optionId, offered)
  }
}
