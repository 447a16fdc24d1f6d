import {
  letsRun,
  promptRequestId,
  responseId,
  type ToolQuestion,
  type ToolTouch,
  toolQuestion,
  toolTouch,
} from '../../shared/agent/codeActivity.ts'
import type { RpcId } from '../../shared/agent/codeBridge.ts'
import { readRemoteAnswer } from '../../shared/agent/codeRemote.ts'
import type { JsonRecord } from '../../shared/core/json.ts'

/** What a message tells of the agent's work. */
export type AgentNews = 'turn begins' | 'turn ends' | CallNews | undefined

export interface CallNews {
  readonly toolCallId: string
  /** An announced call may run already, or ask for permission yet. */
  readonly state: 'announced' | 'asks' | 'begun'
  /** The files that it changes by the agent's own word. */
  readonly writes: readonly string[]
}

interface ToolCall {
  readonly paths: readonly string[]
  /** Null as long as no report tells. */
  readonly writes: boolean | null
  /** The person was asked for permission and has not given it. */
  readonly isHeld: boolean
}

const MAX_OPEN = 500
const MAX_CALLS = 2000
/** For so long after a tool's last report a change on the disk is its work. */
const TOOL_GRACE_MS = 3000
/** So far the time that a disk notes may be behind. */
const DISK_CLOCK_MS = 10

/** When the agent of a connection works, and when it only waits for the person. */
export class AgentCalls {
  /** The requests that the agent works on. */
  readonly #turns = new Set<RpcId>()
  #endedAt = Number.NEGATIVE_INFINITY
  readonly #calls = new Map<string, ToolCall>()
  /** Calls that are not over. True for those that surely run: the others may run, too, or only be announced. */
  readonly #open = new Map<string, boolean>()
  readonly #questions = new Map<RpcId, ToolQuestion>()
  #lastToolAt = Number.NEGATIVE_INFINITY
  /** The last time in which the agent did nothing but wait for the person. */
  #waited = { from: Number.NEGATIVE_INFINITY, until: Number.NEGATIVE_INFINITY }

  get isInTurn(): boolean {
    return this.#turns.size > 0
  }

  /** Whether the agent does nothing but wait for the person. */
  get isWaiting(): boolean {
    return this.#waited.until === Number.POSITIVE_INFINITY
  }

  /** When the last turn ended. */
  get endedAt(): number {
    return this.#endedAt
  }

  /** When the agent last went on after it had waited, by the disk's clock; infinite while it waits. */
  get waitedUntil(): number {
    return this.#waited.until - DISK_CLOCK_MS
  }

  fromPage(message: JsonRecord, now: number): AgentNews {
    const turn = promptRequestId(message)
    if (turn !== null) {
      this.#turns.add(turn)
      return 'turn begins'
    }
    const answered = responseId(message)
    const question = answered === null ? undefined : this.#questions.get(answered)
    return question && this.#answer(question, letsRun(question, message), now)
  }

