import { readMembers } from './payload.ts'
import {
  NOTIFY_WHEN,
  type NotifyWhen,
  normalizeAccelerator,
  PREFERRED_EDITORS,
  type PreferredEditor,
  type SettingKey,
  type Settings,
  type Shortcut,
} from './settings.ts'

/** The settings that the site's desktop settings page can see, and the changes that it may request. */

const SWITCHES = [
  'startHidden',
  'closeToTray',
  'quickAlwaysOnTop',
  'notifications',
  'autoUpdate',
  'askWhereToSave',
  'pinnedTitles',
  'badge',
  'kivoCliAutoUpdate',
  'notificationSound',
  'keepAwake',
] as const satisfies readonly SettingKey[]
export const BOOLEAN_KEYS = ['openAtLogin', ...SWITCHES] as const
export const SHORTCUT_KEYS = ['quickShortcut', 'captureShortcut', 'clipboardShortcut', 'dictateShortcut'] as const
/** These shortcuts read the clipboard or open the microphone, so they must be hard to press by accident. */
const GESTURE_SHORTCUT_KEYS = ['clipboardShortcut', 'dictateShortcut'] as const
const PERMISSION_KEYS = ['microphone', 'camera'] as const
const NOTIFY_KEYS = ['notifyDone', 'notifyWait', 'notifyQuestion'] as const
export const CHOICE_KEYS = [...PERMISSION_KEYS, 'preferredEditor', ...NOTIFY_KEYS] as const

/** The settings with the same name and value on the page and in the settings file. */
const SAME_KEYS = [
  ...SWITCHES,
  ...SHORTCUT_KEYS,
  ...NOTIFY_KEYS,
  'preferredEditor',
] as const satisfies readonly SettingKey[]
/** `SAME_KEYS` without the agent's updates, because turning these on must also check for an update at once. */
export const STORED_KEYS = SAME_KEYS.filter((key) => key !== 'kivoCliAutoUpdate')

export const PERMISSION_CHOICES = ['ask', 'allow', 'deny'] as const
type PermissionChoice = (typeof PERMISSION_CHOICES)[number]
export type ShortcutKey = (typeof SHORTCUT_KEYS)[number]

type Values = Record<(typeof BOOLEAN_KEYS)[number], boolean> &
  Record<ShortcutKey, Shortcut> &
  Record<(typeof PERMISSION_KEYS)[number], PermissionChoice> &
  Record<(typeof NOTIFY_KEYS)[number], NotifyWhen> & { preferredEditor: PreferredEditor }

export interface DesktopSettings extends Readonly<Values> {
  /** Null when this computer has no Explorer menu entry, or until its state has been read. */
  readonly explorerMenu: boolean | null
}

/** The settings as they are sent to the page, with facts that only the running application knows. */
export interface DesktopSettingsView extends DesktopSettings {
  /** The shortcuts that the system refused at start. */
  readonly shortcutsTaken: readonly ShortcutKey[]
  /** The external editors found on this computer. */
  readonly editors: readonly string[]
  /** The number of trusted folders. */
  readonly trustedFolders: number
  readonly badgeSupported: boolean
}

type Changes = Partial<Values> & { explorerMenu?: boolean }

/** A validated change, ready to apply. It can be empty. */
export type DesktopPatch = Readonly<Changes>

function permissionChoice(value: unknown): PermissionChoice {
  if (value === true) return 'allow'
  return value === false ? 'deny' : 'ask'
}

/** Returns the stored form of a choice. Null means that the person is asked each time. */
export function permissionValue(choice: PermissionChoice): boolean | null {
  return choice === 'ask' ? null : choice === 'allow'
}

export function toDesktopSettings(
  settings: Settings,
  extra: { readonly explorerMenu?: boolean | null } = {},
): DesktopSettings {
  const same = Object.fromEntries(SAME_KEYS.map((key) => [key, settings[key]])) as Pick<
    Settings,
    (typeof SAME_KEYS)[number]
  >
  return {
    ...same,
    openAtLogin: settings.launchAtLogin,
    microphone: permissionChoice(settings.sitePermissions.microphone),
    camera: permissionChoice(settings.sitePermissions.camera),
    explorerMenu: extra.explorerMenu ?? null,
  }
}

/** One list for all systems, because a shortcut that one system reserves would confuse people on the others too. */
const RESERVED_SHORTCUTS = [
  'Alt+F4',
  'Alt+Tab',
  'Alt+Shift+Tab',
  'Control+Alt+Delete',
  'Super+L',
  'Super+D',
  'Super+Tab',
  'Command+Q',
  'Command+Tab',
  'Command+Space',
  'Command+W',
  'Command+H',
  'Command+M',
]

function onPlatform(accelerator: string, platform: NodeJS.Platform): string {
  return accelerator.replace('CommandOrControl', platform === 'darwin' ? 'Command' : 'Control')
}

function isReservedShortcut(accelerator: string, platform: NodeJS.Platform): boolean {
  return RESERVED_SHORTCUTS.includes(onPlatform(accelerator, platform))
}

/**
 * Returns true when a changed shortcut would equal another one. All shortcuts are compared as they will be after the
 * change, so two can swap their keys. Two that are already equal don't block a change of a third.
 */
export function sharesShortcut(
  current: Readonly<Record<ShortcutKey, Shortcut>>,
  patch: Partial<Record<ShortcutKey, Shortcut>>,
  platform: NodeJS.Platform,
): boolean {
  const after = { ...current, ...patch }
  return SHORTCUT_KEYS.some((key) => {
    const keys = patch[key]
    if (!keys) return false
    const isSame = (other: Shortcut) => other !== null && onPlatform(other, platform) === onPlatform(keys, platform)
    return SHORTCUT_KEYS.some((other) => other !== key && isSame(after[other]))
  })
}

