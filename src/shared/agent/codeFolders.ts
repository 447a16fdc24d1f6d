// biome-ignore-all lint/correctness/noNodejsModules: paths are read as the system reads them; no page bundles this file.
import { setTimeout as wait } from 'node:timers/promises'
import { visible } from '../approvals/visible.ts'
import { rulesOf } from '../core/pathRules.ts'
import { type CodeFolder, MAX_CODE_FOLDERS } from '../core/settings.ts'

/** The list of recent project folders, and checks of these folders that never wait for a slow disk. */

type SameFolder = (a: string, b: string) => boolean

/** Returns the same text for all spellings of a folder's path: Windows and macOS ignore upper and lower case. */
export function folderKey(path: string, platform: string): string {
  return platform === 'win32' || platform === 'darwin' ? path.toLowerCase() : path
}

export function sameFolder(a: string, b: string, platform: string): boolean {
  return folderKey(a, platform) === folderKey(b, platform)
}

/** Returns the list after a folder was opened. A known folder keeps its place and spelling, a new one comes first. */
export function rememberFolder(
  list: readonly CodeFolder[],
  path: string,
  time: number,
  same: SameFolder,
  max: number = MAX_CODE_FOLDERS,
): CodeFolder[] {
  const known = list.find((folder) => same(folder.path, path))
  const opened = { path: known?.path ?? path, lastOpened: time }
  let next = known ? list.map((folder) => (folder === known ? opened : folder)) : [opened, ...list]
  while (next.length > Math.max(1, max)) {
    const others = next.filter((folder) => folder !== opened)
    const oldest = others.reduce((least, folder) => (folder.lastOpened < least.lastOpened ? folder : least))
    next = next.filter((folder) => folder !== oldest)
  }
  return next
}

export function forgetFolderIn(list: readonly CodeFolder[], path: string, same: SameFolder): CodeFolder[] {
  return list.filter((folder) => !same(folder.path, path))
}

export function keepOpenFolders(list: readonly CodeFolder[], isOpen: (path: string) => boolean): CodeFolder[] {
  return list.filter(({ path }) => isOpen(path))
}

/** Replaces a folder in the list and keeps its place. Returns undefined when the folder is not listed. */
export function replaceFolder(
  list: readonly CodeFolder[],
  from: string,
  to: string,
  time: number,
  same: SameFolder,
): CodeFolder[] | undefined {
  const old = list.find((folder) => same(folder.path, from))
  if (!old) return undefined
  return list
    .filter((folder) => folder === old || !same(folder.path, to))
    .map((folder) => (folder === old ? { path: to, lastOpened: time } : folder))
}

/** Returns the folders in the order of menus: the last opened first. */
export function recentMenuOrder(list: readonly CodeFolder[]): CodeFolder[] {
  return list.toSorted((a, b) => b.lastOpened - a.lastOpened)
}

const MAX_LABEL = 256

/** Returns a name that a page may show: hidden characters are made visible, and long names are cut. */
export function displayName(name: string): string {
  return visible(name).text.slice(0, MAX_LABEL)
}

/** Returns the last name of a path, or the whole path when it has none. */
export function lastName(path: string, platform: string): string {
  return rulesOf(platform).basename(path) || path
}

/** Returns a folder's label: its name, followed by its parent's name when another listed folder has the same name. */
export function folderLabel(path: string, list: readonly CodeFolder[], platform: string): string {
  const { basename, dirname } = rulesOf(platform)
  const name = lastName(path, platform)
  const isTwin = (other: string) => other !== path && lastName(other, platform).toLowerCase() === name.toLowerCase()
  const parent = list.some((folder) => isTwin(folder.path)) ? basename(dirname(path)) : ''
  return displayName(parent ? `${name} (${parent})` : name)
}

