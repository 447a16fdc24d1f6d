import { join } from 'node:path'
import ignore, { type Ignore } from 'ignore'
import { diskNetworkLink } from '../core/networkLinks.ts'
import { readFileSync, statSync } from '../core/personFiles.ts'
import { steadyNow } from '../core/steadyClock.ts'

const HIDDEN_NAMES = ['.git', '.hg', '.svn', 'CVS', '.DS_Store', 'Thumbs.db']
const HIDDEN_IN_ANY_CASE = ['.git', '.ds_store', 'thumbs.db']

/** What no listing shows, whatever the ignore files say. */
export function isAlwaysHidden(name: string): boolean {
  return HIDDEN_NAMES.includes(name) || HIDDEN_IN_ANY_CASE.includes(name.toLowerCase())
}

const MAX_IGNORE_FILE = 1024 * 1024
const RECHECK_MS = 3000

interface IgnoreFile {
  readonly text: string
  /** Changes with the file's content, as far as size and time tell. */
  readonly stamp: string
}

export function readIgnoreFile(file: string): IgnoreFile | undefined {
  try {
    const info = statSync(file, { throwIfNoEntry: false })
    if (!info?.isFile() || info.size > MAX_IGNORE_FILE) return undefined
    return { text: readFileSync(file, 'utf8'), stamp: `${info.size}:${info.mtimeMs}` }
  } catch {
    return undefined
  }
}

/**
 * How many patterns of a file count and how long they may be, how often a pattern may leap over any number of folders, how
 * many patterns may do so more than once, and how far down a path is looked at. The time that all this takes grows with each
 * of these: a few lines of a project that somebody prepared would keep the process for ever.
 */
const MAX_PATTERNS = 2000
const MAX_PATTERN_LENGTH = 1000
const MAX_LEAPS = 3
const MAX_LEAPING = 50
const MAX_DEPTH = 40

function affordable(lines: readonly string[]): string[] {
  let left = MAX_LEAPING
  const usual = lines.filter((line) => line.length <= MAX_PATTERN_LENGTH).slice(0, MAX_PATTERNS)
  return usual.filter((line) => {
    const leaps = line.split('**/').length - 1
    return leaps < 2 || (leaps <= MAX_LEAPS && left-- > 0)
  })
}

/** Patterns as one ignore file lists them, asked about paths relative to its folder; folders end in `/`. */
class Matcher {
  readonly #lines: string[]
  readonly #options: ignore.Options
  readonly #all: Ignore
  /** Patterns that name an entry wherever it lies, and whether any of them names it. */
  readonly #names: Ignore
  readonly #named = new Map<string, boolean>()
  /** Patterns that also say where it lies; nothing when there are none. */
  readonly #places: Ignore | undefined
  #each: { negative: boolean; own: Ignore }[] | undefined

  constructor(patterns: string, ignorecase: boolean) {
    this.#lines = affordable(patterns.split(/\r?\n/).filter((line) => line !== '' && !line.startsWith('#')))
    this.#options = { ignorecase, allowRelativePaths: true }
    this.#all = ignore(this.#options).add(this.#lines)
    const places = this.#lines.filter((line) => /\/\s*\S/.test(line))
    this.#names = ignore(this.#options).add(this.#lines.filter((line) => !places.includes(line)))
    this.#places = places.length > 0 ? ignore(this.#options).add(places) : undefined
  }

  /** Most entries are named by no pattern at all. That is told by their name alone, which many of them share. */
  #isNamed(path: string): boolean {
    const name = path.slice(path.lastIndexOf('/', path.length - 2) + 1)
    let named = this.#named.get(name)
    if (named === undefined) {
      const { ignored, unignored } = this.#names.test(name)
      named = ignored || unignored
      this.#named.set(name, named)
    }
    if (named || !this.#places) return named
    const { ignored, unignored } = this.#places.test(path)
    return ignored || unignored
  }

