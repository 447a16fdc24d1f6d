import { isRecord } from '../core/json.ts'
import { networkPath } from '../core/networkPath.ts'
import { insideReal, rulesOf } from '../core/pathRules.ts'

export const TRUST_FILE = 'code-trust.json'
export const MAX_TRUSTED = 500
const MAX_PATH = 4096

/** How an entry came about: an answered question, the recent folders of an earlier version, a worktree made here. */
const HOWS = ['question', 'migration', 'worktree'] as const
export type TrustOrigin = (typeof HOWS)[number]

export interface TrustEntry {
  /** A real path: absolute, free of links. */
  path: string
  at: number
  how: TrustOrigin
  /** This folder only, none of its subfolders. */
  exact?: true
}

/** `code-trust.json`, oldest entry first. */
export interface TrustData {
  version: 1
  /** The recent folders were taken over, or must never be. */
  migrated: boolean
  folders: TrustEntry[]
}

/** Places that hold far more than one project. */
export interface BroadPlaces {
  home?: string | undefined
  others: readonly string[]
}

export interface GitLocation {
  gitDir: string
  /** Where a linked worktree keeps what it shares with its repository. */
  commonDir: string | undefined
}

export interface TrustBlock {
  reason: 'network' | 'elsewhere' | 'unreadable' | 'invalid' | 'broad'
  path: string
}

/** What stands at a repository's `HEAD`, looked at without following or opening anything but a regular file. */
export type HeadRead =
  { kind: 'absent' | 'dir' | 'unreadable' } | { kind: 'link'; target: string } | { kind: 'file'; start: string }

/** What the rules ask of a file system. Nothing here throws: what cannot be told is absent. */
export interface TrustProbe {
  isFile(path: string): boolean
  isDir(path: string): boolean
  /** Whether the path itself exists; a link that leads nowhere does. */
  exists(path: string): boolean
  readText(path: string, maxBytes: number): string | undefined
  realpath(path: string): string | undefined
  /** The first link along a path that leads to another network location than the folder, ignoring all down to `below`. */
  linkToNetwork?(path: string, folder: string, below?: string): string | undefined
  readHead?(path: string): HeadRead
}

/** Reads the parsed trust file. What is damaged trusts nothing and lets no migration run. */
export function readTrustData(raw: unknown): TrustData {
  if (!isRecord(raw) || raw.version !== 1 || !Array.isArray(raw.folders)) {
    return { version: 1, migrated: true, folders: [] }
  }
  const folders = raw.folders.slice(-MAX_TRUSTED).flatMap((entry: unknown): TrustEntry[] => {
    if (!isRecord(entry)) return []
    const { path, at, how, exact } = entry
    if (typeof path !== 'string' || path === '' || path.length > MAX_PATH || /[\u0000-\u001F]/.test(path)) return []
    return [
      {
        path,
        at: typeof at === 'number' && Number.isFinite(at) ? at : 0,
        how: HOWS.find((known) => known === how) ?? 'question',
        ...(exact === true && { exact }),
      },
    ]
  })
  return { version: 1, migrated: raw.migrated === true, folders }
}

/** Real paths are compared, so the file system's own spelling of a name is the only one that counts. */
export function samePath(a: string, b: string, platform: string): boolean {
  const { resolve } = rulesOf(platform)
  return resolve(a) === resolve(b)
}

/** Whether the target is the folder or lies in it. */
export function covers(folder: string, target: string, platform: string): boolean {
  return insideReal(folder, target, rulesOf(platform))
}

export function entryCovers(entry: Pick<TrustEntry, 'path' | 'exact'>, target: string, platform: string): boolean {
  return entry.exact ? samePath(entry.path, target, platform) : covers(entry.path, target, platform)
}

/** The required paths that no entry covers. */
export function missingTrust(
  required: readonly string[],
  entries: readonly Pick<TrustEntry, 'path' | 'exact'>[],
  platform: string,
): string[] {
  return required.filter((path) => !entries.some((entry) => entryCovers(entry, path, platform)))
}

/** The home folder, whatever holds it, and the other broad places; their subfolders are not broad. */
export function isBroadFolder(folder: string, places: BroadPlaces, platform: string): boolean {
  if (places.home !== undefined && covers(folder, places.home, platform)) return true
  return places.others.some((place) => samePath(folder, place, platform))
}

export function isRoot(path: string, platform: string): boolean {
  const { resolve, dirname } = rulesOf(platform)
  return dirname(resolve(path)) === resolve(path)
}

/** Roots and broad folders are only ever trusted for themselves. */
export function coversOnlyItself(path: string, places: BroadPlaces, platform: string): boolean {
  return isRoot(path, platform) || isBroadFolder(path, places, platform)
}

/** Whether trusting a git directory outside the folder would trust far more than a repository. */
export function tooBroadForGit(gitPath: string, folder: string, places: BroadPlaces, platform: string): boolean {
  return coversOnlyItself(gitPath, places, platform) || covers(gitPath, folder, platform)
}

/** What trusting a folder takes: the folder, and those directories of its repository that lie elsewhere. */
export function requiredPaths(
  folder: string,
  repo: GitLocation | undefined,
  platform: string,
): { required: string[]; outside: string[] } {
  let outside: string[] = []
  for (const path of [repo?.commonDir, repo?.gitDir]) {
    if (path === undefined || covers(folder, path, platform)) continue
    if (outside.some((other) => covers(other, path, platform))) continue
    outside = [...outside.filter((other) => !covers(path, other, platform)), path]
  }
  return { required: [folder, ...outside], outside }
}

