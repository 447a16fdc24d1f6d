import { isSecretName, SECRET_EXCEPTIONS, SECRET_GLOBS } from '../../shared/core/secretNames.ts'

/** What a snapshot of a project folder takes in, and what it leaves out. */

/** A changed file larger than this is left out. */
export const SNAPSHOT_MAX_FILE = 50 * 1024 * 1024
/** A repository of snapshots that grew beyond this takes no more. */
export const SNAPSHOT_MAX_REPO = 1024 * 1024 * 1024
/** More places than these are never left out of one snapshot: then there is none. */
const MAX_SNAPSHOT_EXCLUDES = 5000

/** Folders full of what others made, wherever they lie. */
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
/** The same at the folder's root alone. */
const HEAVY_ROOT = ['.yarn/cache']

/** Git as it works on snapshots: it takes every byte as it is, and starts nothing by itself. */
export const SHADOW_CONFIG = [
  'core.autocrlf=false',
  'core.safecrlf=false',
  'core.fsmonitor=false',
  'core.untrackedCache=false',
  'core.bigFileThreshold=32m',
  'core.quotepath=false',
  // On a Mac git would otherwise list accented names in another form than the disk has.
  'core.precomposeunicode=false',
  'core.longpaths=true',
  // Git reads the person's own ignore file even without any configuration.
  'core.excludesFile=',
  'gc.auto=0',
].flatMap((setting) => ['-c', setting])

/** Against a project's own attributes, by which git would record other line ends or another encoding than the file has. */
export const SNAPSHOT_ATTRIBUTES = '* -text -ident -filter -working-tree-encoding\n'

/** The outermost place around a path that no snapshot takes in; null when one may take the path in. */
export function excludedRoot(path: string): string | null {
  const segments = path.split('/').filter((segment) => segment !== '')
  const start = segments.slice(0, 2)
  if (HEAVY_ROOT.includes(start.join('/').toLowerCase())) return start.join('/')
  const at = segments.findIndex(
    (name, index) => isSecretName(name) || (index < segments.length - 1 && HEAVY_DIRS.includes(name.toLowerCase())),
  )
  return at < 0 ? null : segments.slice(0, at + 1).join('/')
}

/** Whether the path lies in a folder full of what others made. */
export function isHeavy(path: string): boolean {
  const folders = path.toLowerCase().split('/').slice(0, -1)
  return folders.some((name) => HEAVY_DIRS.includes(name)) || HEAVY_ROOT.includes(folders.slice(0, 2).join('/'))
}

export function snapshotExcluded(path: string): boolean {
  return excludedRoot(path) !== null
}

/** The outermost places to leave out: those around the listed paths, and the big files. Null when there are too many. */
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

/** Whether a path is one of these places, or lies in one. */
export function isUnder(path: string, places: ReadonlySet<string>): boolean {
  if (places.size === 0) return false
  for (let end = path.length; end > 0; end = path.lastIndexOf('/', end - 1)) {
    if (places.has(path.slice(0, end))) return true
  }
  return false
}

/** Each letter in both cases: git's own patterns tell them apart. */
function caseless(pattern: string): string {
  return pattern.replace(/[a-z]/gi, (letter) => `[${letter.toLowerCase()}${letter.toUpperCase()}]`)
}

/** The ignore file of a repository of snapshots. */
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
