import type { Session } from './session.ts'

/** Each level is 20 % larger than the one below. */
const STEP = 1.2
const MIN_FACTOR = 0.25
const MAX_FACTOR = 5

const levels = new WeakMap<Session, Map<string, number>>()

function hostOf(url: string): string {
  return /^[a-z][a-z0-9+.-]*:\/\/([^/?#]*)/i.exec(url)?.[1] ?? ''
}

export function factorOf(level: number): number {
  return Math.min(MAX_FACTOR, Math.max(MIN_FACTOR, STEP ** level))
}

/** Returns the zoom level that all pages of a host share, as in a browser. */
export function sharedLevel(session: Session, url: string): number {
  return levels.get(session)?.get(hostOf(url)) ?? 0
}

export function shareLevel(session: Session, url: string, level: number): void {
  const shared = levels.get(session) ?? new Map<string, number>()
  levels.set(session, shared.set(hostOf(url), level))
}
