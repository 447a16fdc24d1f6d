import { randomBytes } from 'node:crypto'
import { setTimeout as wait } from 'node:timers/promises'
import type {
  AgentContext,
  PermissionOption,
  RequestPermissionResponse,
  ToolCallContent,
  ToolKind,
} from '@agentclientprotocol/sdk'
import type { Session } from './store.ts'

const OPTIONS: PermissionOption[] = [
  { optionId: 'allow_once', name: 'Autoriser une fois', kind: 'allow_once' },
  { optionId: 'allow_always', name: 'Toujours autoriser', kind: 'allow_always' },
  { optionId: 'reject_once', name: 'Refuser', kind: 'reject_once' },
]

/** The limit for the output in a report. Without it, a command that prints a lot would overload the application. */
const MAX_SHOWN = 200_000
const REPORT_EVERY_MS = 100

export interface Step {
  kind: ToolKind
  title: string
  rawInput?: Record<string, unknown>
  content?: ToolCallContent[]
  paths?: readonly string[]
  /** Data for the approval view: what the step deletes or publishes. */
  notice?: { delete?: object; publish?: string[] }
  /** True for a step that needs a permission in every mode except the unrestricted one. */
  grave?: boolean
  /** Withdraws the question for this step when it aborts. */
  takeBack?: AbortSignal
}

export function textContent(text: string): ToolCallContent {
  return { type: 'content', content: { type: 'text', text } }
}

/** One answer to the person: what the agent says, plans and does, and what the person allows. */
export class Turn {
  readonly client: AgentContext
  readonly session: Session
  readonly signal: AbortSignal
  readonly #pauseMs: number
  readonly #allowed: Set<string>
  #said = ''

  constructor(client: AgentContext, session: Session, signal: AbortSignal, pauseMs: number, allowed: Set<string>) {
    this.client = client
    this.session = session
    this.signal = signal
    this.#pauseMs = pauseMs
    this.#allowed = allowed
  }

  get said(): string {
    return this.#said
  }

  update(update: Record<string, unknown>): Promise<void> {
    return this.client.notify<unknown>('session/update', { sessionId: this.session.sessionId, update })
  }

  async pause(steps = 1): Promise<void> {
    this.signal.throwIfAborted()
    if (this.#pauseMs > 0) await wait(this.#pauseMs * steps, undefined, { signal: this.signal })
  }

  /** Says a text word by word. */
  async say(text: string): Promise<void> {
    for (const piece of `${text}\n\n`.match(/\s*\S+\s*/g) ?? []) {
      this.#said += piece
      await this.update({ sessionUpdate: 'agent_message_chunk', content: { type: 'text', text: piece } })
      await this.pause()
    }
  }

  /** Shows the steps of the work. `done` tells of each step before the current one whether it succeeded. */
  async plan(steps: readonly string[], done: readonly boolean[]): Promise<void> {
    const status = (at: number) => (done[at] ? 'completed' : at === done.length ? 'in_progress' : 'pending')
    const entries = steps.map((content, at) => ({ content, priority: 'medium', status: status(at) }))
    await this.update({ sessionUpdate: 'plan', entries })
  }

  /** Runs one step, after asking the person if necessary. Returns false if they refuse or the step fails. */
  async step(step: Step, act: (show: (text: string) => Promise<void>) => unknown): Promise<boolean> {
    const toolCallId = `call_${randomBytes(6).toString('hex')}`
    const locations = (step.paths ?? []).map((path) => ({ path }))
    const { kind, title, rawInput = {}, content = [] } = step
    const call = { toolCallId, kind, title, rawInput, content, locations }
    const report = (status: string, shown = content) =>
      this.update({ sessionUpdate: 'tool_call_update', toolCallId, status, content: shown })

    await this.update({ sessionUpdate: 'tool_call', status: 'pending', ...call })
    await this.pause(8)
    if (this.#mustAsk(step) && !(await this.#ask(step, call))) {
      await report('failed')
      this.signal.throwIfAborted()
      return false
    }
    await report('in_progress')
    let shown = ''
    try {
      let reported = 0
      await act(async (text) => {
        shown = `${shown}${text}`.slice(-MAX_SHOWN)
        if (Date.now() - reported < REPORT_EVERY_MS) return
        reported = Date.now()
        await report('in_progress', [...content, textContent(shown)])
      })
      await report('completed', shown ? [...content, textContent(shown)] : content)
      return true
    } catch (error) {
      const reason = error instanceof Error ? error.message : String(error)
      await report('failed', [...content, textContent(`${shown}${reason}`)])
      this.signal.throwIfAborted()
      return false
    }
  }

  #mustAsk({ kind, grave }: Step): boolean {
    const { mode } = this.session
    if (grave) return mode !== 'unrestricted'
    if (kind === 'read' || kind === 'search' || kind === 'think' || this.#allowed.has(kind)) return false
    return mode === 'ask' || (mode === 'edits' && kind !== 'edit')
  }

  async #ask(step: Step, toolCall: { toolCallId: string }): Promise<boolean> {
    const question = {
      sessionId: this.session.sessionId,
      toolCall,
      options: OPTIONS,
      ...(step.notice ? { _meta: { kivo: step.notice } } : {}),
    }
    const { outcome } = await this.client.request<RequestPermissionResponse>(
      'session/request_permission',
      question,
      step.takeBack && { cancellationSignal: step.takeBack },
    )
    if (outcome.outcome !== 'selected') return false
    if (outcome.optionId === 'allow_always') this.#allowed.add(step.kind)
    return outcome.optionId !== 'reject_once'
  }
}
