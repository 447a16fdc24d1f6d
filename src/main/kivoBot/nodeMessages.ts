/*
 * Turns untyped text from the service into checked frames and prepares what the computer sends
 * back, without opening a connection or keeping state. Incoming text goes through
 * `readServerMessage`, which picks a reader by the `t` member and returns a typed frame with
 * camelCase names, or undefined. Names, results and file paths are cleaned or shortened for
 * sending, and a site's origin becomes an address only after `serviceAt` has accepted it. When a
 * connection closes, its code decides whether to connect again, and `backoffMs` gives the wait.
 */
import type { TaskOffer as ShownOffer } from '../../shared/approvals/details.ts'
import { isRecord, recordOf } from '../../shared/core/json.ts'
import { clamp, isFiniteNumber } from '../../shared/core/payload.ts'

/** The messages between the service and a computer that takes tasks from it. */

const NODE_PATH = '/api/v1/kivo-bot/node'
const PAIR_START_PATH = '/api/v1/kivo-bot/nodes/pair/start'
const PROTOCOL_VERSION = 1
export const HEARTBEAT_MS = 25_000
export const SILENT_MS = 90_000
export const HANDSHAKE_MS = 15_000

const TITLE_MAX = 120
const PROMPT_MAX = 4000
const RESULT_MAX = 8000
const FILES_MAX = 50
const FILE_NAME_MAX = 120
const MESSAGE_MAX = 65_536
const NONCE_MAX = 128
const NONCE_MIN = 16
const WORKSPACE_MAX = 255
const REASON_MAX = 200
const COUNT_MAX = 999
const COMPUTER_NAME_MAX = 64

const UUID = /^[0-9a-f]{8}-[0-9a-f]{4}-[0-9a-f]{4}-[0-9a-f]{4}-[0-9a-f]{12}$/
const DIGEST = /^[0-9a-f]{64}$/
/**
 * `URL.hostname` keeps the brackets of an IPv6 address, so `::1` without them would not match.
 */
const LOOPBACK = ['localhost', '127.0.0.1', '[::1]']
/**
 * Covers control characters, zero-width characters, line separators, direction marks and the byte
 * order mark. The `g` flag suits `replace`; with `test` the pattern would carry its position from
 * one call to the next.
 */
const HIDDEN = /[\0-\x1f\x7f-\x9f\u200b-\u200f\u2028-\u202e\u2066-\u2069\ufeff]+/g

/** A task that the service offers. Its texts stay exactly as received, because the digest covers them. */
export interface NodeOffer extends ShownOffer {
  readonly offerId: string
  readonly mode: 'ask' | 'folder'
  readonly workspaceId: string
  /** The digest of the account that the agent must be signed in to. */
  readonly account: string
  readonly sha256: string
}

type NodeStatus = 'pending' | 'active'

export interface NodeServerState {
  readonly node: NodeStatus
  readonly bot: 'paused' | 'active' | null
  readonly offers: number
  readonly unread: number
  readonly nextAt: number | null
}

/**
 * The keys of `READERS` are typed by these tags, so a new kind of message doesn't compile until it
 * has a reader.
 */
export type ServerFrame =
  | { readonly t: 'challenge'; readonly nonce: string }
  | { readonly t: 'ready'; readonly nodeId: string; readonly status: NodeStatus }
  | { readonly t: 'state'; readonly state: NodeServerState }
  | { readonly t: 'offer'; readonly offer: NodeOffer }
  | { readonly t: 'cancel' | 'go'; readonly offerId: string }
  | { readonly t: 'pong' }
  | { readonly t: 'bye'; readonly reason: string }

export type FailureCode =
  | 'hash_mismatch'
  | 'folder_missing'
  | 'busy'
  | 'not_trusted'
  | 'error'
  | 'kivo_cli_missing'
  | 'needs_login'
  | 'wrong_account'
  | 'cancelled'
  | 'timeout'

export type TaskState = 'running' | 'waiting_permission'

export type NodeFrame =
  | { readonly t: 'ping' | 'unlink' }
  | { readonly t: 'accepted'; readonly offer_id: string; readonly sha256: string; readonly folder_label: string }
  | { readonly t: 'refused'; readonly offer_id: string }
  | { readonly t: 'result'; readonly offer_id: string; readonly text: string; readonly files: readonly string[] }
  | { readonly t: 'failed'; readonly offer_id: string; readonly code: FailureCode }
  | { readonly t: 'progress'; readonly offer_id: string; readonly state: TaskState }

