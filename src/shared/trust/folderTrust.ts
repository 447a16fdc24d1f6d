import { isRecord } from '../core/json.ts'
import { networkPath } from '../core/networkPath.ts'
import { insideReal, rulesOf } from '../core/pathRules.ts'

export const TRUST_FILE = 'code-trust.json'
export const MAX_TRUSTED = 500
const MAX_PATH = 4096

/** How a folder became trusted: by the person's answer, by import from an earlier version, or as a new worktree. */
const HOWS = ['question', 'migration', 'worktree'] as const
export type TrustOrigin = (typeof HOWS)[number]

export interface TrustEntry {
  /** A real path: absolute and without links. */
  path: string
  at: number
  how: TrustOrigin
  /** True when only this folder is trusted, without its subfolders. */
  exact?: true
}

/** The content of `code-trust.json`, oldest entry first. */
export interface TrustData {
  version: 1
  /** True when the recent folders of an earlier version have been imported or must never be. */
  migrated: boolean
  folders: TrustEntry[]
}

/** The folders that contain much more than one project. */
export interface BroadPlaces {
  home?: string | undefined
  others: readonly string[]
}

export interface GitLocation {
  gitDir: string
  /** The directory that a linked worktree shares with its main repository. */
  commonDir: string | undefined
}

export interface TrustBlock {
  reason: 'network' | 'elsewhere' | 'unreadable' | 'invalid' | 'broad'
  path: string
}

/** The state of a repository's `HEAD`. Links are not followed, and only a regular file is opened. */
export type HeadRead =
  { kind: 'absent' | 'dir' | 'unreadable' } | { kind: 'link'; target: string } | { kind: 'file'; start: string }

/** The file system access that the rules need. No method throws: what can't be read counts as absent. */
export interface TrustProbe {
  isFile(path: string): boolean
  isDir(path: string): boolean
  /** Returns true when the path itself exists, even as a broken link. */
  exists(path: string): boolean
  readText(path: string, maxBytes: number): string | undefined
  realpath(path: string): string | undefined
  /** Returns the first link along a path, below `below`, that leads to another network location than the folder. */
  linkToNetwork?(path: string, folder: string, below?: string): string | undefined
  readHead?(path: string): HeadRead
}

/** Validates the parsed trust file. A damaged file trusts no folder and prevents the import of recent folders. */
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

/** Compares two real paths exactly, because they have the file system's own spelling. */
export function samePath(a: string, b: string, platform: string): boolean {
  const { resolve } = rulesOf(platform)
  return resolve(a) === resolve(b)
}

/** Returns true when the target is the folder itself or inside it. */
export function covers(folder: string, target: string, platform: string): boolean {
  return insideReal(folder, target, rulesOf(platform))
}

export function entryCovers(entry: Pick<TrustEntry, 'path' | 'exact'>, target: string, platform: string): boolean {
  return entry.exact ? samePath(entry.path, target, platform) : covers(entry.path, target, platform)
}

/** Returns the required paths that no entry covers. */
export function missingTrust(
  required: readonly string[],
  entries: readonly Pick<TrustEntry, 'path' | 'exact'>[],
  platform: string,
): string[] {
  return required.filter((path) => !entries.some((entry) => entryCovers(entry, path, platform)))
}

/** Returns true for the home folder, its parents and the other broad places. Their subfolders are not broad. */
export function isBroadFolder(folder: string, places: BroadPlaces, platform: string): boolean {
  if (places.home !== undefined && covers(folder, places.home, platform)) return true
  return places.others.some((place) => samePath(folder, place, platform))
}

export function isRoot(path: string, platform: string): boolean {
  const { resolve, dirname } = rulesOf(platform)
  return dirname(resolve(path)) === resolve(path)
}

/** Returns true for a root or a broad folder. Trusting one never includes its subfolders. */
export function coversOnlyItself(path: string, places: BroadPlaces, platform: string): boolean {
  return isRoot(path, platform) || isBroadFolder(path, places, platform)
}

/** Returns true when trusting a git directory outside the folder would trust much more than a repository. */
export function tooBroadForGit(gitPath: string, folder: string, places: BroadPlaces, platform: string): boolean {
  return coversOnlyItself(gitPath, places, platform) || covers(gitPath, folder, platform)
}

/** Returns the paths that must be trusted for a folder: the folder, and its repository's directories outside it. */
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

/** Returns whether git would accept a directory with this `HEAD` as a repository. `unknown` means it can't be read. */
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

/** Returns the path that git reads from a file: without trailing line breaks, up to the first NUL. */
function gitPathText(text: string): string {
  return text.replace(/[\r\n]+$/, '').split('\0', 1)[0] ?? ''
}

/** True when a name ends with a dot or a space. Windows silently drops it, so the path would lead elsewhere. */
function trimmedByWindows(path: string): boolean {
  return path.split(/[\\/]/).some((name) => name !== '.' && name !== '..' && /[. ]$/.test(name))
}

/**
 * Returns the repository that git would use in a folder (a real path), or the reason why it must not be used. The
 * search follows git's own rules. A project controls the content of its `.git`, so each path in it is checked first.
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

  /** Returns the real path of `written`, resolved from `base`. */
  const follow = (written: string, base: string): string | TrustBlock => {
    const target = rules.resolve(base, written)
    for (const path of [written, target]) if (networkPath(path, folder, platform)) return blocked('network', path)
    if (platform === 'win32' && trimmedByWindows(written)) return blocked('elsewhere', target)
    // Except on Windows, git follows a link first and then applies `..` to the link's target, not to the written path.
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

  /** Returns the repository in a directory, or undefined when git would ignore the directory. */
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