  fromAgent(message: JsonRecord, now: number): AgentNews {
    const answered = responseId(message)
    if (answered !== null && this.#turns.delete(answered)) return this.#turns.size === 0 ? this.#end(now) : undefined
    const question = toolQuestion(message)
    if (question) return this.#ask(question, now)
    const remote = readRemoteAnswer(message)
    if (remote) {
      const asked = [...this.#questions.values()].find(({ requestId }) => `${requestId}` === `${remote.requestId}`)
      return asked && this.#answer(asked, remote.outcome === 'allowed', now)
    }
    const report = toolTouch(message)
    return report ? this.#report(report, now) : undefined
  }

  /** The agent is gone: it answers nothing any more. */
  stop(now: number): AgentNews {
    if (!this.isInTurn) return undefined
    this.#turns.clear()
    return this.#end(now)
  }

  /** Whether what changed at that time did while the agent's tools worked. */
  workedAt(at: number): boolean {
    if (at > this.#waited.from && at < this.waitedUntil) return false
    return (this.isInTurn || at <= this.#endedAt) && (this.#open.size > 0 || at - this.#lastToolAt <= TOOL_GRACE_MS)
  }

  /** False while the agent has only announced what it will do: it may ask for permission yet. */
  hasBegun(now: number): boolean {
    return this.#runs || now - this.#lastToolAt <= TOOL_GRACE_MS
  }

  get #runs(): boolean {
    return [...this.#open.values()].includes(true)
  }

  #end(now: number): AgentNews {
    if (this.#open.size > 0) this.#lastToolAt = now
    this.#open.clear()
    this.#questions.clear()
    this.#endedAt = now
    this.#noteWaiting(now)
    return 'turn ends'
  }

  #ask(question: ToolQuestion, now: number): AgentNews {
    const { requestId, call } = question
    this.#note(call, true)
    this.#open.delete(call.toolCallId)
    this.#questions.set(requestId, question)
    this.#noteWaiting(now)
    return { toolCallId: call.toolCallId, state: 'asks', writes: [] }
  }

  #answer({ requestId, call: { toolCallId } }: ToolQuestion, isAllowed: boolean, now: number): AgentNews {
    this.#questions.delete(requestId)
    const call = this.#calls.get(toolCallId)
    if (isAllowed && call) {
      this.#calls.set(toolCallId, { ...call, isHeld: false })
      this.#open.set(toolCallId, true)
      this.#lastToolAt = now
    }
    this.#noteWaiting(now)
    return isAllowed ? { toolCallId, state: 'begun', writes: call?.writes ? call.paths : [] } : undefined
  }

  #report(report: ToolTouch, now: number): AgentNews {
    const { toolCallId, status } = report
    const known = this.#calls.get(toolCallId)
    const isOver = status === 'completed' || status === 'failed'
    const runs = status === 'in_progress'
    // The question can be settled without a word of it: on another device, or by the agent itself.
    const wasAsked = (isOver || runs) && this.#dropQuestion(toolCallId)
    const isHeld = known?.isHeld === true && !runs && !(wasAsked && status === 'completed')
    const { paths, writes } = this.#note(report, isHeld)
    if (isOver) this.#open.delete(toolCallId)
    if (!isHeld) {
      if (isOver || runs) this.#lastToolAt = now
      const isNew = !this.#open.has(toolCallId) && (status === 'pending' || !known)
      if (!isOver && (runs || isNew) && this.#open.size < MAX_OPEN) this.#open.set(toolCallId, runs)
    }
    this.#noteWaiting(now)
    if (isHeld) return undefined
    const state = isOver || this.#open.get(toolCallId) ? 'begun' : 'announced'
    // A report that does not say whether the call writes may come before the one that does.
    const isUnclear = writes === null && !known?.paths.length
    return { toolCallId, state, writes: status === 'failed' || writes === false || isUnclear ? [] : paths }
  }

  #dropQuestion(toolCallId: string): boolean {
    const asked = [...this.#questions.values()].filter(({ call }) => call.toolCallId === toolCallId)
    for (const { requestId } of asked) this.#questions.delete(requestId)
    return asked.length > 0
  }

  /** Later reports of a call often leave out what earlier ones said. */
  #note({ toolCallId, paths, writes }: ToolTouch, isHeld: boolean): ToolCall {
    const known = this.#calls.get(toolCallId)
    const call = {
      paths: [...new Set([...(known?.paths ?? []), ...paths])],
      writes: writes ?? known?.writes ?? null,
      isHeld,
    }
    if (this.#calls.size > MAX_CALLS) this.#calls.clear()
    this.#calls.set(toolCallId, call)
    return call
  }

  #noteWaiting(now: number): void {
    const isWaiting = this.#questions.size > 0 && !this.#runs
    if (isWaiting === this.isWaiting) return
    this.#waited = isWaiting ? { from: now, until: Number.POSITIVE_INFINITY } : { ...this.#waited, until: now }
  }
}
