/** The rules for what a snapshot of a project folder contains. */

/** The largest file that a snapshot contains, in bytes. */
export const SNAPSHOT_MAX_FILE = 50 * 1024 * 1024
/** The size at which a repository accepts no more snapshots, in bytes. */
export const SNAPSHOT_MAX_REPO = 1024 * 1024 * 1024
/** How many places one snapshot can leave out. With more, no snapshot is taken. */
const MAX_SNAPSHOT_EXCLUDES = 5000

/** The names of files and folders that contain secrets. `*` matches any characters. */
const SECRET_GLOBS = [
  '*.env',
  '*.env.*',
  '*.pem',
  '*.key',
  '*.p12',
  '*.pfx',
  'id_rsa*',
  'id_ed25519*',
  'id_ecdsa*',
  '*.keystore',
  '.npmrc',
  '.netrc',
  'credentials*',
  'secrets*',
]
const SECRET_EXCEPTIONS = ['*.env.example']
/** Folders that tools fill with packages or caches, at any depth. */
const HEAVY_DIRS = [
  'node_modules',
  'bower_components',
  '.venv',
  'venv',
  '__pycache__',
  '.pnpm-store',
  '.gradle',
  '.terraform',
]
/** Folders with packages or caches, relative to the project folder. */
const HEAVY_ROOT = ['.yarn/cache']

/** Git's settings for snapshots. Git must record every byte unchanged and must start no other program. */
export const SHADOW_CONFIG = [
  'core.autocrlf=false',
  'core.safecrlf=false',
  'core.fsmonitor=false',
  'core.untrackedCache=false',
  'core.bigFileThreshold=32m',
  'core.quotepath=false',
  // On a Mac, git would otherwise list accented names in another Unicode form than the disk has.
  'core.precomposeunicode=false',
  'core.longpaths=true',
  // By default, git would also apply the person's own ignore file.
  'core.excludesFile=',
  'gc.auto=0',
].flatMap((setting) => ['-c', setting])

/** Overrides the project's attributes, which would make git change line ends or encodings. */
export const SNAPSHOT_ATTRIBUTES = '* -text -ident -filter -working-tree-encoding\n'

function matcherOf(globs: readonly string[]): RegExp {
  const whole = globs.map((glob) => glob.replace(/[.+?^${}()|[\]\\]/g, '\\$&').replaceAll('*', '.*'))
  return new RegExp(`^(?:${whole.join('|')})$`, 'is')
}

const SECRET = matcherOf(SECRET_GLOBS)
const NO_SECRET = matcherOf(SECRET_EXCEPTIONS)

function isSecretName(name: string): boolean {
  return SECRET.test(name) && !NO_SECRET.test(name)
}

/** Returns the outermost excluded file or folder that contains the path, or null if a snapshot may contain the path. */
export function excludedRoot(path: string): string | null {
  const segments = path.split('/').filter((segment) => segment !== '')
  const start = segments.slice(0, 2)
  if (HEAVY_ROOT.includes(start.join('/').toLowerCase())) return start.join('/')
  const at = segments.findIndex(
    (name, index) => isSecretName(name) || (index < segments.length - 1 && HEAVY_DIRS.includes(name.toLowerCase())),
  )
  return at < 0 ? null : segments.slice(0, at + 1).join('/')
}

/** Returns true if the path is in a folder that tools fill with packages or caches. */
export function isHeavy(path: string): boolean {
  const folders = path.toLowerCase().split('/').slice(0, -1)
  return folders.some((name) => HEAVY_DIRS.includes(name)) || HEAVY_ROOT.includes(folders.slice(0, 2).join('/'))
}

/** Returns true if no snapshot may contain the path, because it may hold a secret or is in a heavy folder. */
export function snapshotExcluded(path: string): boolean {
  return excludedRoot(path) !== null
}

/**
 * Returns what a snapshot must leave out: the outermost excluded places around the listed paths, and the big files.
 * Returns null if there are more than `limit`.
 */
export function snapshotKeepOut(
  listed: Iterable<string>,
  bigFiles: Iterable<string>,
  limit = MAX_SNAPSHOT_EXCLUDES,
): string[] | null {
  const places = new Set<string>()
  for (const path of listed) {
    const root = excludedRoot(path)
    if (root !== null) places.add(root)
  }
  for (const path of bigFiles) if (path !== '') places.add(path)
  const roots: string[] = []
  const kept = new Set<string>()
  for (const place of [...places].sort()) {
    if (isUnder(place, kept)) continue
    if (roots.length === limit) return null
    roots.push(place)
    kept.add(place)
  }
  return roots
}

/** Returns true if a path is one of these places or is inside one. */
export function isUnder(path: string, places: ReadonlySet<string>): boolean {
  if (places.size === 0) return false
  for (let end = path.length; end > 0; end = path.lastIndexOf('/', end - 1)) {
    if (places.has(path.slice(0, end))) return true
  }
  return false
}

/** Makes a pattern match both cases of each letter, because git's patterns are case-sensitive. */
function caseless(pattern: string): string {
  return pattern.replace(/[a-z]/gi, (letter) => `[${letter.toLowerCase()}${letter.toUpperCase()}]`)
}

/** Returns the ignore file of a repository of snapshots. */
export function snapshotExcludeFile(): string {
  return [
    '# Kivo Desktop : jamais dans un instantané.',
    ...HEAVY_DIRS.map((name) => `${caseless(name)}/`),
    ...HEAVY_ROOT.map((path) => `/${caseless(path)}/`),
    ...SECRET_GLOBS.map(caseless),
    ...SECRET_EXCEPTIONS.map((glob) => `!${caseless(glob)}`),
    '',
  ].join('\n')
}
