import { isAscii } from 'node:buffer'
import { closeSync, constants, openSync, readdirSync, readSync, realpathSync, statSync } from 'node:fs'
import { join, posix, win32 } from 'node:path'
import { setImmediate } from 'node:timers/promises'
import { insideReal } from '../../shared/core/pathRules.ts'
import { normalizeRel, realInGit } from '../../shared/panels/paths.ts'
import {
  buildMatcher,
  type FileMatches,
  firstLooks,
  parseGlobs,
  passesFilters,
  SEARCH_LIMITS,
  type SearchQuery,
  type SearchStats,
  searchText,
  type TextMatches,
} from '../../shared/panels/search.ts'
import { decodeText } from '../../shared/panels/text.ts'
import { diskNetworkLink } from '../core/networkLinks.ts'
import { FolderRules, isAlwaysHidden, readIgnoreFile } from './ignoreRules.ts'

const windows = process.platform === 'win32'
const pathRules = windows ? win32 : posix
const caseSensitive = !windows && process.platform !== 'darwin'

const EXCLUDED_FOLDERS = ['node_modules', 'bower_components', '.git', '.hg', '.svn']
const BATCH_FILES = 20
const BATCH_MS = 200
/** How many files a reader gets at a time. The first parts are smaller, so that the first results appear soon. */
const PART_FILES = 64
const FIRST_PART_FILES = 4
/**
 * How many parts each reader may have in its queue. Readers then never wait, and little work is lost when the search
 * reaches its limit of matches.
 */
const PARTS_AHEAD = 3
/** How long the walk through the folders may run before results are handled. */
const WALK_MS = 50

/** A file to search. `real` is its real path if `path` is a link. */
export interface WalkedFile {
  readonly path: string
  readonly real?: string
}

/**
 * Yields the files to search: first those of a folder, then those of its subfolders, in descending order of their
 * names. After each folder it yields undefined, so that the caller can do other work in between.
 */
export function* walkFiles(root: string, query: SearchQuery): Generator<WalkedFile | undefined> {
  const include = parseGlobs(query.include, caseSensitive)
  const exclude = parseGlobs(query.exclude, caseSensitive)
  const realRoot = realpathSync.native(root)

  const linkedFile = (path: string): string | undefined => {
    const abs = join(root, path)
    if (diskNetworkLink(abs, root, join(abs, '..')) !== undefined) return undefined
    try {
      const real = realpathSync.native(abs)
      const allowed = insideReal(realRoot, real, pathRules) && !realInGit(realRoot, real, pathRules)
      return allowed && statSync(real).isFile() ? real : undefined
    } catch {
      return undefined
    }
  }

  const folders: { path: string; name: string; above?: FolderRules }[] = [{ path: '', name: '' }]
  for (let folder = folders.pop(); folder; folder = folders.pop()) {
    const entries = list(join(root, folder.path)).filter((entry) => isSearched(entry.name))
    entries.sort((a, b) => (a.name < b.name ? 1 : -1))
    const rules = query.includeIgnored ? undefined : rulesIn(root, folder.path, folder.name, entries, folder.above)
    const below: typeof folders = []
    for (const entry of entries) {
      const { name } = entry
      const path = folder.path === '' ? name : `${folder.path}/${name}`
      if (rules?.ignored(name, entry.isDirectory())) continue
      if (entry.isDirectory()) {
        if (rules && EXCLUDED_FOLDERS.includes(name.toLowerCase())) continue
        if (!exclude.some((test) => test(path))) below.push({ path, name, ...(rules && { above: rules }) })
        continue
      }
      const real = entry.isSymbolicLink() ? linkedFile(path) : undefined
      if ((real || entry.isFile()) && passesFilters(path, include, exclude)) yield { path, ...(real && { real }) }
    }
    folders.push(...below.reverse())
    yield undefined
  }
}

function list(folder: string) {
  try {
    return readdirSync(folder, { withFileTypes: true })
  } catch {
    return []
  }
}

function isSearched(name: string): boolean {
  return !isAlwaysHidden(name) && normalizeRel(name, windows) === name
}

function rulesIn(
  root: string,
  folder: string,
  name: string,
  entries: readonly { name: string }[],
  above: FolderRules | undefined,
): FolderRules {
  const files = entries.some((entry) => entry.name === '.gitignore') ? [`${folder}/.gitignore`] : []
  if (!above) files.push('.git/info/exclude')
  const patterns = files.map((file) => {
    const path = join(root, file)
    return diskNetworkLink(path, root, root) === undefined
      ? (readIgnoreFile(path)?.text.replace(/^\ufeff/, '') ?? '')
      : ''
  })
  return above ? above.below(name, patterns.join('\n')) : new FolderRules(patterns.join('\n'))
}

/** Searches files one after another. All of them are read into the same buffer. */
export class FileSearcher {
  readonly #root: string
  readonly #query: SearchQuery
  readonly #matcher: RegExp
  readonly #looks: readonly RegExp[]
  /** The search text in lower case. It is only set for plain ASCII text in a search that ignores case. */
  readonly #word: string | undefined
  /**
   * The read buffer. It is one byte larger than the largest file that is searched, so that larger files are noticed.
   */
  readonly #bytes = Buffer.allocUnsafeSlow(SEARCH_LIMITS.maxFileBytes + 1)

