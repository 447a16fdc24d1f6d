// biome-ignore-all lint/correctness/noNodejsModules: path rules only; no page bundles this file.
import { posix, win32 } from 'node:path'
import { recordOf } from '../core/json.ts'
import { switchValues } from '../core/launchSwitch.ts'

/** Folders that come to the Code page from outside: what may be opened, and in which window. */

export const OPEN_FOLDER_SWITCH = '--open-folder'
const MAX_OPEN_FOLDER_LENGTH = 2048
/** How long a page may start in a folder that was opened for it from outside, without a further question. */
export const OPEN_FOLDER_GRANT_MS = 180_000
export const OPEN_FOLDER_RATE = { max: 5, windowMs: 10_000 } as const

/** The folder that a launch was given. Several, or one without its value, are a mistake: then none is opened. */
export function openFolderArg(argv: readonly string[]): string | undefined {
  const values = switchValues(argv, OPEN_FOLDER_SWITCH)
  return values.length === 1 && values[0] ? values[0] : undefined
}

export function readOpenFolderData(data: unknown): string | undefined {
  const openFolder = recordOf(data).openFolder
  // Longer than a folder may be, so that one that is too long is refused with its reason instead of being lost.
  const fits = typeof openFolder === 'string' && openFolder !== '' && openFolder.length <= 2 * MAX_OPEN_FOLDER_LENGTH
  return fits ? openFolder : undefined
}

export type FolderRefusal = 'invalid' | 'too_long' | 'drive_root' | 'device' | 'network' | 'missing' | 'not_folder'
export type FolderRead = { ok: true; path: string } | { ok: false; reason: FolderRefusal }

/** Control characters, and those that are not seen or turn the reading order. */
const UNSEEN = /[\u0000-\u001F\u007F-\u009F\u061C\u200B\u200E\u200F\u202A-\u202E\u2066-\u2069\uFEFF]/
const DEVICE_PREFIX = /^(?:[\\/]{2}[?.](?:[\\/]|$)|\\\?\?\\)/
const NETWORK_PREFIX = /^[\\/]{2}/
/** Names that mean a device in every folder, whatever follows a dot. */
const DEVICE_NAME = /^(?:CON|PRN|AUX|NUL|(?:COM|LPT)[0-9¹²³]|CONIN\$|CONOUT\$|CLOCK\$)(?:\.|$)/i

const refused = (reason: FolderRefusal): FolderRead => ({ ok: false, reason })

/** A folder as it was handed over, judged by its text alone. */
export function checkFolderArg(raw: unknown, platform: string): FolderRead {
  const path = typeof raw === 'string' ? raw.replace(/^[ \t]+|[ \t]+$/g, '') : ''
  if (path === '') return refused('invalid')
  if (path.length > MAX_OPEN_FOLDER_LENGTH) return refused('too_long')
  if (UNSEEN.test(path) || !path.isWellFormed()) return refused('invalid')
  if (platform === 'win32') return checkWindowsFolder(path)
  if (!path.startsWith('/')) return refused('invalid')
  const plain = posix.normalize(path).replace(/\/+$/, '')
  return plain === '' ? refused('drive_root') : { ok: true, path: plain }
}

function checkWindowsFolder(path: string): FolderRead {
  // What the command line makes of a drive's root in quotes.
  if (/^[a-z]:"$/i.test(path)) return refused('drive_root')
  if (DEVICE_PREFIX.test(path)) return refused('device')
  if (NETWORK_PREFIX.test(path)) return refused('network')
  if (!/^[a-z]:[\\/]/i.test(path) || /[<>:"|?*]/.test(path.slice(2))) return refused('invalid')
  const plain = win32.normalize(path).replace(/\\+$/, '')
  if (plain.length <= 3) return refused('drive_root')
  const names = plain.slice(3).split('\\')
  if (names.some((name) => DEVICE_NAME.test(name.replace(/[ .]+$/, '')))) return refused('device')
  return { ok: true, path: plain.charAt(0).toUpperCase() + plain.slice(1) }
}

interface FolderFiles {
  /** The path without links, in the plain form of the system. */
  realPath(path: string): Promise<string>
  stat(path: string): Promise<{ isDirectory(): boolean }>
}

/** A folder as it was handed over, judged by where it really leads. */
export async function resolveOpenFolder(raw: unknown, platform: string, files: FolderFiles): Promise<FolderRead> {
  const given = checkFolderArg(raw, platform)
  if (!given.ok) return given
  const real = await files.realPath(given.path).catch(() => undefined)
  if (real === undefined) return refused('missing')
  const found = checkRealFolder(real, given, platform)
  if (!found.ok) return found
  const stats = await files.stat(found.path).catch(() => undefined)
  if (!stats) return refused('missing')
  return stats.isDirectory() ? found : refused('not_folder')
}

function checkRealFolder(real: string, given: FolderRead, platform: string): FolderRead {
  const isShare = platform === 'win32' && NETWORK_PREFIX.test(real) && !DEVICE_PREFIX.test(real)
  if (!isShare) return checkFolderArg(real, platform)
  // A drive letter that stands for a share: the person knows the folder by that letter.
  return /^[\\/]{2}[^\\/]+[\\/]+[^\\/]+[\\/]*$/.test(real) ? refused('drive_root') : given
}

/** The site's path that opens a folder on the Code page. */
export function codeLocalPath(folderId: string): string {
  return `/code?local=${encodeURIComponent(folderId)}`
}

/** The folder that an address of the Code page shows. */
export function codeLocalOf(url: string): string | undefined {
  const { pathname, searchParams } = URL.parse(url) ?? {}
  return pathname && /^\/code\/?$/.test(pathname) ? (searchParams?.get('local') ?? undefined) : undefined
}

/** A main window as far as folders matter: its page, what that shows, and the folders of its connections. */
export interface FolderWindow {
  id: number
  /** Empty when it cannot be read. */
  url: string
  folderIds: readonly string[]
}

type WindowChoice = { action: 'show' | 'navigate'; id: number } | { action: 'new' | 'too_many' }

/** Where a folder opens, without taking a window from an agent at work in another folder. */
export function chooseFolderWindow(
  folderId: string,
  windows: readonly FolderWindow[],
  currentId: number | undefined,
  canOpenMore: boolean,
): WindowChoice {
  const shows = windows.find(({ url }) => codeLocalOf(url) === folderId)
  if (shows) return { action: 'show', id: shows.id }
  const free = windows.filter(({ folderIds }) => folderIds.length === 0)
  const chosen =
    windows.find(({ folderIds }) => folderIds.includes(folderId)) ?? free.find(({ id }) => id === currentId) ?? free[0]
  if (chosen) return { action: 'navigate', id: chosen.id }
  return { action: canOpenMore ? 'new' : 'too_many' }
}

/** The window that shows or holds the folder of a path of the site. */
export function windowForFolderPath(target: string, windows: readonly FolderWindow[]): number | undefined {
  const folderId = codeLocalOf(URL.parse(target, 'https://site.invalid')?.href ?? '')
  if (folderId === undefined) return undefined
  const window =
    windows.find(({ url }) => codeLocalOf(url) === folderId) ??
    windows.find(({ folderIds }) => folderIds.includes(folderId))
  return window?.id
}
