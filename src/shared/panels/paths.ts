// biome-ignore-all lint/correctness/noNodejsModules: path rules only; used by the main process and its workers, no page bundles it
/**
 * The names of a project's files: relative paths with `/` between segments, where the empty text is the folder itself.
 * Paths from pages and agents are converted to this form or refused. Two checks keep them inside the folder: one of the
 * text, and one on the disk that follows links and short names.
 */
import { type PlatformPath, posix, win32 } from 'node:path'
import { fileURLToPath } from 'node:url'
import { type LinkReader, networkLink } from '../core/networkLinks.ts'
import { insideReal, isInsideRoot } from '../core/pathRules.ts'

const MAX_PATH = 4096
const MAX_NAME = 255

const CONTROL = /[\0-\x1f\x7f]/
const DRIVE = /^[a-z]:/i
/** The names that Windows reserves for devices, with any extension. */
const DEVICE_NAME = /^(?:con|prn|aux|nul|(?:com|lpt)[0-9¹²³]|conin\$|conout\$)(?:\.|$)/i

/** Returns true when Windows can't use the name, or would change it to another one. */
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

/** Converts a path from a page or an agent to a relative one. It may be absolute, relative or a `file:` address. */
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

/** Returns true for a Windows path that goes to the device namespace without being parsed. */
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

/** The disk access that `resolveInside` needs. */
export interface PathProbe {
  /** Resolves links and short names, and returns the path as the disk spells it. Throws when nothing is there. */
  realpath(path: string): string
  /** Returns true when an entry exists, even a link without a target. */
  exists?(path: string): boolean
  readLink?: LinkReader
}

interface ResolveOptions {
  /** False for operations on a link itself: then only the folder that contains the link is checked. */
  readonly follow?: boolean
  /** Refuses paths that lead into a `.git` folder, also through a link or a short name. */
  readonly noGit?: boolean
}

export interface ResolvedPath {
  /** The folder joined with the relative path. Links in it are not resolved. */
  readonly abs: string
  readonly rel: string
}

/**
 * Returns where a relative path is on the disk, or undefined when it leads out of the folder or can't be checked. If
 * the path doesn't exist, the nearest existing folder above it is checked.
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
    // A link to a `.git` folder must be protected like the folder itself.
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

/** Returns the name that the person typed for a file or folder, trimmed, or undefined when it isn't valid. */
export function validName(name: unknown, windows: boolean): string | undefined {
  if (typeof name !== 'string') return undefined
  const trimmed = name.trim()
  if (trimmed === '' || trimmed.length > MAX_NAME || /[\\/]/.test(trimmed)) return undefined
  return normalizeRel(trimmed, windows) === trimmed ? trimmed : undefined
}

/** Returns the path that the person typed for a new file or folder, or undefined when it isn't valid. */
export function validNewPath(input: unknown, windows: boolean): string | undefined {
  const path = normalizeRel(typeof input === 'string' ? input.trim() : input, windows)
  if (!path) return undefined
  const segments = path.split('/')
  return segments[0] === '.git' || segments.some((segment) => segment.length > MAX_NAME) ? undefined : path
}