  /** Whether the last pattern that names the path ignores it or takes it in again; nothing when none names it. */
  verdict(path: string): boolean | undefined {
    if (!this.#isNamed(path)) return undefined
    const { ignored, unignored } = this.#all.test(path)
    if (!ignored) return unignored ? false : undefined
    const above = path.replace(/[^/]+\/?$/, '')
    if (above === '' || !this.#all.test(above).ignored) return true
    // The package hands a folder's verdict down to all it holds. Yet whoever asks knows that the folder is not ignored:
    // an ignore file further down has taken it in again. So only patterns that name the path itself count. As
    // negations they show it, since a negation is never handed down.
    this.#each ??= this.#lines.map((line) => {
      const negative = line.startsWith('!')
      return { negative, own: ignore(this.#options).add(negative ? line : `!${line}`) }
    })
    const last = this.#each.findLast(({ own }) => own.test(path).unignored)
    return last && !last.negative
  }
}

/** The rules that hold in one folder, for a walk that enters no ignored folder: each ignore file is read once. */
export class FolderRules {
  /** The ignore files that reach into the folder, the nearest first, each with the way from its own folder to here. */
  readonly #files: readonly { matcher: Matcher; way: string }[]
  readonly #caseInsensitive: boolean

  constructor(
    patterns: string,
    caseInsensitive = process.platform === 'win32' || process.platform === 'darwin',
    above: readonly { matcher: Matcher; way: string }[] = [],
  ) {
    const own = patterns.trim() === '' ? [] : [{ matcher: new Matcher(patterns, caseInsensitive), way: '' }]
    this.#files = [...own, ...above]
    this.#caseInsensitive = caseInsensitive
  }

  ignored(name: string, isDir: boolean): boolean {
    for (const { matcher, way } of this.#files) {
      const verdict = matcher.verdict(`${way}${name}${isDir ? '/' : ''}`)
      if (verdict !== undefined) return verdict
    }
    return false
  }

  /** Those of a folder in this one. */
  below(name: string, patterns: string): FolderRules {
    const above = this.#files.map(({ matcher, way }) => ({ matcher, way: `${way}${name}/` }))
    return new FolderRules(patterns, this.#caseInsensitive, above)
  }
}

/** What the ignore files of one folder say. */
interface Level {
  readonly matcher: Matcher | undefined
  readonly stamp: string
  checkedAt: number
}

/** Which files of a project git ignores, told without running git. The person's global ignore file is not read. */
export class IgnoreRules {
  readonly #folder: string
  readonly #read: typeof readIgnoreFile
  readonly #caseInsensitive: boolean
  readonly #levels = new Map<string, Level>()
  readonly #dirMemo = new Map<string, boolean>()

  constructor(folder: string, read = readIgnoreFile, platform: string = process.platform) {
    this.#folder = folder
    this.#read = read
    this.#caseInsensitive = platform === 'win32' || platform === 'darwin'
  }

  ignored(path: string, isDir: boolean): boolean {
    if (path === '') return false
    // Looked at first, so that a changed file is noticed even when a remembered verdict answers.
    this.#level('')
    const segments = path.split('/')
    if (segments.length > MAX_DEPTH) return this.#dirIgnored(segments.slice(0, MAX_DEPTH).join('/'))
    return (segments.length > 1 && this.#dirIgnored(segments.slice(0, -1).join('/'))) || this.#byRules(segments, isDir)
  }

  /** Every ignore file is looked at again before its next use. */
  invalidate(): void {
    for (const level of this.#levels.values()) level.checkedAt = 0
    this.#dirMemo.clear()
  }

  #dirIgnored(dir: string): boolean {
    const known = this.#dirMemo.get(dir)
    if (known !== undefined) return known
    const ignored = this.ignored(dir, true)
    this.#dirMemo.set(dir, ignored)
    return ignored
  }

  /** The file nearest to the path decides. */
  #byRules(segments: readonly string[], isDir: boolean): boolean {
    let ignored = false
    for (let depth = 0; depth < segments.length; depth++) {
      const path = segments.slice(depth).join('/')
      const verdict = this.#level(segments.slice(0, depth).join('/'))?.verdict(isDir ? `${path}/` : path)
      ignored = verdict ?? ignored
    }
    return ignored
  }

  #level(dir: string): Matcher | undefined {
    const known = this.#levels.get(dir)
    const now = steadyNow()
    if (known && now - known.checkedAt < RECHECK_MS) return known.matcher

    const paths = dir === '' ? ['.gitignore', '.git/info/exclude'] : [`${dir}/.gitignore`]
    const files = paths.map((path) => {
      const file = join(this.#folder, path)
      return diskNetworkLink(file, this.#folder, this.#folder) === undefined ? this.#read(file) : undefined
    })
    const stamp = files.map((file) => file?.stamp ?? '-').join('|')
    if (known?.stamp === stamp) {
      known.checkedAt = now
      return known.matcher
    }
    const patterns = files.map((file) => file?.text.replace(/^\ufeff/, '') ?? '').join('\n')
    const matcher = patterns.trim() === '' ? undefined : new Matcher(patterns, this.#caseInsensitive)
    this.#levels.set(dir, { matcher, stamp, checkedAt: now })
    this.#dirMemo.clear()
    return matcher
  }
}