const HEAD_LENGTH = 255
const OBJECT_ID = /^[0-9a-fA-F]{40}/

/** Whether git would take a directory with this `HEAD` for a repository; `unknown` when nobody can tell. */
export function headVerdict(head: HeadRead): 'valid' | 'invalid' | 'unknown' {
  if (head.kind === 'unreadable') return 'unknown'
  if (head.kind === 'link') return head.target.replaceAll('\\', '/').startsWith('refs/') ? 'valid' : 'invalid'
  if (head.kind !== 'file') return 'invalid'
  const start = head.start.slice(0, HEAD_LENGTH)
  return /^ref:[ \t\r\n]*refs\//.test(start) || OBJECT_ID.test(start) ? 'valid' : 'invalid'
}

const MAX_LEVELS = 512
const MAX_GITFILE = 1024 * 1024
const GITFILE_PREFIX = 'gitdir: '

function blocked(reason: TrustBlock['reason'], path: string): TrustBlock {
  return { reason, path }
}

/** The path that git reads in a text: up to its trailing line breaks and its first NUL. */
function gitPathText(text: string): string {
  return text.replace(/[\r\n]+$/, '').split('\0', 1)[0] ?? ''
}

/** Windows silently drops a dot or a space at the end of a name: such a path means another one than it says. */
function trimmedByWindows(path: string): boolean {
  return path.split(/[\\/]/).some((name) => name !== '.' && name !== '..' && /[. ]$/.test(name))
}

/**
 * The repository that git would use in a folder (a real path), found the way git finds it; or why it must not be used.
 * A project decides itself what its `.git` holds, so every path written there is judged before anything touches it.
 */
export function findRepo(folder: string, probe: TrustProbe, platform: string): GitLocation | TrustBlock | undefined {
  const rules = rulesOf(platform)

  const linkToNetwork = (path: string, below?: string): TrustBlock | undefined => {
    const link = probe.linkToNetwork?.(path, folder, below)
    return link === undefined ? undefined : blocked('network', link)
  }

  const readGitText = (path: string): string | TrustBlock => {
    const text = probe.readText(path, MAX_GITFILE)
    return text === undefined || text.includes('\uFFFD') ? blocked('unreadable', path) : text
  }

  /** The real path that `written` leads to from `base`. */
  const follow = (written: string, base: string): string | TrustBlock => {
    const target = rules.resolve(base, written)
    for (const path of [written, target]) if (networkPath(path, folder, platform)) return blocked('network', path)
    if (platform === 'win32' && trimmedByWindows(written)) return blocked('elsewhere', target)
    // Outside Windows `..` leaves the folder that a link led to, not the one that the text names: git follows it so.
    const asWritten = rules.isAbsolute(written) ? written : `${base}/${written}`
    const asFollowed = platform === 'win32' ? target : asWritten
    return linkToNetwork(asFollowed) ?? probe.realpath(asFollowed) ?? blocked('elsewhere', target)
  }

  const commonDirOf = (gitDir: string): string | TrustBlock | undefined => {
    const file = rules.join(gitDir, 'commondir')
    if (!probe.exists(file)) return undefined
    const text = linkToNetwork(file, gitDir) ?? readGitText(file)
    if (typeof text !== 'string') return text
    const written = gitPathText(text)
    return written === '' ? undefined : follow(written, gitDir)
  }

  const headOf = (path: string): HeadRead => {
    if (probe.readHead) return probe.readHead(path)
    return probe.exists(path) && !probe.isDir(path) ? { kind: 'file', start: 'ref: refs/' } : { kind: 'absent' }
  }

  /** The repository that a directory is, or none when git would pass it over. */
  const repoAt = (path: string): GitLocation | TrustBlock | undefined => {
    const head = rules.join(path, 'HEAD')
    const verdict = headVerdict(headOf(head))
    if (verdict === 'invalid') return undefined
    const gitDir = probe.realpath(path) ?? path
    const commonDir = commonDirOf(gitDir)
    if (typeof commonDir === 'object') return commonDir
    const holder = commonDir ?? gitDir
    for (const name of ['objects', 'refs']) {
      const entry = rules.join(holder, name)
      const away = linkToNetwork(entry, holder)
      if (away) return away
      if (probe.isDir(entry)) continue
      return probe.exists(entry) ? blocked('unreadable', entry) : undefined
    }
    return verdict === 'unknown' ? blocked('unreadable', head) : { gitDir, commonDir }
  }

  let dir = folder
  for (let level = 0; level < MAX_LEVELS; level++) {
    const dotGit = rules.join(dir, '.git')
    const away = linkToNetwork(dotGit, dir)
    if (away) return away
    if (probe.isFile(dotGit)) {
      const text = readGitText(dotGit)
      if (typeof text !== 'string') return text
      const written = text.startsWith(GITFILE_PREFIX) ? gitPathText(text.slice(GITFILE_PREFIX.length)) : ''
      if (written === '') return undefined
      const target = follow(written, dir)
      if (typeof target !== 'string') return target
      return repoAt(target) ?? blocked('invalid', target)
    }
    const repo = (probe.isDir(dotGit) ? repoAt(dotGit) : undefined) ?? repoAt(dir)
    if (repo) return repo
    const parent = rules.dirname(dir)
    if (parent === dir) return undefined
    dir = parent
  }
  return undefined
}