  constructor(root: string, query: SearchQuery) {
    const matcher = buildMatcher(query)
    if ('error' in matcher) throw new Error(matcher.error)
    this.#root = root
    this.#query = query
    this.#matcher = matcher
    this.#looks = firstLooks(query)
    if (!query.regex && !query.caseSensitive && isAscii(Buffer.from(query.query)))
      this.#word = query.query.toLowerCase()
  }

  /** Returns the matches of each file, in the order of `files`. Stops at the maximum for a whole search. */
  search(files: readonly WalkedFile[]): TextMatches[] {
    let left = SEARCH_LIMITS.maxMatches
    return files.map((file) => {
      const text = left > 0 ? this.#read(file) : undefined
      if (text === undefined || !this.#looks.every((look) => look.test(text))) return { matches: [], isCut: false }
      const found = searchText(text, this.#matcher, this.#query, Math.min(left, SEARCH_LIMITS.maxMatchesPerFile))
      left -= found.matches.length
      return found
    })
  }

  #read({ path, real = join(this.#root, path) }: WalkedFile): string | undefined {
    try {
      // A link or a named pipe may have replaced the file since it was listed.
      const file = openSync(real, constants.O_RDONLY | (constants.O_NOFOLLOW ?? 0) | (constants.O_NONBLOCK ?? 0))
      try {
        let size = 0
        for (let read = -1; read !== 0 && size < this.#bytes.length; size += read)
          read = readSync(file, this.#bytes, size, this.#bytes.length - size, null)
        if (size > SEARCH_LIMITS.maxFileBytes) return undefined
        return this.#textOf(this.#bytes.subarray(0, size))
      } finally {
        closeSync(file)
      }
    } catch {
      return undefined
    }
  }

  /**
   * Returns the text of a file, or undefined if it is binary or doesn't contain `#word`. Most files are plain ASCII,
   * where both checks are fast.
   */
  #textOf(bytes: Buffer): string | undefined {
    if (isAscii(bytes) && !bytes.includes(0)) {
      const text = bytes.toString('latin1')
      return this.#word === undefined || text.toLowerCase().includes(this.#word) ? text : undefined
    }
    const decoded = decodeText(bytes)
    return decoded.kind === 'text' ? decoded.text : undefined
  }
}

/** Searches files in another thread, while the walk through the folders continues. */
export interface Reader {
  search(files: readonly WalkedFile[]): Promise<TextMatches[]>
}

/**
 * Searches a project folder. Distributes the files among the readers, and sends the results in the order of the files.
 */
export async function runSearch(
  root: string,
  query: SearchQuery,
  readers: readonly Reader[],
  send: (batch: FileMatches[]) => void,
): Promise<SearchStats> {
  const stats: SearchStats = { files: 0, matches: 0, scanned: 0, limitHit: false }
  const walk = walkFiles(root, query)
  const parts: { files: WalkedFile[]; found: Promise<TextMatches[]> }[] = []
  let [handed, turn, isOver] = [0, 0, false]
  /** Gives the next files to a reader. Gives none if the walk finds no matching file for `WALK_MS`. */
  const handOut = () => {
    const files: WalkedFile[] = []
    const size = Math.min(FIRST_PART_FILES + handed / 8, PART_FILES, SEARCH_LIMITS.maxFiles - handed)
    for (const began = performance.now(); files.length < size; ) {
      const next = walk.next()
      if (next.done) {
        isOver = true
        break
      }
      if (next.value) files.push(next.value)
      else if (performance.now() - began > WALK_MS) break
    }
    isOver ||= size <= 0
    const reader = readers[turn % readers.length]
    if (!reader || files.length === 0) return
    turn++
    handed += files.length
    parts.push({ files, found: reader.search(files) })
  }

  let batch: FileMatches[] = []
  const flush = () => {
    if (batch.length > 0) send(batch)
    batch = []
  }
  // Results are sent regularly, even if the next file takes long.
  const timer = setInterval(flush, BATCH_MS)
  try {
    while (stats.matches < SEARCH_LIMITS.maxMatches) {
      const began = performance.now()
      while (!isOver && parts.length < readers.length * PARTS_AHEAD && performance.now() - began < WALK_MS) handOut()
      const part = parts.shift()
      if (!part) {
        if (isOver) break
        // Lets the event loop run, so that the timer can send results and the process can be stopped.
        await setImmediate()
        continue
      }
      for (const [index, found] of (await part.found).entries()) {
        stats.scanned++
        const matches = found.matches.slice(0, SEARCH_LIMITS.maxMatches - stats.matches)
        if (matches.length === 0) continue
        stats.files++
        stats.matches += matches.length
        batch.push({ path: part.files[index]?.path ?? '', matches })
        if (batch.length >= BATCH_FILES) flush()
        const isFull = stats.matches >= SEARCH_LIMITS.maxMatches
        stats.limitHit ||= found.isCut || isFull
        if (isFull) break
      }
    }
    flush()
    return stats
  } finally {
    clearInterval(timer)
  }
}
