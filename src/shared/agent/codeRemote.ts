import type { RemoteOutcome } from '../approvals/kinds.ts'
import { isRecord, type JsonRecord, recordOf } from '../core/json.ts'
import { isRpcId, isSessionId, type RpcId } from './codeBridge.ts'
import { isPermissionMode, type PermissionMode } from './codeSettings.ts'

/**
 * Steering a session from another device: what the application and the agent say to each other about it. Nothing of the
 * steering itself passes through the application.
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
  /** The page that wants to steer, by the number that the answer must carry. */
  attach?: number
  client?: string
  reason?: (typeof REASONS)[number]
  message?: string
}

/** A connection whose session can be steered. */
export interface RemoteView extends RemoteState {
  connId: string
  /** Permission requests that were answered on the other device. */
  remoteAnswers: number
  notice?: { text: string; at: number }
}

/** Only the application speaks with the agent about this: such a message of a page is refused. */
export function isRemoteMethod(method: unknown): boolean {
  return typeof method === 'string' && method.startsWith('_kivo/remote/')
}

/** Where the site's server joins an agent with the page that steers it. */
const RELAY_PATH = /\/code\/rc(?:\/|$)/
const MAX_DECODINGS = 4

/**
 * Whether a page would reach the page's side of that server with this socket. The path is judged as a careless server may
 * read it, for no spelling of it may slip through.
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

/** A text from outside as one line without hidden characters. */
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

/** A request of the agent that needs no answer any more. */
export function withdrawnRequest({ method, params }: JsonRecord): RpcId | undefined {
  const { requestId } = recordOf(params)
  return method === '_kivo/permission/withdrawn' && isRpcId(requestId) ? requestId : undefined
}

/** A permission request that the person answered on the other device. */
export function readRemoteAnswer(message: JsonRecord): { requestId: RpcId; outcome: RemoteOutcome } | undefined {
  const requestId = withdrawnRequest(message)
  const { by, outcome } = recordOf(message.params)
  if (requestId === undefined || by !== 'remote') return undefined
  return { requestId, outcome: outcome === 'allowed' || outcome === 'refused' ? outcome : 'cancelled' }
}

type RemoteCheck =
  | { ok: true; mode: PermissionMode; blur: string; active: string | null }
  | { ok: false; reason: string; message: string }

/** Whether the agent would let a session be steered, and what the person must know of that session. */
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

/** How far sessions are steered from another device, as a window and the tray show it; "" for not at all. */
export interface RemoteIndicator {
  readonly state: Shown | ''
  readonly client?: string
  readonly notice?: string
}

/** What a window tells of its page's connections: the state that matters most, and the newest notice for a while. */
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