/** Returns true when reading the folder may have to wait for another computer. */
export function isNetworkFolder(
  path: string,
  platform: string,
  mappedDrives: ReadonlySet<string>,
  networkTest: (path: string) => boolean,
): boolean {
  if (platform !== 'win32') return networkTest(path)
  return /^[\\/](?:[\\/]|\?\?[\\/])/.test(path) || (path[1] === ':' && mappedDrives.has(path.slice(0, 1).toUpperCase()))
}

type FolderState = 'present' | 'missing' | 'unknown'

export interface FolderCheck {
  check(path: string): Promise<FolderState>
  /** Drops the cached state of a folder that was removed, moved or replaced. */
  forget(path: string): void
  /** The number of calls to the file system that are still pending. */
  inFlight(): number
}

interface FolderCheckDeps {
  stat(path: string): Promise<{ isDirectory(): boolean }>
  network(path: string): boolean
  now?(): number
  ttlMs?: number
  timeoutMs?: number
  maxInFlight?: number
}

const FOLDER_STAT_TIMEOUT_MS = 1500
const FOLDER_CHECK_TTL_MS = 5000
const FOLDER_CHECKS_IN_FLIGHT = 2
const MAX_KNOWN_STATES = 64

/** True when the path doesn't exist or leads through a file. */
function isGoneError(error: unknown): boolean {
  const code = error instanceof Error && 'code' in error ? error.code : undefined
  return code === 'ENOENT' || code === 'ENOTDIR'
}

/**
 * Checks whether folders still exist. It never touches the network, and callers never wait longer than the timeout. A
 * call to a sleeping disk can't be cancelled, so only a few may be pending at a time.
 */
export function createFolderCheck(deps: FolderCheckDeps): FolderCheck {
  const { stat, network, now = Date.now } = deps
  const { ttlMs = FOLDER_CHECK_TTL_MS, timeoutMs = FOLDER_STAT_TIMEOUT_MS } = deps
  const { maxInFlight = FOLDER_CHECKS_IN_FLIGHT } = deps
  const known = new Map<string, { time: number; state: FolderState }>()
  const running = new Map<string, Promise<FolderState>>()

  const look = async (path: string): Promise<FolderState> => {
    const start = now()
    const answer = await stat(path).then(
      (stats) => (stats.isDirectory() ? 'present' : 'missing'),
      (error) => (isGoneError(error) ? 'missing' : 'unknown'),
    )
    const state = now() - start > timeoutMs ? 'unknown' : answer
    running.delete(path)
    known.set(path, { time: now(), state })
    const [earliest] = known.keys()
    if (known.size > MAX_KNOWN_STATES && earliest !== undefined) known.delete(earliest)
    return state
  }

  const isNetwork = (path: string) => {
    try {
      return network(path)
    } catch {
      return true
    }
  }

  return {
    async check(path) {
      if (isNetwork(path)) return 'unknown'
      const before = known.get(path)
      if (before && now() - before.time < ttlMs) return before.state
      const fallback = before?.state ?? 'unknown'
      let call = running.get(path)
      if (!call) {
        if (running.size >= maxInFlight) return fallback
        call = look(path)
        running.set(path, call)
      }
      return Promise.race([call, wait(timeoutMs, fallback, { ref: false })])
    },
    forget: (path) => void known.delete(path),
    inFlight: () => running.size,
  }
}

/** Returns the states of all these folders within `timeoutMs`. A folder that wasn't checked in time is "unknown". */
export async function checkFolders(
  folders: FolderCheck,
  paths: readonly string[],
  timeoutMs = FOLDER_STAT_TIMEOUT_MS,
): Promise<FolderState[]> {
  const states = paths.map((): FolderState => 'unknown')
  const left = [...paths.entries()]
  const work = async () => {
    for (let next = left.shift(); next; next = left.shift()) {
      const [at, path] = next
      states[at] = await folders.check(path)
    }
  }
  // A call that is still pending keeps its slot.
  const room = Math.max(1, FOLDER_CHECKS_IN_FLIGHT - folders.inFlight())
  await Promise.race([Promise.all(Array.from({ length: room }, work)), wait(timeoutMs, undefined, { ref: false })])
  left.length = 0
  return [...states]
}
