import { readTheme } from '../site/siteReaders.ts'
import { isRecord, type JsonRecord, recordOf } from './json.ts'

/** When a notification about an agent is shown: only while the application is in the background, always, or never. */
export const NOTIFY_WHEN = ['background', 'always', 'never'] as const
export type NotifyWhen = (typeof NOTIFY_WHEN)[number]

export const PREFERRED_EDITORS = ['auto', 'vscode', 'cursor'] as const
export type PreferredEditor = (typeof PREFERRED_EDITORS)[number]

export const DEFAULT_QUICK_SHORTCUT = 'Alt+Space'
export const DEFAULT_CAPTURE_SHORTCUT = 'CommandOrControl+Shift+Space'
/** The suggestions for shortcuts that are off by default. */
export const SUGGESTED_CLIPBOARD_SHORTCUT = 'Alt+Shift+Space'
export const SUGGESTED_DICTATE_SHORTCUT = 'Alt+Shift+D'
/** The alternatives for the quick window, in order, when another program uses its default shortcut. */
export const QUICK_SHORTCUT_FALLBACKS = ['Alt+Shift+M', 'Alt+Shift+K', 'Alt+Shift+J'] as const

export const MAX_CODE_FOLDERS = 12

export type MediaDevice = keyof SitePermissions

/** The stored answers to the site's requests for a device. Null means that the person is asked. */
interface SitePermissions {
  readonly microphone: boolean | null
  readonly camera: boolean | null
}

export interface SavedWindow {
  readonly width: number
  readonly height: number
  readonly maximized: boolean
  readonly x?: number
  readonly y?: number
}

interface SavedBounds {
  readonly x: number
  readonly y: number
  readonly width: number
  readonly height: number
}

export interface CodeFolder {
  readonly path: string
  /** In milliseconds since 1970, or 0 when unknown. */
  readonly lastOpened: number
}

/** A key combination in the form that `normalizeAccelerator` returns, or null for a shortcut that is off. */
export type Shortcut = string | null

const MODIFIERS: ReadonlyMap<string, string> = new Map([
  ['commandorcontrol', 'CommandOrControl'],
  ['cmdorctrl', 'CommandOrControl'],
  ['command', 'Command'],
  ['cmd', 'Command'],
  ['control', 'Control'],
  ['ctrl', 'Control'],
  ['alt', 'Alt'],
  ['option', 'Alt'],
  ['altgr', 'AltGr'],
  ['shift', 'Shift'],
  ['super', 'Super'],
  ['meta', 'Super'],
])

const MODIFIER_ORDER = ['CommandOrControl', 'Command', 'Control', 'Alt', 'AltGr', 'Shift', 'Super']

const NAMED_KEYS: ReadonlyMap<string, string> = new Map([
  ['space', 'Space'],
  ['tab', 'Tab'],
  ['enter', 'Enter'],
  ['return', 'Enter'],
  ['up', 'Up'],
  ['down', 'Down'],
  ['left', 'Left'],
  ['right', 'Right'],
  ['home', 'Home'],
  ['end', 'End'],
  ['pageup', 'PageUp'],
  ['pagedown', 'PageDown'],
  ['insert', 'Insert'],
  ['delete', 'Delete'],
  ['backspace', 'Backspace'],
  ['plus', 'Plus'],
])

const MAX_ACCELERATOR_CHARACTERS = 60
const MAX_MODIFIERS = 3
const FUNCTION_KEY = /^F([1-9]|1[0-9]|2[0-4])$/i