// Addresses

function serviceAt(siteOrigin: string): URL | undefined {
  const url = URL.parse(siteOrigin)
  // A bare origin parses with the path `/`. A longer path, a query or a user name is refused
  // rather than dropped.
  if (!url || url.username || url.password || url.search || url.hash || url.pathname !== '/') return undefined
  const isLocal = url.protocol === 'http:' && LOOPBACK.includes(url.hostname)
  return url.protocol === 'https:' || isLocal ? url : undefined
}

/** Returns the address of the connection, or nothing when the site can't be reached securely. */
export function nodeUrl(siteOrigin: string): string | undefined {
  const url = serviceAt(siteOrigin)
  return url && `${url.protocol === 'https:' ? 'wss' : 'ws'}://${url.host}${NODE_PATH}`
}

export function pairStartUrl(siteOrigin: string): string | undefined {
  const url = serviceAt(siteOrigin)
  return url && `${url.protocol}//${url.host}${PAIR_START_PATH}`
}

// The computer's identity

/** Returns the text that the computer signs to prove that it is the one that was paired. */
export function challengeText(nodeId: string, nonce: string): string {
  // The service must build the same text to check the signature, so the prefix, the order and the
  // separators can't change on one side alone.
  return `kivobot-node|v1|${nodeId}|${nonce}`
}

export function helloMessage(nodeId: string, appVersion: string, sig: string): object {
  return { t: 'hello', v: PROTOCOL_VERSION, node_id: nodeId, app: { version: appVersion }, sig }
}

// Messages from the service

const points = (text: string) => Array.from(text).length
const isText = (value: unknown, max: number): value is string => typeof value === 'string' && points(value) <= max
/**
 * Trimmed for the test only. The value keeps its outer spaces, because the digest covers them.
 */
const isFilled = (value: unknown, max: number): value is string => isText(value, max) && value.trim() !== ''
const matches = (value: unknown, pattern: RegExp): value is string => typeof value === 'string' && pattern.test(value)
const isStatus = (value: unknown): value is NodeStatus => value === 'pending' || value === 'active'
/**
 * Gives a whole number from 0 to 999: 3.7 becomes 3, -2 becomes 0, 5000 becomes 999 and the string
 * '7' becomes 0.
 */
const count = (value: unknown) => (isFiniteNumber(value) ? clamp(Math.floor(value), 0, COUNT_MAX) : 0)

export function isUuid(value: unknown): value is string {
  return matches(value, UUID)
}

type Members = Readonly<Record<string, unknown>>

const READERS: Readonly<Record<ServerFrame['t'], (frame: Members) => ServerFrame | undefined>> = {
  challenge: ({ nonce }) =>
    isText(nonce, NONCE_MAX) && nonce.length >= NONCE_MIN ? { t: 'challenge', nonce } : undefined,
  ready: ({ node }) => {
    const { id, status } = recordOf(node)
    return isUuid(id) && isStatus(status) ? { t: 'ready', nodeId: id, status } : undefined
  },
  state: ({ node, bot, offers, unread, watch }) => {
    // Without a valid `node` the whole message is refused, while the other members fall back to
    // null or 0.
    if (!isStatus(node)) return undefined
    const { next_at: nextAt } = recordOf(watch)
    const state = {
      node,
      bot: bot === 'paused' || bot === 'active' ? bot : null,
      offers: count(offers),
      unread: count(unread),
      nextAt: isFiniteNumber(nextAt) ? nextAt : null,
    } as const
    return { t: 'state', state }
  },
  offer: (frame) => {
    const offer = readOffer(frame)
    return offer && { t: 'offer', offer }
  },
  cancel: ({ offer_id: offerId }) => (isUuid(offerId) ? { t: 'cancel', offerId } : undefined),
  go: ({ offer_id: offerId }) => (isUuid(offerId) ? { t: 'go', offerId } : undefined),
  pong: () => ({ t: 'pong' }),
  bye: ({ reason }) => ({ t: 'bye', reason: typeof reason === 'string' ? reason.slice(0, REASON_MAX) : '' }),
}

