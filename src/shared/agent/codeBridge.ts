import { isRecord, type JsonRecord } from '../core/json.ts'

/** The limits, ids and message checks that the main process and the bridge script of the Code page share. */

/** The limit for one message from a page to the agent. It applies to the UTF-8 bytes and to the characters. */
export const MAX_SEND_BYTES = 2_097_152
/** The limit for one line of the agent's output, in characters. */
export const MAX_AGENT_LINE = 16_777_216

/** The limits for connections: of one page, of all pages, and of one page in one folder. */
export const MAX_CONNS_PER_PAGE = 6
export const MAX_CONNS = 12
export const MAX_CONNS_PER_FOLDER = 2

/** How many agents one page may start within a sliding minute. */
export const CODE_STARTS = { withGesture: 30, withoutGesture: 15, windowMs: 60_000 } as const

export const FOLDER_ID = /^f_[a-f0-9]{24}$/
export const CONN_ID = /^c_[a-f0-9]{24}$/
export const WORKSPACE_ID = /^[A-Za-z0-9][A-Za-z0-9_.:-]{0,127}$/
const METHOD = /^[A-Za-z_$][A-Za-z0-9_$./-]{0,127}$/

/** The error codes that the application uses when it replies in place of the agent or of a page. */
export const RPC = {
  invalidRequest: -32600,
  methodNotFound: -32601,
  invalidParams: -32602,
  /** Sent to the agent when it cancels a request that the page has not answered. */
  requestCancelled: -32800,
  /** The question was refused, withdrawn or not answered in time, or the person had refused the same shortly before. */
  cancelled: -32001,
  /** The folder is not trusted, so no agent runs in it. */
  untrusted: -32002,
  /** Restoring files from the trash needs a fresh click or key press of the person. */
  restoreGesture: -32003,
} as const

export type RpcId = string | number

export function isRpcId(value: unknown): value is RpcId {
  return typeof value === 'string' || typeof value === 'number'
}

/** A recent folder as pages see it. Pages never get its path. */
export interface FolderView {
  folderId: string
  label: string
  missing?: true
}

/** How a connection ended, as reported to its page. */
export interface CodeExitInfo {
  /** The agent's exit code. Null when a signal ended the process or it never started. */
  code: number | null
  reason: 'stopped' | 'page_closed' | 'app_quit' | 'exited' | 'spawn_failed' | 'signed_out' | 'workspace_account'
  message?: string
}

export type OutgoingRead =
  | { ok: true; kind: 'request'; message: JsonRecord; method: string; id: RpcId }
  | { ok: true; kind: 'notification'; message: JsonRecord; method: string }
  | { ok: true; kind: 'response'; message: JsonRecord; id?: RpcId }
  /** `id` is set when the refused message is a request that can be answered. Without it the page gets no reply. */
  | { ok: false; reason: 'invalid' | 'too_big'; id?: RpcId }

export function utf8Length(text: string): number {
  let bytes = 0
  for (let at = 0; at < text.length; at++) {
    const unit = text.charCodeAt(at)
    if (unit < 0x80) bytes += 1
    else if (unit < 0x800) bytes += 2
    else if (isHighSurrogate(unit) && isLowSurrogate(text.charCodeAt(at + 1))) {
      bytes += 4
      at++
    } else bytes += 3
  }
  return bytes
}

function isHighSurrogate(unit: number): boolean {
  return unit >= 0xd800 && unit <= 0xdbff
}

function isLowSurrogate(unit: number): boolean {
  return unit >= 0xdc00 && unit <= 0xdfff
}

export function readId(value: unknown): RpcId | undefined {
  if (typeof value === 'number') return Number.isSafeInteger(value) ? value : undefined
  if (typeof value !== 'string' || value.length > 128 || /[\0-\x1f]/.test(value)) return undefined
  return value
}

/** Returns a session id that is safe in a URL and in a notification, or null. */
export function safeSessionId(value: unknown): string | null {
  return typeof value === 'string' && /^[A-Za-z0-9_.:-]{1,200}$/.test(value) ? value : null
}

/** Accepts the ids that requests to the agent may use for a session. */
export function isSessionId(value: unknown): value is string {
  return typeof value === 'string' && /^[A-Za-z0-9_-]{1,128}$/.test(value)
}

export function readWorkspaceId(value: unknown): string | undefined {
  return typeof value === 'string' && WORKSPACE_ID.test(value) ? value : undefined
}

/** Parses a page's message and validates its form. Which methods the page may call is decided later. */
export function readOutgoing(text: unknown): OutgoingRead {
  if (typeof text !== 'string' || text === '') return invalid()
  if (text.length > MAX_SEND_BYTES || utf8Length(text) > MAX_SEND_BYTES) {
    return { ok: false, reason: 'too_big', ...withId(requestIdOf(text)) }
  }
  const message = parse(text)
  if (!isRecord(message) || message.jsonrpc !== '2.0') return invalid()
  return Object.hasOwn(message, 'method') ? readCall(message) : readResponse(message)
}

function readCall(message: JsonRecord): OutgoingRead {
  const { method, params } = message
  const id = readId(message.id)
  if (typeof method !== 'string' || !METHOD.test(method)) return invalid(id)
  if (Object.hasOwn(message, 'params') && !isRecord(params)) return invalid(id)
  if (!Object.hasOwn(message, 'id')) return { ok: true, kind: 'notification', message, method }
  // An error response needs a valid id, so this request can't be answered.
  if (id === undefined) return invalid()
  return { ok: true, kind: 'request', message, method, id }
}

function readResponse(message: JsonRecord): OutgoingRead {
  const { error } = message
  const id = readId(message.id)
  if (message.id !== null && id === undefined) return invalid()
  if (Object.hasOwn(message, 'result') === Object.hasOwn(message, 'error')) return invalid()
  const isError = isRecord(error) && Number.isInteger(error.code) && typeof error.message === 'string'
  if (Object.hasOwn(message, 'error') && !isError) return invalid()
  return { ok: true, kind: 'response', message, ...withId(id) }
}

/** Returns the request id of an oversized message for its refusal, unless the text costs too much to parse. */
function requestIdOf(text: string): RpcId | undefined {
  if (text.length > 4 * MAX_SEND_BYTES) return undefined
  const message = parse(text)
  return isRecord(message) && Object.hasOwn(message, 'method') ? readId(message.id) : undefined
}

function parse(text: string): unknown {
  try {
    return JSON.parse(text)
  } catch {
    return undefined
  }
}

function invalid(id?: RpcId): OutgoingRead {
  return { ok: false, reason: 'invalid', ...withId(id) }
}

function withId(id: RpcId | undefined): { id?: RpcId } {
  return id === undefined ? {} : { id }
}

export function rpcError(id: RpcId, code: number, message: string) {
  return { jsonrpc: '2.0', id, error: { code, message } } as const
}
