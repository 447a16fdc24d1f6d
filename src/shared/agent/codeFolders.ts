// biome-ignore-all lint/correctness/noNodejsModules: paths are read as the system reads them; no page bundles this file.
import { setTimeout as wait } from 'node:timers/promises'
import { visible } from '../approvals/visible.ts'
import { rulesOf } from '../core/pathRules.ts'
import { type CodeFolder, MAX_CODE_FOLDERS } from '../core/settings.ts'

/** The list of recent project folders, and what can be told of them without waiting for a slow disk. */

type SameFolder = (a: string, b: string) => boolean

/** One text for all spellings of a folder's path: two systems take capital and small letters for the same. */
export function folderKey(path: string, platform: string): string {
  return platform === 'win32' || platform === 'darwin' ? path.toLowerCase() : path
}

export function sameFolder(a: string, b: string, platform: string): boolean {
  return folderKey(a, platform) === folderKey(b, platform)
}

/** The list after a folder was opened: a known one keeps its place and its spelling, a new one takes the first place. */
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

/** Gives a folder's place to another one; nothing when it is not listed. */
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

/** The last opened first, as menus show them. */
export function recentMenuOrder(list: readonly CodeFolder[]): CodeFolder[] {
  return list.toSorted((a, b) => b.lastOpened - a.lastOpened)
}

const MAX_LABEL = 256

/** A name as a page may show it. */
export function displayName(name: string): string {
  return visible(name).text.slice(0, MAX_LABEL)
}

/** The last name of a path, or the whole path when it has none. */
export function lastName(path: string, platform: string): string {
  return rulesOf(platform).basename(path) || path
}

/** What a folder is called among the others of the list: by its name, and by its parent's when another has the same. */
export function folderLabel(path: string, list: readonly CodeFolder[], platform: string): string {
  const { basename, dirname } = rulesOf(platform)
  const name = lastName(path, platform)
  const isTwin = (other: string) => other !== path && lastName(other, platform).toLowerCase() === name.toLowerCase()
  const parent = list.some((folder) => isTwin(folder.path)) ? basename(dirname(path)) : ''
  return displayName(parent ? `${name} (${parent})` : name)
}

/** Whether looking at a folder may mean waiting for another computer. */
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
  /** Drops what is known of a folder that was removed, moved or replaced. */
  forget(path: string): void
  /** How many questions the system has not answered yet. */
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

/** No such path, or one that goes through a file. */
function isGoneError(error: unknown): boolean {
  const code = error instanceof Error && 'code' in error ? error.code : undefined
  return code === 'ENOENT' || code === 'ENOTDIR'
}

/**
 * Looks whether folders still exist, without ever touching the network and without keeping anybody waiting: a question to
 * a sleeping disk cannot be taken back, so only a few are open at a time.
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

/**
 * The states of all these folders, one after the other as far as the check has room, and in no more time than one answer
 * may take. What was not reached is unknown.
 */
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
  // A question that never got its answer keeps its place.
  const room = Math.max(1, FOLDER_CHECKS_IN_FLIGHT - folders.inFlight())
  await Promise.race([Promise.all(Array.from({ length: room }, work)), wait(timeoutMs, undefined, { ref: false })])
  left.length = 0
  return [...states]
}