function readOffer(frame: Members): NodeOffer | undefined {
  const { offer_id: offerId, title, prompt, origin, mode, sha256, account } = frame
  const { expires_at: expiresAt, workspace_id: workspaceId } = frame
  if (!isUuid(offerId) || !isFilled(title, TITLE_MAX) || !isFilled(prompt, PROMPT_MAX)) return undefined
  if ((origin !== 'fil' && origin !== 'task') || (mode !== 'ask' && mode !== 'folder')) return undefined
  // Checks only the form of the digests. Whether `sha256` matches the offer is not decided here.
  if (!isFiniteNumber(expiresAt) || !matches(sha256, DIGEST) || !matches(account, DIGEST)) return undefined
  if (!isText(workspaceId, WORKSPACE_MAX) || workspaceId === '') return undefined
  return { offerId, title, prompt, origin, mode, expiresAt, workspaceId, account, sha256 }
}

/** Parses a message of the service. Returns nothing when any part of it is invalid. */
export function readServerMessage(text: unknown): ServerFrame | undefined {
  if (typeof text !== 'string' || text.length > MESSAGE_MAX) return undefined
  try {
    const frame: unknown = JSON.parse(text)
    // `hasOwn` limits the lookup to the table's own kinds, so a name that objects inherit counts
    // as unknown.
    if (!isRecord(frame) || typeof frame.t !== 'string' || !Object.hasOwn(READERS, frame.t)) return undefined
    return READERS[frame.t as ServerFrame['t']](frame)
  } catch {
    return undefined
  }
}

// Messages to the service

/** Returns the computer's name without hidden characters, or a default name. */
export function cleanComputerName(value: unknown): string {
  // Hidden characters become spaces instead of vanishing, so that words parted by a line break
  // don't run together.
  const words = typeof value === 'string' ? value.replace(HIDDEN, ' ').split(/\s+/).filter(Boolean) : []
  // The cut can fall right after a space, hence the trim that follows it.
  return words.join(' ').slice(0, COMPUTER_NAME_MAX).trim() || 'Mon PC'
}

/** Returns the last name of a path, so that the service never learns where a file lies. */
export function baseName(path: string, max = FILE_NAME_MAX): string {
  // Both separators split, whatever the system, and empty parts are passed over: `a/b/` gives `b`.
  const last = path.split(/[/\\]/).findLast((segment) => segment !== '') ?? ''
  return last.replace(HIDDEN, ' ').replace(/\s+/g, ' ').trim().slice(0, max)
}

export function capResult(text: string, files: readonly string[]): { text: string; files: string[] } {
  // Repeats are removed after the folders, so `a/x.txt` and `b/x.txt` give one name. The cap of 50
  // then applies to distinct names.
  const names = new Set(files.map((path) => baseName(path)).filter((name) => name !== ''))
  return { text: Array.from(text).slice(0, RESULT_MAX).join(''), files: [...names].slice(0, FILES_MAX) }
}

// Closed connections

const FATAL_CLOSE_CODES = [4400, 4401, 4403, 4410, 4413]
const TOO_MANY = 4409
const TOO_MANY_WAIT_MS = 30_000
const MAX_WAIT_MS = 60_000
/**
 * 2 ** 6 gives 64 s, already above the cap of 60 s, so further doublings would change nothing.
 */
const MAX_DOUBLINGS = 6

/** Returns true when it makes no sense to connect again. */
export function isFatalClose(code: number | undefined): boolean {
  return code !== undefined && FATAL_CLOSE_CODES.includes(code)
}

/** Returns true when the service doesn't know this computer any more. */
export function forgetsKey(code: number | undefined): boolean {
  // Both codes are also in `FATAL_CLOSE_CODES`, so for a computer that is no longer known
  // `isFatalClose` is true as well.
  return code === 4401 || code === 4410
}

/** Returns true when the service has received too many attempts and wants a longer delay. */
export function asksForPatience(code: number | undefined): boolean {
  return code === TOO_MANY
}

/**
 * The base doubles with each attempt up to 60 s, and `random` spreads the wait between half and
 * the whole of it. For attempt 3 and random 0.5 that is 8000 × 0.75 = 6000 ms. Code 4409 raises a
 * shorter wait to 30 s but adds nothing to a longer one.
 */
export function backoffMs(attempt: number, random: number, code?: number): number {
  const base = Math.min(MAX_WAIT_MS, 1000 * 2 ** clamp(Math.floor(attempt), 0, MAX_DOUBLINGS))
  const wait = Math.round(base * (0.5 + 0.5 * clamp(random, 0, 1)))
  return asksForPatience(code) ? Math.max(TOO_MANY_WAIT_MS, wait) : wait
}