function acceleratorKey(part: string): string | undefined {
  if (/^[a-z0-9]$/i.test(part) || FUNCTION_KEY.test(part)) return part.toUpperCase()
  return /^[,.\-=;/[\]'`\\]$/.test(part) ? part : NAMED_KEYS.get(part.toLowerCase())
}

/** Returns a key combination in its standard form, or undefined when it can't be a global shortcut. */
export function normalizeAccelerator(raw: unknown): string | undefined {
  if (typeof raw !== 'string' || raw.length > MAX_ACCELERATOR_CHARACTERS) return undefined
  const modifiers = new Set<string>()
  let key: string | undefined
  for (const part of raw.split('+').map((piece) => piece.trim())) {
    const modifier = MODIFIERS.get(part.toLowerCase())
    if (modifier) {
      if (modifiers.has(modifier)) return undefined
      modifiers.add(modifier)
      continue
    }
    if (key) return undefined
    key = acceleratorKey(part)
    if (!key) return undefined
  }
  if (!key || modifiers.size > MAX_MODIFIERS) return undefined
  // A letter alone or with Shift is normal typing. As a global shortcut it would block that letter in every program.
  const strong = [...modifiers].some((modifier) => modifier !== 'Shift')
  if (!strong && !FUNCTION_KEY.test(key)) return undefined
  return [...MODIFIER_ORDER.filter((modifier) => modifiers.has(modifier)), key].join('+')
}

function readShortcut(raw: unknown, fallback: Shortcut): Shortcut {
  if (raw === null || raw === 'off') return null
  return normalizeAccelerator(raw) ?? fallback
}

/** Accepts fractions too. The readers round them. */
function isFiniteInt(value: unknown): value is number {
  return Number.isFinite(value)
}

/** Rounds to the nearest integer. Adding 0 turns a negative zero into a plain one. */
const whole = (value: number) => Math.round(value) + 0

function isBetween(value: unknown, least: number, most: number): value is number {
  return isFiniteInt(value) && value >= least && value <= most
}

/** Reads a stored window. An invalid position is dropped, and the size is kept. */
export function readWindow(raw: unknown): SavedWindow | null {
  if (!isRecord(raw)) return null
  const { width, height, x, y } = raw
  if (!isBetween(width, 200, 20_000) || !isBetween(height, 200, 20_000)) return null
  const size = { width: whole(width), height: whole(height), maximized: raw.maximized === true }
  if (!isFiniteInt(x) || !isFiniteInt(y) || Math.abs(x) >= 100_000 || Math.abs(y) >= 100_000) return size
  return { ...size, x: whole(x), y: whole(y) }
}

export function readQuickBounds(raw: unknown): SavedBounds | null {
  if (!isRecord(raw)) return null
  const { x, y, width, height } = raw
  if (!isBetween(x, -100_000, 100_000) || !isBetween(y, -100_000, 100_000)) return null
  if (!isBetween(width, 360, 4000) || !isBetween(height, 240, 4000)) return null
  return { x: whole(x), y: whole(y), width: whole(width), height: whole(height) }
}

/** True for a Windows drive, a network share or a path from the root, on every system. */
function isAbsolutePath(text: string): boolean {
  return /^([a-z]:[\\/]|\\\\[^\\]|\/)/i.test(text)
}

const MAX_PATH_CHARACTERS = 4096

function isFolderPath(path: unknown): path is string {
  return (
    typeof path === 'string' &&
    path.length <= MAX_PATH_CHARACTERS &&
    !/[\u0000-\u001f]/.test(path) &&
    isAbsolutePath(path)
  )
}

export function readFolders(raw: unknown): CodeFolder[] {
  const folders = new Map<string, CodeFolder>()
  for (const entry of Array.isArray(raw) ? raw : []) {
    if (folders.size === MAX_CODE_FOLDERS) break
    if (!isRecord(entry) || !isFolderPath(entry.path)) continue
    const key = entry.path.toLowerCase()
    if (folders.has(key)) continue
    const { path, lastOpened } = entry
    folders.set(key, { path, lastOpened: isFiniteInt(lastOpened) && lastOpened > 0 ? whole(lastOpened) : 0 })
  }
  return [...folders.values()]
}

function readSitePermissions(raw: unknown): SitePermissions {
  const answer = (value: unknown) => (typeof value === 'boolean' ? value : null)
  const { microphone, camera } = recordOf(raw)
  return { microphone: answer(microphone), camera: answer(camera) }
}

function readNotifyWhen(value: unknown): NotifyWhen {
  return NOTIFY_WHEN.find((when) => when === value) ?? 'background'
}

const flag = (fallback: boolean) => (value: unknown) => (typeof value === 'boolean' ? value : fallback)
const shortcut = (fallback: Shortcut) => (value: unknown) => readShortcut(value, fallback)

/** The reader of each setting. An invalid value becomes the default. The settings file uses the same order. */
const READERS = {
  closeToTray: flag(true),
  launchAtLogin: flag(false),
  startHidden: flag(true),
  quickShortcut: shortcut(DEFAULT_QUICK_SHORTCUT),
  captureShortcut: shortcut(DEFAULT_CAPTURE_SHORTCUT),
  clipboardShortcut: shortcut(null),
  dictateShortcut: shortcut(null),
  pinnedTitles: flag(false),
  quickAlwaysOnTop: flag(true),
  quickBounds: readQuickBounds,
  autoUpdate: flag(true),
  kivoCliAutoUpdate: flag(true),
  askWhereToSave: flag(false),
  sitePermissions: readSitePermissions,
  notifications: flag(true),
  notifyDone: readNotifyWhen,
  notifyWait: readNotifyWhen,
  notifyQuestion: readNotifyWhen,
  notificationSound: flag(true),
  keepAwake: flag(true),
  badge: flag(true),
  preferredEditor: (value: unknown) => PREFERRED_EDITORS.find((editor) => editor === value) ?? 'auto',
  /** The interface language for the next start. */
  siteLang: (value: unknown) => (value === 'fr' || value === 'en' ? value : null),
  window: readWindow,
  trayHintShown: flag(false),
  siteTheme: (value: unknown) => readTheme(value) ?? null,
  codeFolders: (value: unknown): readonly CodeFolder[] => readFolders(value),
  /** The key that pages' folder ids are derived from: 32 hexadecimal digits, or empty until it is first needed. */
  codeSalt: (value: unknown) => (typeof value === 'string' && /^[0-9a-f]{32}$/.test(value) ? value : ''),
  codeTrustMigrated: flag(false),
  unrestrictedUnlocked: flag(false),
  /** True while some folders must still be reset from the unrestricted mode. */
  unrestrictedCleanup: flag(false),
}

export type SettingKey = keyof typeof READERS

/**
 * The person's preferences and what the application remembers between launches. All readers share one record and never
 * change it. To change a nested record, pass a new one to the store.
 */
export type Settings = { readonly version: 1 } & {
  readonly [Key in SettingKey]: ReturnType<(typeof READERS)[Key]>
}

/** Builds a complete record from any value. Previous settings are not used. */
export function sanitizeSettings(raw: unknown): Settings {
  const from: JsonRecord = recordOf(raw)
  // Files of older versions store this shortcut under its former name.
  const { quickShortcut = from.globalShortcut } = from
  const given: JsonRecord = { ...from, quickShortcut }
  const read = Object.entries(READERS).map(([key, reader]) => [key, reader(given[key])])
  return { version: 1, ...Object.fromEntries(read) }
}

export function defaultSettings(): Settings {
  return sanitizeSettings({})
}

/** Returns a copy with one setting replaced. An invalid value sets the default. */
export function updateSetting(current: Settings, key: SettingKey, value: unknown): Settings {
  return sanitizeSettings({ ...current, [key]: value })
}
