import { readTheme } from '../site/siteReaders.ts'
import { isRecord, type JsonRecord, recordOf } from './json.ts'

/** When an agent notice is shown: only while the application is in the background, always, or never. */
export const NOTIFY_WHEN = ['background', 'always', 'never'] as const
export type NotifyWhen = (typeof NOTIFY_WHEN)[number]

export const PREFERRED_EDITORS = ['auto', 'vscode', 'cursor'] as const
export type PreferredEditor = (typeof PREFERRED_EDITORS)[number]

export const DEFAULT_QUICK_SHORTCUT = 'Alt+Space'
export const DEFAULT_CAPTURE_SHORTCUT = 'CommandOrControl+Shift+Space'
/** Proposed for shortcuts that are off until the person wants them. */
export const SUGGESTED_CLIPBOARD_SHORTCUT = 'Alt+Shift+Space'
export const SUGGESTED_DICTATE_SHORTCUT = 'Alt+Shift+D'
/** Offered in this order when another program has the default of the quick window. */
export const QUICK_SHORTCUT_FALLBACKS = ['Alt+Shift+M', 'Alt+Shift+K', 'Alt+Shift+J'] as const

export const MAX_CODE_FOLDERS = 12

/** True and false are remembered answers; null means that the person is asked. */
export type MediaDevice = keyof SitePermissions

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
  /** Milliseconds since the epoch, 0 when unknown. */
  readonly lastOpened: number
}

/** A canonical accelerator, as `normalizeAccelerator` writes it, or null for a shortcut that is off. */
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

/** The one way to write a key combination: modifiers in a fixed order, then one key. Nothing for an unusable one. */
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
  // A letter alone or with Shift is typing; taken as a global shortcut it would be lost to every program.
  const strong = [...modifiers].some((modifier) => modifier !== 'Shift')
  if (!strong && !FUNCTION_KEY.test(key)) return undefined
  return [...MODIFIER_ORDER.filter((modifier) => modifiers.has(modifier)), key].join('+')
}

function readShortcut(raw: unknown, fallback: Shortcut): Shortcut {
  if (raw === null || raw === 'off') return null
  return normalizeAccelerator(raw) ?? fallback
}

/** Fractions pass: the readers bring them to whole numbers. */
function isFiniteInt(value: unknown): value is number {
  return Number.isFinite(value)
}

/** The nearest whole number, halves upwards; the sum turns a negative zero into a plain one. */
const whole = (value: number) => Math.round(value) + 0

function isBetween(value: unknown, least: number, most: number): value is number {
  return isFiniteInt(value) && value >= least && value <= most
}

/** A position out of range is left out: the window keeps its size. */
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

/** A Windows drive, a network share or a path from the root, whatever the system that runs. */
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

/** Every setting with its reader: what can't be read becomes its default. The file lists them in this order. */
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
  /** Chooses the interface language at the next start. */
  siteLang: (value: unknown) => (value === 'fr' || value === 'en' ? value : null),
  window: readWindow,
  trayHintShown: flag(false),
  siteTheme: (value: unknown) => readTheme(value) ?? null,
  codeFolders: (value: unknown): readonly CodeFolder[] => readFolders(value),
  /** The key of the folder ids that pages see: 32 hexadecimal digits, empty until it is first needed. */
  codeSalt: (value: unknown) => (typeof value === 'string' && /^[0-9a-f]{32}$/.test(value) ? value : ''),
  codeTrustMigrated: flag(false),
  unrestrictedUnlocked: flag(false),
  /** A reset of kept unrestricted modes is still owed. */
  unrestrictedCleanup: flag(false),
}

export type SettingKey = keyof typeof READERS

/**
 * What the person prefers and what the application remembers between launches. Readers share one record and never
 * change it; whoever changes a nested record hands a new one to the store.
 */
export type Settings = { readonly version: 1 } & {
  readonly [Key in SettingKey]: ReturnType<(typeof READERS)[Key]>
}

/** A whole record from any value, never with what stood there before. */
export function sanitizeSettings(raw: unknown): Settings {
  const from: JsonRecord = recordOf(raw)
  // Files of older versions have the shortcut under its former name.
  const { quickShortcut = from.globalShortcut } = from
  const given: JsonRecord = { ...from, quickShortcut }
  const read = Object.entries(READERS).map(([key, reader]) => [key, reader(given[key])])
  return { version: 1, ...Object.fromEntries(read) }
}

export function defaultSettings(): Settings {
  return sanitizeSettings({})
}

/** The record with one key replaced and read again whole: a bad value gives the key's default. */
export function updateSetting(current: Settings, key: SettingKey, value: unknown): Settings {
  return sanitizeSettings({ ...current, [key]: value })
}
