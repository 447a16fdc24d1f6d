// biome-ignore-all lint/correctness/noNodejsModules: path rules only; used by the main process and its workers, no page bundles it
/**
 * How files of a project are named: by a relative path, segments joined by `/`, where the empty text is the folder
 * itself. What pages and agents send becomes one here or nothing, and is held inside the folder twice: by its letters,
 * then on the disk, through links and short names.
 */
import { type PlatformPath, posix, win32 } from 'node:path'
import { fileURLToPath } from 'node:url'
import { type LinkReader, networkLink } from '../core/networkLinks.ts'
import { insideReal, isInsideRoot } from '../core/pathRules.ts'

const MAX_PATH = 4096
const MAX_NAME = 255

const CONTROL = /[\0-\x1f\x7f]/
const DRIVE = /^[a-z]:/i
/** Windows opens a device for these names, whatever follows their first dot. */
const DEVICE_NAME = /^(?:con|prn|aux|nul|(?:com|lpt)[0-9¹²³]|conin\$|conout\$)(?:\.|$)/i

/** What Windows cannot name, or would take for another name. */
function unfitForWindows(segment: string): boolean {
  return DEVICE_NAME.test(segment) || /[<>"|?*]|[. ]$/.test(segment)
}

export function normalizeRel(input: unknown, windows: boolean): string | undefined {
  if (typeof input !== 'string' || input.length > MAX_PATH || CONTROL.test(input)) return undefined
  const path = input.replaceAll('\\', '/')
  if (path.startsWith('/') || DRIVE.test(path)) return undefined
  const segments = path.split('/').filter((segment) => segment !== '' && segment !== '.')
  const refused = (segment: string) =>
    segment === '..' || segment.includes(':') || (windows && unfitForWindows(segment))
  return segments.some(refused) ? undefined : segments.join('/')
}

/** A path as pages and agents write it, absolute, relative or as a `file:` address. */
export function toRelative(folder: string, input: unknown, windows: boolean): string | undefined {
  if (typeof input !== 'string' || input === '' || input.length > MAX_PATH || CONTROL.test(input)) return undefined
  const rules = windows ? win32 : posix
  let path = input
  if (/^file:/i.test(input)) {
    try {
      path = fileURLToPath(input, { windows })
    } catch {
      return undefined
    }
  }
  if (isDevicePath(path)) return undefined
  const onDrive = windows && DRIVE.test(path)
  if (!rules.isAbsolute(path)) return onDrive ? undefined : normalizeRel(path, windows)
  if (!isInsideRoot(folder, path, rules)) return undefined
  return normalizeRel(rules.relative(rules.resolve(folder), rules.resolve(path)), windows)
}

/** Whether Windows would hand this path to its devices without reading it as a path. */
function isDevicePath(path: string): boolean {
  return /^[\\/]{2}[?.][\\/]/.test(path)
}

export function hasGitSegment(path: string): boolean {
  return path.split('/').some(isGitName)
}

export function isGitName(name: string): boolean {
  return name.toLowerCase() === '.git'
}

export function realInGit(folder: string, target: string, rules: PlatformPath): boolean {
  return rules.relative(folder, target).split(rules.sep).some(isGitName)
}

/** What is asked of the disk. */
export interface PathProbe {
  /** Where a path really lies, through every link and short name, in the disk's own letters; throws when it leads nowhere. */
  realpath(path: string): string
  /** Whether anything is there, a link that leads nowhere included. */
  exists?(path: string): boolean
  readLink?: LinkReader
}

interface ResolveOptions {
  /** False for what is done to a link itself: then only the place that holds it counts. */
  readonly follow?: boolean
  /** Refuses what leads into a `.git` folder, under whatever name. */
  readonly noGit?: boolean
}

export interface ResolvedPath {
  /** The folder joined with the relative path: links in it are not resolved. */
  readonly abs: string
  readonly rel: string
}

/**
 * Where a relative path lies on the disk, or nothing when it leads out of the folder or cannot be judged. What doesn't
 * exist yet is judged by the nearest folder above it.
 */
export function resolveInside(
  folder: string,
  rel: string,
  probe: PathProbe,
  rules: PlatformPath,
  { follow = true, noGit = false }: ResolveOptions = {},
): ResolvedPath | undefined {
  const real = (path: string) => {
    try {
      return probe.realpath(path)
    } catch {
      return undefined
    }
  }
  const realFolder = real(folder)
  if (realFolder === undefined) return undefined
  const abs = rules.join(folder, ...rel.split('/'))
  if (!isInsideRoot(folder, abs, rules)) return undefined
  const platform = rules === win32 ? 'win32' : 'linux'
  if (probe.readLink && networkLink(abs, probe.readLink, folder, platform, folder) !== undefined) return undefined
  if (!follow) {
    if (rel === '') return undefined
    // A link that stands for a `.git` folder is as good as the folder.
    if (noGit && isGitName(rules.basename(real(abs) ?? ''))) return undefined
  }

  let place = follow ? abs : rules.dirname(abs)
  for (;;) {
    const found = real(place)
    if (found !== undefined) {
      if (!insideReal(realFolder, found, rules) || (noGit && realInGit(realFolder, found, rules))) return undefined
      return { abs, rel }
    }
    const above = rules.dirname(place)
    if (probe.exists?.(place) || above === place) return undefined
    place = above
  }
}

/** The name that a person gives to a file or folder, without the blanks around it. */
export function validName(name: unknown, windows: boolean): string | undefined {
  if (typeof name !== 'string') return undefined
  const trimmed = name.trim()
  if (trimmed === '' || trimmed.length > MAX_NAME || /[\\/]/.test(trimmed)) return undefined
  return normalizeRel(trimmed, windows) === trimmed ? trimmed : undefined
}

/** The path that a person gives to a new file or folder. */
export function validNewPath(input: unknown, windows: boolean): string | undefined {
  const path = normalizeRel(typeof input === 'string' ? input.trim() : input, windows)
  if (!path) return undefined
  const segments = path.split('/')
  return segments[0] === '.git' || segments.some((segment) => segment.length > MAX_NAME) ? undefined : path
}
