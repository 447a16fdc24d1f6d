import { DESKTOP_SETTINGS_PATH } from '../config.ts'
import type { DesktopPatch, DesktopSettings } from './desktopSettings.ts'
import { isFiniteNumber, readOnlyMembers } from './payload.ts'
import type { Settings } from './settings.ts'

/**
 * Protects settings from the site. A page may request a change, but the person must confirm one that weakens the
 * application. The rules here say which changes these are and how often a page may cause such a question.
 */

const SETTING_GESTURE_MS = 4000
const SETTING_QUESTION_QUIET_MS = 1500
/** How long a question waits until the person stops typing and clicking. After that it is dropped. */
export const SETTING_QUESTION_WAIT_MS = 10_000
const SETTING_REFUSED_MS = 10 * 60_000
const MAX_SETTING_QUESTIONS = 5
const MAX_SETTING_QUESTIONS_APP = 8
const QUIET_LEASE_MS = 150_000
export const SITE_LANG_STABLE_MS = 10_000

type SensitiveSetting =
  | 'autoUpdate'
  | 'openAtLogin'
  | 'clipboardShortcut'
  | 'dictateShortcut'
  | 'pinnedTitles'
  | 'kivoCliAutoUpdate'
  | 'microphone'
  | 'camera'
  | 'explorerMenu'

/** A change that the person must confirm, with the message keys of its question. */
export interface SensitiveChange {
  readonly setting: SensitiveSetting
  readonly title: `confirm.${SensitiveSetting}Title`
  readonly body: `confirm.${SensitiveSetting}Body`
  readonly ok: `confirm.${SensitiveSetting}Ok`
}

export function sensitiveSettings(before: DesktopSettings, patch: DesktopPatch): SensitiveChange[] {
  const becomes = (key: keyof DesktopPatch, value: unknown) => patch[key] === value && before[key] !== value
  const newShortcut = (key: 'clipboardShortcut' | 'dictateShortcut') =>
    typeof patch[key] === 'string' && patch[key] !== before[key]
  const sensitive: readonly (readonly [SensitiveSetting, boolean])[] = [
    ['autoUpdate', becomes('autoUpdate', false)],
    ['openAtLogin', becomes('openAtLogin', true)],
    ['clipboardShortcut', newShortcut('clipboardShortcut')],
    ['dictateShortcut', newShortcut('dictateShortcut')],
    ['pinnedTitles', becomes('pinnedTitles', true)],
    ['kivoCliAutoUpdate', becomes('kivoCliAutoUpdate', false)],
    ['microphone', becomes('microphone', 'allow')],
    ['camera', becomes('camera', 'allow')],
    ['explorerMenu', becomes('explorerMenu', true)],
  ]
  return sensitive
    .filter(([, changes]) => changes)
    .map(([setting]) => ({
      setting,
      title: `confirm.${setting}Title`,
      body: `confirm.${setting}Body`,
      ok: `confirm.${setting}Ok`,
    }))
}

/** Returns true for more than one change, because each question covers only one. */
export function tooManySensitive(changes: readonly SensitiveChange[]): boolean {
  return changes.length > 1
}

/** Checks only the path. The caller has already checked the origin. */
export function isSettingsPage(url: string): boolean {
  return URL.parse(url)?.pathname === DESKTOP_SETTINGS_PATH
}

/** Returns true after a pause in the person's input. An earlier question could catch a stray key or click. */
export function calmForSettingQuestion(lastInput: number | null | undefined, now: number): boolean {
  return lastInput == null || now - lastInput >= SETTING_QUESTION_QUIET_MS
}

type SettingVerdict = 'ok' | 'refused_recently' | 'too_many' | 'no_gesture'

/** Decides whether a page may cause a question about a setting. It counts the questions of all pages. */
export class SettingAskPolicy {
  readonly #questions = new Map<number, number>()
  #total = 0
  readonly #answeredAt = new Map<number, number>()
  readonly #refusedAt = new Map<SensitiveSetting, number>()

  verdict(owner: number, setting: SensitiveSetting, gestureAt: number | null | undefined, now: number): SettingVerdict {
    const refusedAt = this.#refusedAt.get(setting)
    if (refusedAt !== undefined && now - refusedAt < SETTING_REFUSED_MS) return 'refused_recently'
    const questions = this.#questions.get(owner) ?? 0
    if (questions >= MAX_SETTING_QUESTIONS || this.#total >= MAX_SETTING_QUESTIONS_APP) return 'too_many'
    if (gestureAt == null || now - gestureAt > SETTING_GESTURE_MS) return 'no_gesture'
    // One click or key press allows one question, so it must be later than the last answer.
    return gestureAt > (this.#answeredAt.get(owner) ?? Number.NEGATIVE_INFINITY) ? 'ok' : 'no_gesture'
  }

  #count(owner: number, questions: 1 | -1): void {
    this.#questions.set(owner, (this.#questions.get(owner) ?? 0) + questions)
    this.#total += questions
  }

  /** Counts a question that is about to be shown. */
  asked(owner: number): void {
    this.#count(owner, 1)
  }

  /**
   * Records the person's answer. A withdrawn question counts as refused. An accepted one is removed from the count,
   * because a person who sets up the application accepts many.
   */
  answered(owner: number, setting: SensitiveSetting, accepted: boolean, now: number): void {
    this.#answeredAt.set(owner, now)
    if (accepted) this.#count(owner, -1)
    else this.#refusedAt.set(setting, now)
  }
}

/** The period in which a page asks the application to show no notifications of its own. */
export interface QuietHours {
  readonly active: boolean
  /** In milliseconds since 1970, or 0 when not active. */
  readonly until: number
}

const NOT_QUIET: QuietHours = { active: false, until: 0 }

/** Reads a page's quiet hours. They last at most `QUIET_LEASE_MS`, so a crashed page can't silence the application. */
export function readQuietHours(raw: unknown, now: number): QuietHours | undefined {
  const members = readOnlyMembers(raw, ['active', 'until'])
  if (typeof members?.active !== 'boolean') return undefined
  if (!members.active) return NOT_QUIET
  const until = members.until ?? now + QUIET_LEASE_MS
  if (!isFiniteNumber(until)) return undefined
  return until > now ? { active: true, until: Math.min(until, now + QUIET_LEASE_MS) } : NOT_QUIET
}

/** Collects the quiet hours of all pages. The application stays quiet until the last of them ends. */
export class QuietHoursBoard {
  readonly #leases = new Map<number, number>()

  set(owner: number, state: QuietHours): void {
    if (state.active) this.#leases.set(owner, state.until)
    else this.#leases.delete(owner)
  }

  /** Drops the quiet hours of a page that loaded another document or was destroyed. */
  forget(owner: number): void {
    this.#leases.delete(owner)
  }

  quiet(now: number): boolean {
    for (const [owner, until] of this.#leases) {
      if (until > now) return true
      this.#leases.delete(owner)
    }
    return false
  }
}

type SiteLang = NonNullable<Settings['siteLang']>

/** Holds back a language change on the site until the language has stayed the same for `SITE_LANG_STABLE_MS`. */
export class SiteLangKeeper {
  #pending: SiteLang | undefined
  #since = 0

  seen(lang: SiteLang, now: number): void {
    if (lang === this.#pending) return
    this.#pending = lang
    this.#since = now
  }

  /** Returns the language to save, or undefined when there is nothing to save yet. */
  settle(saved: Settings['siteLang'], now: number): SiteLang | undefined {
    if (this.#pending === saved || now - this.#since < SITE_LANG_STABLE_MS) return undefined
    return this.#pending
  }
}
