import { isRecord, type JsonRecord, recordOf } from '../core/json.ts'
import { isRpcId, type RpcId } from './codeBridge.ts'

/** Reads the agent's activity from single protocol messages, and decides what keeps the computer awake. */

const BACKGROUND_UPDATE = '_kivo/background/update'
const COMMAND_ID = /^[A-Za-z0-9_-]{1,128}$/
const MAX_TRACKED_BACKGROUND = 64

const WRITING_KINDS = ['edit', 'delete', 'move']
const TOOL_STATUSES = ['pending', 'in_progress', 'completed', 'failed'] as const
const MAX_ENTRIES = 50
const MAX_PATH = 4096
const MAX_TOOL_CALL_ID = 256

/** How long a connection that only waits for the person keeps the computer awake. */
const AWAIT_AWAKE_MS = 30 * 60_000

function readBackgroundUpdate(message: JsonRecord): { commandId: string; running: boolean } | null {
  const { method, params } = message
  if (method !== BACKGROUND_UPDATE || Object.hasOwn(message, 'id') || !isRecord(params)) return null
  const { commandId, status } = params
  if (typeof commandId !== 'string' || !COMMAND_ID.test(commandId)) return null
  return { commandId, running: status === 'running' }
}

/** Updates the ids of a connection's running background commands. Returns true when they changed. */
export function trackBackground(running: Set<string>, message: JsonRecord): boolean {
  const update = readBackgroundUpdate(message)
  if (!update) return false
  const { commandId } = update
  if (!update.running) return running.delete(commandId)
  if (running.has(commandId) || running.size >= MAX_TRACKED_BACKGROUND) return false
  running.add(commandId)
  return true
}

/** The files that a tool call will touch or has touched. */
export interface ToolTouch {
  toolCallId: string
  paths: string[]
  /** Null when the message doesn't say it. */
  writes: boolean | null
  status: (typeof TOOL_STATUSES)[number] | null
}

export function toolTouch({ method, params }: JsonRecord): ToolTouch | null {
  const update = recordOf(params).update
  if (method !== 'session/update' || !isRecord(update)) return null
  const { sessionUpdate } = update
  return sessionUpdate === 'tool_call' || sessionUpdate === 'tool_call_update' ? readToolCall(update) : null
}

function readToolCall({ toolCallId, kind, status, locations, content }: JsonRecord): ToolTouch | null {
  if (typeof toolCallId !== 'string' || toolCallId === '' || toolCallId.length > MAX_TOOL_CALL_ID) return null
  const diffs = namedPaths(content, (entry) => entry.type === 'diff')
  return {
    toolCallId,
    paths: [...new Set([...namedPaths(locations), ...diffs])],
    writes: diffs.length > 0 || (typeof kind === 'string' ? WRITING_KINDS.includes(kind) : null),
    status: TOOL_STATUSES.find((known) => known === status) ?? null,
  }
}

/** The agent's request for permission to run a tool call. */
export interface ToolQuestion {
  readonly requestId: RpcId
  readonly call: ToolTouch
  /** The ids of the options that allow the tool call. */
  readonly allowing: readonly unknown[]
}

export function toolQuestion({ method, id, params }: JsonRecord): ToolQuestion | null {
  const { toolCall, options } = recordOf(params)
  const call = method === 'session/request_permission' && isRecord(toolCall) ? readToolCall(toolCall) : null
  if (!call || !isRpcId(id)) return null
  const offered = Array.isArray(options) ? options.map(recordOf) : []
  const allowing = offered.filter(({ kind }) => String(kind).startsWith('allow')).map(({ optionId }) => optionId)
  return { requestId: id, call, allowing }
}

/** Returns true when the person's answer to the permission request allows the tool call. */
export function letsRun({ allowing }: ToolQuestion, { result }: JsonRecord): boolean {
  const { outcome, optionId } = recordOf(recordOf(result).outcome)
  return outcome === 'selected' && allowing.includes(optionId)
}

function namedPaths(entries: unknown, counts: (entry: JsonRecord) => boolean = () => true): string[] {
  if (!Array.isArray(entries)) return []
  return entries.slice(0, MAX_ENTRIES).flatMap((entry) => {
    const path = isRecord(entry) && counts(entry) ? entry.path : undefined
    return typeof path === 'string' && path.length <= MAX_PATH ? [path] : []
  })
}

/** Returns the id of a request that opens a turn, or null for any other message. */
export function promptRequestId({ method, id }: JsonRecord): RpcId | null {
  return method === 'session/prompt' && isRpcId(id) ? id : null
}

/** Returns the id of the request that a response answers, or null when the message is no response. */
export function responseId(message: JsonRecord): RpcId | null {
  const answers = Object.hasOwn(message, 'result') || Object.hasOwn(message, 'error')
  return answers && !Object.hasOwn(message, 'method') && isRpcId(message.id) ? message.id : null
}

/** Returns the id of the request that its sender cancels with this message. */
export function cancelledRequest({ method, params }: JsonRecord): RpcId | undefined {
  const { requestId } = recordOf(params)
  return method === '$/cancel_request' && isRpcId(requestId) ? requestId : undefined
}

/** A working connection keeps the computer awake. One that only waits for the person does so for a limited time. */
export function connHoldsAwake(conn: { computing: boolean; waitingSince: number | null }, now: number): boolean {
  return conn.computing || (conn.waitingSince !== null && now - conn.waitingSince < AWAIT_AWAKE_MS)
}

export interface KeepAwakeInput {
  enabled: boolean
  /** The number of connections that keep the computer awake. */
  codeWorking: number
  recording: boolean
  kivoBot: boolean
}

type KeepAwakeReason = 'code' | 'meeting' | 'kivobot'

export function keepAwakeReasons({ enabled, codeWorking, recording, kivoBot }: KeepAwakeInput): KeepAwakeReason[] {
  if (!enabled) return []
  const reasons: [KeepAwakeReason, boolean][] = [
    ['code', Number.isFinite(codeWorking) && codeWorking > 0],
    ['meeting', recording],
    ['kivobot', kivoBot],
  ]
  return reasons.filter(([, holds]) => holds).map(([reason]) => reason)
}