function parts(accelerator: string): { modifiers: readonly string[]; key: string } {
  const all = accelerator.split('+')
  return { modifiers: all.slice(0, -1), key: all.at(-1) ?? '' }
}

const holdsOne = (modifiers: readonly string[], ...names: readonly string[]) =>
  modifiers.some((modifier) => names.includes(modifier))

/** True for copy, paste, undo and similar shortcuts, which every program must still receive. */
function isEditingShortcut(accelerator: string): boolean {
  const { modifiers, key } = parts(accelerator)
  if (!holdsOne(modifiers, 'CommandOrControl', 'Control', 'Command')) return false
  return !holdsOne(modifiers, 'Alt', 'AltGr', 'Super') && /^[CVXZYASFWQNT]$/.test(key)
}

const KEYS_WITHOUT_CHARACTER =
  /^(F\d{1,2}|Up|Down|Left|Right|Home|End|PageUp|PageDown|Insert|Delete|Backspace|Tab|Enter)$/

/** Ctrl+Alt is the same as AltGr on many keyboards. As a global shortcut it would block the character on that key. */
function isAltGrShortcut(accelerator: string, platform: NodeJS.Platform): boolean {
  const { modifiers, key } = parts(accelerator)
  if (platform === 'darwin' || KEYS_WITHOUT_CHARACTER.test(key)) return false
  return holdsOne(modifiers, 'Control', 'CommandOrControl') && holdsOne(modifiers, 'Alt', 'AltGr')
}

function isWeakGestureShortcut(accelerator: string): boolean {
  const { modifiers } = parts(accelerator)
  return modifiers.length < 2 || !holdsOne(modifiers, 'Alt', 'Shift')
}

export type PatchError =
  | 'invalid'
  | 'unavailable'
  | 'shortcut_invalid'
  | 'shortcut_reserved'
  | 'shortcut_editing'
  | 'shortcut_altgr'
  | 'shortcut_weak'
  | 'shortcut_same'

type PatchResult =
  { readonly ok: true; readonly patch: DesktopPatch } | { readonly ok: false; readonly error: PatchError }

function isOneOf<const T extends string>(list: readonly T[], value: unknown): value is T {
  return list.some((item) => item === value)
}

function shortcutError(key: ShortcutKey, accelerator: string, platform: NodeJS.Platform): PatchError | undefined {
  if (isReservedShortcut(accelerator, platform)) return 'shortcut_reserved'
  if (isEditingShortcut(accelerator)) return 'shortcut_editing'
  if (isAltGrShortcut(accelerator, platform)) return 'shortcut_altgr'
  return isOneOf(GESTURE_SHORTCUT_KEYS, key) && isWeakGestureShortcut(accelerator) ? 'shortcut_weak' : undefined
}

function readShortcutChange(
  changes: Changes,
  key: ShortcutKey,
  value: unknown,
  platform: NodeJS.Platform,
): PatchError | undefined {
  if (value === null || value === '') {
    changes[key] = null
    return undefined
  }
  const accelerator = normalizeAccelerator(value)
  if (!accelerator) return 'shortcut_invalid'
  changes[key] = accelerator
  return shortcutError(key, accelerator, platform)
}

/** Validates one member of the page's change and adds it to `changes`, or returns the error. */
function readChange(
  changes: Changes,
  key: string,
  value: unknown,
  current: DesktopSettings,
  platform: NodeJS.Platform,
): PatchError | undefined {
  if (isOneOf(SHORTCUT_KEYS, key)) return readShortcutChange(changes, key, value, platform)
  if (key === 'explorerMenu') {
    if (value === null) return undefined
    if (typeof value !== 'boolean') return 'invalid'
    if (current.explorerMenu === null) return 'unavailable'
    changes.explorerMenu = value
  } else if (isOneOf(BOOLEAN_KEYS, key) && typeof value === 'boolean') changes[key] = value
  else if (isOneOf(PERMISSION_KEYS, key) && isOneOf(PERMISSION_CHOICES, value)) changes[key] = value
  else if (isOneOf(NOTIFY_KEYS, key) && isOneOf(NOTIFY_WHEN, value)) changes[key] = value
  else if (key === 'preferredEditor' && isOneOf(PREFERRED_EDITORS, value)) changes[key] = value
  else return 'invalid'
  return undefined
}

const MAX_CHANGES = BOOLEAN_KEYS.length + SHORTCUT_KEYS.length + CHOICE_KEYS.length + 1

/** Validates a change that the page requests. One invalid member refuses the whole change. */
export function readDesktopPatch(
  raw: unknown,
  current: DesktopSettings,
  platform: NodeJS.Platform = process.platform,
): PatchResult {
  const members = Object.entries(readMembers(raw) ?? {})
  if (members.length === 0 || members.length > MAX_CHANGES) return { ok: false, error: 'invalid' }
  const changes: Changes = {}
  for (const [key, value] of members) {
    const error = readChange(changes, key, value, current, platform)
    if (error) return { ok: false, error }
  }
  if (sharesShortcut(current, changes, platform)) return { ok: false, error: 'shortcut_same' }
  return { ok: true, patch: changes }
}

/** Returns the name that pages use for this system. */
export function platformName(platform: NodeJS.Platform): 'windows' | 'macos' | 'linux' {
  if (platform === 'win32') return 'windows'
  return platform === 'darwin' ? 'macos' : 'linux'
}

/** The steps of the welcome assistant that a page may open again. */
const SETUP_STEPS = ['kivoCli', 'kivoLink'] as const
export type SetupStep = (typeof SETUP_STEPS)[number]

export function readSetupStep(value: unknown): SetupStep | undefined {
  return SETUP_STEPS.find((step) => step === value)
}
