import { PROTOCOL } from '../config.ts'
import { CHAT_ID } from '../core/deepLink.ts'
import { isRecord } from '../core/json.ts'

/** The chats that the site pins to the menus of the application's icon. */

const MAX_PINNED = 10
const MAX_PINNED_TITLE = 60
const MAX_LISTED = 200
const MAX_RAW_TITLE = 1000

export interface PinnedChat {
  readonly id: string
  readonly title: string
}

const UNSEEN = /[\0-\x1f\x7f-\x9f\u061c\u200b-\u200f\u202a-\u202e\u2060-\u2064\u2066-\u2069\ufeff]/g

/** Returns a title as one short line without hidden characters. */
export function menuTitle(raw: string, max = MAX_PINNED_TITLE): string {
  const text = raw.replace(UNSEEN, ' ').replace(/\s+/g, ' ').trim()
  const letters = [...text]
  return letters.length <= max
    ? text
    : `${letters
        .slice(0, max - 1)
        .join('')
        .trimEnd()}…`
}

/** Reads the site's list of pinned chats. Returns undefined when any entry is invalid. */
export function readPinned(raw: unknown): PinnedChat[] | undefined {
  if (!Array.isArray(raw) || raw.length > MAX_LISTED) return undefined
  const pinned: PinnedChat[] = []
  for (const item of raw) {
    if (!isRecord(item)) return undefined
    const { id, title = '' } = item
    if (typeof id !== 'string' || !CHAT_ID.test(id) || typeof title !== 'string') return undefined
    if (pinned.some((chat) => chat.id === id)) continue
    if (pinned.length === MAX_PINNED) break
    pinned.push({ id, title: menuTitle(title.slice(0, MAX_RAW_TITLE)) })
  }
  return pinned
}

export function samePinned(a: readonly PinnedChat[], b: readonly PinnedChat[]): boolean {
  return a.length === b.length && a.every(({ id, title }, at) => b[at]?.id === id && b[at]?.title === title)
}

/** Returns the menu entries of the pinned chats. They show titles only if the person allowed it. */
export function pinnedEntries(
  pinned: readonly PinnedChat[],
  showTitles: boolean,
  hidden: (place: number) => string,
  untitled: string,
): { id: string; label: string }[] {
  return pinned
    .slice(0, MAX_PINNED)
    .map(({ id, title }, at) => ({ id, label: showTitles ? title || untitled : hidden(at + 1) }))
}

export const pinnedLink = (id: string) => `${PROTOCOL}://c/${id}`
