import { isSessionId } from '../agent/codeBridge.ts'
import { recordOf } from '../core/json.ts'
import type { TrustBlock } from '../trust/folderTrust.ts'
import { hasHidden, textOf, visible } from './visible.ts'

/** Returns the last name of a path with hidden characters marked, or the whole path when it has no name. */
export function folderName(path: unknown): { text: string; found: boolean } {
  const whole = textOf(path)
  return visible(
    whole
      .split(/[\\/]/)
      .filter((name) => name !== '')
      .at(-1) ?? whole,
  )
}

export interface TrustDetails {
  name: string
  /** The full paths that will be trusted together with the folder. */
  outside: string[]
  hidden: boolean
  blocked?: TrustBlock
}

/** Returns what a trust question shows about a folder and its repository. */
export function trustDetails(folder: string, outside: readonly string[], blocked?: TrustBlock): TrustDetails {
  const name = folderName(folder)
  const paths = outside.map(visible)
  const block = blocked && visible(blocked.path)
  return {
    name: name.text,
    outside: paths.map((path) => path.text),
    hidden: name.found || paths.some((path) => path.found) || block?.found === true,
    ...(blocked && block && { blocked: { reason: blocked.reason, path: block.text } }),
  }
}

const SESSION_DELETE_TITLES = 5
const MAX_SESSION_TITLE = 120

export interface SessionDeleteDetails {
  count: number
  titles: string[]
  more: number
  hidden: boolean
}

/** Returns what a question about deleting sessions shows. `untitled` replaces a missing title. */
export function sessionDeleteDetails(
  titles: readonly (string | null | undefined)[],
  untitled: string,
): SessionDeleteDetails {
  const shown = titles.slice(0, SESSION_DELETE_TITLES).map((given) => {
    const title = given?.trim() || untitled
    return visible(title.length > MAX_SESSION_TITLE ? `${title.slice(0, MAX_SESSION_TITLE - 1)}…` : title)
  })
  return {
    count: titles.length,
    titles: shown.map((title) => title.text),
    more: titles.length - shown.length,
    hidden: shown.some((title) => title.found),
  }
}

export const SESSION_DELETE = '_kivo/session/delete'
const MAX_SESSION_DELETE = 50

export function isSessionDelete(message: unknown): boolean {
  return recordOf(message).method === SESSION_DELETE
}

/** Returns the session ids in a delete request, or undefined when the request is malformed. */
export function readSessionDelete(message: unknown): string[] | undefined {
  const ids = recordOf(recordOf(message).params).sessionIds
  if (!Array.isArray(ids) || ids.length === 0 || ids.length > MAX_SESSION_DELETE) return undefined
  return ids.every(isSessionId) && new Set(ids).size === ids.length ? ids : undefined
}

/** A task that Kivo Bot offers to run on this computer. */
export interface TaskOffer {
  title: string
  prompt: string
  origin: 'fil' | 'task'
  mode: string
  /** A Unix time in seconds. */
  expiresAt: number
}

/** Returns true when the task must ask before every step, even if the folder's mode allows more. */
export function offerForcesAsk(offer: TaskOffer): boolean {
  return offer.mode === 'ask' || offer.origin === 'task' || hasHidden(offer.title) || hasHidden(offer.prompt)
}

export interface OfferDetails {
  kind: 'offer'
  stage: 'pick' | 'launch'
  title: string
  prompt: string
  origin: TaskOffer['origin']
  askOnly: boolean
  folderName: string | undefined
  /** The minutes until the offer expires, rounded up. */
  minutes: number
  hidden: boolean
}

export function offerDetails(offer: TaskOffer, folder: string | undefined, nowMs: number): OfferDetails {
  const [title, prompt] = [visible(offer.title), visible(offer.prompt)]
  const name = folder ? folderName(folder) : undefined
  return {
    kind: 'offer',
    stage: folder ? 'launch' : 'pick',
    title: title.text,
    prompt: prompt.text,
    origin: offer.origin,
    askOnly: offerForcesAsk(offer),
    folderName: name?.text,
    minutes: Math.max(0, Math.ceil((offer.expiresAt * 1000 - nowMs) / 60_000)),
    hidden: title.found || prompt.found || name?.found === true,
  }
}
