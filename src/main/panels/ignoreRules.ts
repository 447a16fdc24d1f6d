import { join } from 'node:path'
import ignore, { type Ignore } from 'ignore'
import { diskNetworkLink } from '../core/networkLinks.ts'
import { readFileSync, statSync } from '../core/personFiles.ts'
import { steadyNow } from '../core/steadyClock.ts'

const HIDDEN_NAMES = ['.git', '.hg', '.svn', 'CVS', '.DS_Store', 'Thumbs.db']
const HIDDEN_IN_ANY_CASE = ['.git', '.ds_store', 'thumbs.db']

/** Returns true for names that no listing shows, even if the ignore files allow them. */
export function isAlwaysHidden(name: string): boolean {
  return HIDDEN_NAMES.includes(name) || HIDDEN_IN_ANY_CASE.includes(name.toLowerCase())
}

const MAX_IGNORE_FILE = 1024 * 1024
const RECHECK_MS = 3000

interface IgnoreFile {
  readonly text: string
  /** The size and the modification time, by which a changed file is recognised. */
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
 * The limits for the patterns of a file: their number, their length, how many `**` one pattern may have, how many
 * patterns may have more than one, and how many levels of a path are checked. The matching time grows with each of
 * them, so without limits a few malicious lines in a project could block the process forever.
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

/** The patterns of one folder's ignore files. They match paths relative to that folder. Paths of folders end in `/`. */
class Matcher {
  readonly #lines: string[]
  readonly #options: ignore.Options
  readonly #all: Ignore
  /** The patterns without a location, such as `*.log`. `#named` caches by name whether one of them matches. */
  readonly #names: Ignore
  readonly #named = new Map<string, boolean>()
  /** The patterns with a location, such as `/dist` or `src/*.js`; undefined if there are none. */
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

  /**
   * Returns true when at least one pattern matches the path. This is a fast first check, because most entries match no
   * pattern and many share their name.
   */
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

  /**
   * Returns true if the last matching pattern ignores the path, and false if that pattern includes it again. Returns
   * undefined if no pattern matches.
   */
  verdict(path: string): boolean | undefined {
    if (!this.#isNamed(path)) return undefined
    const { ignored, unignored } = this.#all.test(path)
    if (!ignored) return unignored ? false : undefined
    const above = path.replace(/[^/]+\/?$/, '')
    if (above === '' || !this.#all.test(above).ignored) return true
    // The `ignore` package also ignores everything in an ignored folder. But callers only ask about the content of
    // folders that are not ignored, so a nearer ignore file has included this folder again, and only patterns that
    // match the path itself may count. Each pattern is tested as a negation, because the package doesn't apply
    // negations to the content of a folder.
    this.#each ??= this.#lines.map((line) => {
      const negative = line.startsWith('!')
      return { negative, own: ignore(this.#options).add(negative ? line : `!${line}`) }
    })
    const last = this.#each.findLast(({ own }) => own.test(path).unignored)
    return last && !last.negative
  }
}

/**
 * The ignore rules of one folder, for a search that goes down from the project folder and skips ignored folders. Each
 * ignore file is read only once.
 */
export class FolderRules {
  /**
   * The ignore files that apply here, the nearest first. `way` is the path from the ignore file's folder to this one.
   */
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

  /** Returns the rules of a subfolder. `patterns` is the content of its own ignore file. */
  below(name: string, patterns: string): FolderRules {
    const above = this.#files.map(({ matcher, way }) => ({ matcher, way: `${way}${name}/` }))
    return new FolderRules(patterns, this.#caseInsensitive, above)
  }
}

/** The cached ignore files of one folder. */
interface Level {
  readonly matcher: Matcher | undefined
  readonly stamp: string
  checkedAt: number
}

/**
 * Determines which files of a project git ignores, without running git. The person's global ignore file is not read.
 */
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
    // If the top ignore file has changed, this call clears the cached results, which are used below.
    this.#level('')
    const segments = path.split('/')
    if (segments.length > MAX_DEPTH) return this.#dirIgnored(segments.slice(0, MAX_DEPTH).join('/'))
    return (segments.length > 1 && this.#dirIgnored(segments.slice(0, -1).join('/'))) || this.#byRules(segments, isDir)
  }

  /** Clears the cached results and makes sure that each ignore file is checked again before its next use. */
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

  /** Applies the ignore files of all folders on the path. If several of them match, the nearest one decides. */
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
