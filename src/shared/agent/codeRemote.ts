import type { RemoteOutcome } from '../approvals/kinds.ts'
import { isRecord, type JsonRecord, recordOf } from '../core/json.ts'
import { isRpcId, isSessionId, type RpcId } from './codeBridge.ts'
import { isPermissionMode, type PermissionMode } from './codeSettings.ts'

/**
 * Remote control of a session from another device: the messages about it between the application and the agent. The
 * remote control itself doesn't pass through the application.
 */

export const REMOTE_CHECK = '_kivo/remote/check'
export const REMOTE_START = '_kivo/remote/start'
export const REMOTE_STOP = '_kivo/remote/stop'
export const REMOTE_ACCEPT = '_kivo/remote/accept'
export const REMOTE_STATE = '_kivo/remote/state'
export const REMOTE_NOTICE = '_kivo/remote/notice'

export const MIN_REMOTE_VERSION = '0.7.0'

const STATES = ['connecting', 'waiting', 'confirming', 'attached', 'reconnecting', 'stopped'] as const
const REASONS = ['stopped', 'bye', 'auth', 'refused', 'agent_exit'] as const

const MAX_CLIENT = 80
const MAX_TEXT = 300

export interface RemoteState {
  sessionId: string | null
  state: (typeof STATES)[number]
  /** The number of the remote page that asks to connect. The application's answer must repeat it. */
  attach?: number
  client?: string
  reason?: (typeof REASONS)[number]
  message?: string
}

/** A connection whose session can be controlled from another device. */
export interface RemoteView extends RemoteState {
  connId: string
  /** The number of permission requests that were answered on the other device. */
  remoteAnswers: number
  notice?: { text: string; at: number }
}

/** True for the messages that only the application may exchange with the agent. A page that sends one is refused. */
export function isRemoteMethod(method: unknown): boolean {
  return typeof method === 'string' && method.startsWith('_kivo/remote/')
}

/** The server path that connects an agent with the remote page that controls it. */
const RELAY_PATH = /\/code\/rc(?:\/|$)/
const MAX_DECODINGS = 4

/**
 * Returns true when a page would connect to the remote page's side of the relay with this WebSocket address. The path
 * is decoded repeatedly, because a lenient server may accept any spelling of it.
 */
export function isRelaySocket(address: unknown): boolean {
  const url = typeof address === 'string' ? URL.parse(address) : null
  if (url?.protocol !== 'ws:' && url?.protocol !== 'wss:') return false
  let path = url.pathname
  for (let times = 0; times < MAX_DECODINGS; times++) {
    try {
      const decoded = decodeURIComponent(path)
      if (decoded === path) break
      path = decoded
    } catch {
      return true
    }
  }
  return RELAY_PATH.test(path.replace(/[\\/]+/g, '/').toLowerCase())
}

/** Returns untrusted text as one line without hidden characters, cut to `max`. */
function line(value: unknown, max: number): string {
  if (typeof value !== 'string') return ''
  return value
    .replace(/[\0-\x1f\x7f-\x9f]/g, ' ')
    .replace(/\p{Default_Ignorable_Code_Point}/gu, '')
    .replace(/\s+/g, ' ')
    .trim()
    .slice(0, max)
}

function sessionOf({ sessionId }: JsonRecord): string | null {
  return isSessionId(sessionId) ? sessionId : null
}

function noticeParams(message: JsonRecord, method: string): JsonRecord | undefined {
  if (message.method !== method || Object.hasOwn(message, 'id')) return undefined
  return isRecord(message.params) ? message.params : undefined
}

export function readRemoteState(message: JsonRecord): RemoteState | undefined {
  const params = noticeParams(message, REMOTE_STATE)
  const state = STATES.find((name) => name === params?.state)
  if (!params || !state) return undefined

  const read: RemoteState = { sessionId: sessionOf(params), state }
  if (state === 'confirming') {
    const { attach } = params
    if (typeof attach !== 'number' || !Number.isSafeInteger(attach) || attach <= 0) return undefined
    read.attach = attach
  }
  if (state === 'confirming' || state === 'attached') {
    const client = line(params.client, MAX_CLIENT)
    if (client) read.client = client
  }
  if (state === 'stopped') {
    const reason = REASONS.find((name) => name === params.reason)
    const text = line(params.message, MAX_TEXT)
    if (reason) read.reason = reason
    if (text) read.message = text
  }
  return read
}

export function readRemoteNotice(message: JsonRecord): { sessionId: string | null; text: string } | undefined {
  const params = noticeParams(message, REMOTE_NOTICE)
  const text = line(params?.text, MAX_TEXT)
  return params && text ? { sessionId: sessionOf(params), text } : undefined
}

/** Returns the id of the agent's request that needs no answer any more. */
export function withdrawnRequest({ method, params }: JsonRecord): RpcId | undefined {
  const { requestId } = recordOf(params)
  return method === '_kivo/permission/withdrawn' && isRpcId(requestId) ? requestId : undefined
}

/** Returns the answer that the person gave on the other device, or undefined for any other message. */
export function readRemoteAnswer(message: JsonRecord): { requestId: RpcId; outcome: RemoteOutcome } | undefined {
  const requestId = withdrawnRequest(message)
  const { by, outcome } = recordOf(message.params)
  if (requestId === undefined || by !== 'remote') return undefined
  return { requestId, outcome: outcome === 'allowed' || outcome === 'refused' ? outcome : 'cancelled' }
}

type RemoteCheck =
  | { ok: true; mode: PermissionMode; blur: string; active: string | null }
  | { ok: false; reason: string; message: string }

/** Parses the agent's reply about sharing a session: allowed, with the facts that the person must know, or refused. */
export function readCheck(reply: JsonRecord | null): RemoteCheck | undefined {
  if (isRecord(reply?.error)) {
    const { message, data } = reply.error
    const { reason } = recordOf(data)
    return { ok: false, message: line(message, MAX_TEXT), reason: typeof reason === 'string' ? reason : 'refused' }
  }
  const { ok, mode, blur, active } = recordOf(reply?.result)
  if (ok !== true) return undefined
  if (!isPermissionMode(mode)) return { ok: false, message: '', reason: 'mode' }
  const { mode: level } = recordOf(blur)
  return { ok: true, mode, blur: typeof level === 'string' ? level : 'unknown', active: sessionOf(recordOf(active)) }
}

const NOTICE_SHOWN_MS = 8000
type Shown = 'confirming' | 'attached' | 'reconnecting' | 'waiting'

/** The state of remote control as a window and the tray show it. "" means that no session is shared. */
export interface RemoteIndicator {
  readonly state: Shown | ''
  readonly client?: string
  readonly notice?: string
}

/** Returns what a window shows for its page's connections: the most important state and the latest notice. */
export function remoteIndicator(views: readonly RemoteView[], now: number): RemoteIndicator {
  const live = views.filter(({ state }) => state !== 'stopped')
  const notice = live
    .flatMap((view) => view.notice ?? [])
    .filter(({ at }) => now - at < NOTICE_SHOWN_MS)
    .reduce<RemoteView['notice']>((newest, each) => (newest && newest.at > each.at ? newest : each), undefined)
  const first = (wanted: Shown) => live.find(({ state }) => state === wanted)
  const telling = first('confirming') ?? first('attached') ?? first('reconnecting') ?? live[0]
  if (!telling) return { state: '' }
  const { state, client } = telling
  return {
    state: state === 'confirming' || state === 'attached' || state === 'reconnecting' ? state : 'waiting',
    ...(client && { client }),
    ...(notice && { notice: notice.text }),
  }
}
