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

/** What a message between the page and the agent means for the agent's work. */
export type AgentNews = 'turn begins' | 'turn ends' | CallNews | undefined

export interface CallNews {
  readonly toolCallId: string
  /** An announced call may already run, or may still ask for permission. */
  readonly state: 'announced' | 'asks' | 'begun'
  /** The files that the call changes, according to the agent. */
  readonly writes: readonly string[]
}

interface ToolCall {
  readonly paths: readonly string[]
  /** Null until a report of the agent says whether the call changes files. */
  readonly writes: boolean | null
  /** True if the agent asked the person for permission and they have not given it. */
  readonly isHeld: boolean
}

const MAX_OPEN = 500
const MAX_CALLS = 2000
/** How long after a tool's last report a change on the disk still counts as the tool's. */
const TOOL_GRACE_MS = 3000
/** How far a file's time may be behind the system's clock. */
const DISK_CLOCK_MS = 10

/**
 * Knows when the agent of a connection works and when it only waits for the person. It follows the messages between the
 * page and the agent, and reads no files.
 */
export class AgentCalls {
  /** The page's requests that the agent has not answered. */
  readonly #turns = new Set<RpcId>()
  #endedAt = Number.NEGATIVE_INFINITY
  readonly #calls = new Map<string, ToolCall>()
  /** The calls that have not ended. False means that a call was announced and may already run. */
  readonly #open = new Map<string, boolean>()
  readonly #questions = new Map<RpcId, ToolQuestion>()
  #lastToolAt = Number.NEGATIVE_INFINITY
  /** The last period in which the agent only waited for the person. `until` is infinite while it waits. */
  #waited = { from: Number.NEGATIVE_INFINITY, until: Number.NEGATIVE_INFINITY }

  get isInTurn(): boolean {
    return this.#turns.size > 0
  }

  /** True while a question of the agent is open and none of its tools runs. */
  get isWaiting(): boolean {
    return this.#waited.until === Number.POSITIVE_INFINITY
  }

  /** When the last turn ended, in the time of `steadyNow`. */
  get endedAt(): number {
    return this.#endedAt
  }

  /** When the agent last stopped waiting for the person, adjusted to file times. Infinite while it waits. */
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

  /** Ends the agent's turns after its process has ended. */
  stop(now: number): AgentNews {
    if (!this.isInTurn) return undefined
    this.#turns.clear()
    return this.#end(now)
  }

  /** Returns true if the agent's tools worked at that time. */
  workedAt(at: number): boolean {
    if (at > this.#waited.from && at < this.waitedUntil) return false
    return (this.isInTurn || at <= this.#endedAt) && (this.#open.size > 0 || at - this.#lastToolAt <= TOOL_GRACE_MS)
  }

  /** Returns false if the agent has only announced its calls, because it may still ask for permission. */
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
    // No message says so when the person answers on another device or the agent withdraws its question.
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
    // The report that says whether the call changes files may follow later.
    const isUnclear = writes === null && !known?.paths.length
    return { toolCallId, state, writes: status === 'failed' || writes === false || isUnclear ? [] : paths }
  }

  #dropQuestion(toolCallId: string): boolean {
    const asked = [...this.#questions.values()].filter(({ call }) => call.toolCallId === toolCallId)
    for (const { requestId } of asked) this.#questions.delete(requestId)
    return asked.length > 0
  }

  /** Merges a report into what is known about its call, because later reports often omit paths and kinds. */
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
