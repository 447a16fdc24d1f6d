import { CHAT_ID } from '../core/deepLink.ts'
import { isRecord } from '../core/json.ts'
import type { Lang } from '../texts/language.ts'
import { t } from '../texts/messages.ts'

/** The tasks that the site works on in the background, and what the application shows about them. */

const ACTIVITY_KINDS = ['answer', 'research', 'image', 'video', 'call'] as const
export type ActivityKind = (typeof ACTIVITY_KINDS)[number]

const MAX_ACTIVITY_ITEMS = 20

/** How long a task must have run before its end is notified. A call never is, because the person ends it themselves. */
const FINISH_NOTICE_AFTER_MS: Readonly<Record<ActivityKind, number>> = {
  answer: 15_000,
  research: 5000,
  image: 5000,
  video: 5000,
  call: Number.POSITIVE_INFINITY,
}

const UPDATE_QUIET_MS = 20_000
const UPDATE_MAX_WAIT_MS = 2 * 3_600_000

/** A task that a page reports. Its id is the id of the conversation. */
export interface ActivityItem {
  readonly id: string
  readonly kind: ActivityKind
}

export interface FinishedWork extends ActivityItem {
  readonly durationMs: number
}

interface ActivitySummary {
  readonly answers: number
  readonly research: number
  /** The number of images and videos. */
  readonly media: number
  readonly call: boolean
  readonly total: number
}

function readItem(entry: unknown): ActivityItem | undefined {
  if (!isRecord(entry) || Object.keys(entry).some((key) => key !== 'id' && key !== 'kind')) return undefined
  const { id } = entry
  const kind = ACTIVITY_KINDS.find((known) => known === entry.kind)
  return typeof id === 'string' && CHAT_ID.test(id) && kind ? { id, kind } : undefined
}

/** Reads the list of tasks that a page works on. One invalid entry refuses the whole list. */
export function readActivity(payload: unknown): ActivityItem[] | undefined {
  if (!Array.isArray(payload) || payload.length > MAX_ACTIVITY_ITEMS) return undefined
  const items = new Map<string, ActivityItem>()
  for (const entry of payload) {
    const item = readItem(entry)
    if (!item) return undefined
    if (!items.has(item.id)) items.set(item.id, item)
  }
  return [...items.values()]
}

/** Merges the tasks of all pages. Several pages may report the same task. */
export class ActivityBoard {
  /** The last list of each page, in the order of their first reports. */
  readonly #byOwner = new Map<number, readonly ActivityItem[]>()
  readonly #live = new Map<string, { kind: ActivityKind; readonly since: number }>()

  /** Stores a page's new list and returns the tasks that no page reports any more. */
  update(owner: number, items: readonly ActivityItem[], now: number): FinishedWork[] {
    this.#byOwner.set(owner, items)
    return this.#merge(now)
  }

  /** Removes a page that was closed or left. Its tasks were not reported as finished, so no notification follows. */
  forget(owner: number, now: number): void {
    if (this.#byOwner.delete(owner)) this.#merge(now)
  }

  #merge(now: number): FinishedWork[] {
    // One page may report a task as an answer while another page knows its exact kind.
    const kinds = new Map<string, ActivityKind>()
    for (const { id, kind } of [...this.#byOwner.values()].flat()) {
      if ((kinds.get(id) ?? 'answer') === 'answer') kinds.set(id, kind)
    }

    const finished: FinishedWork[] = []
    for (const [id, { kind, since }] of this.#live) {
      if (kinds.has(id)) continue
      this.#live.delete(id)
      finished.push({ id, kind, durationMs: Math.max(0, now - since) })
    }
    for (const [id, kind] of kinds) {
      const work = this.#live.get(id)
      if (!work) this.#live.set(id, { kind, since: now })
      else if (kind !== 'answer') work.kind = kind
    }
    return finished
  }

  get busy(): boolean {
    return this.#live.size > 0
  }

  has(id: string): boolean {
    return this.#live.has(id)
  }

  get oldestStart(): number | undefined {
    return this.busy ? Math.min(...[...this.#live.values()].map(({ since }) => since)) : undefined
  }

  summary(): ActivitySummary {
    const works = [...this.#live.values()]
    const count = (...kinds: ActivityKind[]) => works.filter(({ kind }) => kinds.includes(kind)).length
    return {
      answers: count('answer'),
      research: count('research'),
      media: count('image', 'video'),
      call: count('call') > 0,
      total: works.length,
    }
  }
}

/** Returns the tray's text about the running tasks, or null when there are none. */
export function activityLine(lang: Lang, { answers, research, media, call }: ActivitySummary): string | null {
  if (call) return t(lang, 'activity.call')
  if (research > 0) return t(lang, 'activity.research')
  if (media > 0) return t(lang, 'activity.media')
  if (answers > 1) return t(lang, 'activity.answerN', { count: answers })
  return answers === 1 ? t(lang, 'activity.answer1') : null
}

/** The progress bar on a window's taskbar button, in Electron's format. */
export interface ActivityProgress {
  readonly value: number
  readonly mode: 'none' | 'normal' | 'indeterminate'
}

/**
 * Returns the progress bar. It slows down and never fills, because the end of a task is unknown. Windows has an
 * indeterminate bar for this.
 */
export function activityProgress(
  busy: boolean,
  oldestStart: number | undefined,
  now: number,
  platform: NodeJS.Platform,
): ActivityProgress {
  if (!busy) return { value: -1, mode: 'none' }
  if (platform === 'win32') return { value: 1, mode: 'indeterminate' }
  const elapsedMs = Math.max(0, now - (oldestStart ?? now))
  const value = 0.05 + 0.85 * (1 - Math.exp(-elapsedMs / 90_000))
  return { value: Math.min(0.9, Math.round(value * 100) / 100), mode: 'normal' }
}

/** Returns true when the person should be notified: the task took long, and they are not using the application. */
export function shouldNotifyFinish({ kind, durationMs }: FinishedWork, appFocused: boolean): boolean {
  return !appFocused && durationMs >= FINISH_NOTICE_AFTER_MS[kind]
}

interface UpdateWait {
  readonly readyAt: number
  /** The time when a task was last seen running. */
  readonly lastBusyAt: number
  readonly busy: boolean
}

/** Returns true when no task has run for a moment, or when the update has waited too long. */
export function updateAnnounceDue({ readyAt, lastBusyAt, busy }: UpdateWait, now: number): boolean {
  if (now - readyAt >= UPDATE_MAX_WAIT_MS) return true
  return !busy && now - Math.max(readyAt, lastBusyAt) >= UPDATE_QUIET_MS
}

/** The priority of each remote control state. The tray shows the highest one of all windows. */
export const trayRemoteRank = { '': 0, waiting: 1, reconnecting: 2, attached: 3, confirming: 4 } as const
