// biome-ignore-all lint/correctness/noNodejsModules: path rules only; no page bundles this file.
import { posix, win32 } from 'node:path'
import { recordOf } from '../core/json.ts'
import { switchValues } from '../core/launchSwitch.ts'

/** The rules for folders that are opened from outside: which ones are allowed, and in which window they open. */

export const OPEN_FOLDER_SWITCH = '--open-folder'
const MAX_OPEN_FOLDER_LENGTH = 2048
/** How long a page may start an agent once in a folder that was opened for it, without asking the person again. */
export const OPEN_FOLDER_GRANT_MS = 180_000
export const OPEN_FOLDER_RATE = { max: 5, windowMs: 10_000 } as const

/** Returns the folder that a launch requests. If the switch occurs twice or has no value, no folder is opened. */
export function openFolderArg(argv: readonly string[]): string | undefined {
  const values = switchValues(argv, OPEN_FOLDER_SWITCH)
  return values.length === 1 && values[0] ? values[0] : undefined
}

export function readOpenFolderData(data: unknown): string | undefined {
  const openFolder = recordOf(data).openFolder
  // The limit is twice the longest path, so that a path that is too long is refused with its reason and not dropped.
  const fits = typeof openFolder === 'string' && openFolder !== '' && openFolder.length <= 2 * MAX_OPEN_FOLDER_LENGTH
  return fits ? openFolder : undefined
}

export type FolderRefusal = 'invalid' | 'too_long' | 'drive_root' | 'device' | 'network' | 'missing' | 'not_folder'
export type FolderRead = { ok: true; path: string } | { ok: false; reason: FolderRefusal }

/** Control characters, invisible ones and those that change the reading direction. */
const UNSEEN = /[\u0000-\u001F\u007F-\u009F\u061C\u200B\u200E\u200F\u202A-\u202E\u2066-\u2069\uFEFF]/
const DEVICE_PREFIX = /^(?:[\\/]{2}[?.](?:[\\/]|$)|\\\?\?\\)/
const NETWORK_PREFIX = /^[\\/]{2}/
/** The names that Windows treats as a device in every folder, with any extension. */
const DEVICE_NAME = /^(?:CON|PRN|AUX|NUL|(?:COM|LPT)[0-9¹²³]|CONIN\$|CONOUT\$|CLOCK\$)(?:\.|$)/i

const refused = (reason: FolderRefusal): FolderRead => ({ ok: false, reason })

/** Checks a folder's path as it was handed over. Only the text counts: the file system is not read. */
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
  // The Windows command line turns `"C:\"` into this text, because the backslash escapes the quote.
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
  /** Resolves all links and returns the path in the system's plain form. */
  realPath(path: string): Promise<string>
  stat(path: string): Promise<{ isDirectory(): boolean }>
}

/** Checks a folder's path and the real folder that its links lead to. */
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
  // The real path of a mapped drive is a network share. The person knows the folder by its drive letter, so that path
  // stays.
  return /^[\\/]{2}[^\\/]+[\\/]+[^\\/]+[\\/]*$/.test(real) ? refused('drive_root') : given
}

/** Returns the site's path that opens a folder on the Code page. */
export function codeLocalPath(folderId: string): string {
  return `/code?local=${encodeURIComponent(folderId)}`
}

/** Returns the folder id in a URL of the Code page, or undefined for any other page. */
export function codeLocalOf(url: string): string | undefined {
  const { pathname, searchParams } = URL.parse(url) ?? {}
  return pathname && /^\/code\/?$/.test(pathname) ? (searchParams?.get('local') ?? undefined) : undefined
}

/** What the choice of a window needs to know: its page's URL and the folders of its connections. */
export interface FolderWindow {
  id: number
  /** Empty when the URL can't be read. */
  url: string
  folderIds: readonly string[]
}

type WindowChoice = { action: 'show' | 'navigate'; id: number } | { action: 'new' | 'too_many' }

/** Chooses the window for a folder. A window whose agent works in another folder is never taken. */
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

/** Returns the window that already shows or uses the folder in a path of the site. */
export function windowForFolderPath(target: string, windows: readonly FolderWindow[]): number | undefined {
  const folderId = codeLocalOf(URL.parse(target, 'https://site.invalid')?.href ?? '')
  if (folderId === undefined) return undefined
  const window =
    windows.find(({ url }) => codeLocalOf(url) === folderId) ??
    windows.find(({ folderIds }) => folderIds.includes(folderId))
  return window?.id
}
