import { readMembers } from '../core/payload.ts'

/** The rules of the search in a project's files: what a query is, what matches, and how matches are replaced. */

export const SEARCH_LIMITS = {
  maxQuery: 2000,
  maxMatches: 5000,
  maxMatchesPerFile: 500,
  maxFiles: 50_000,
  maxFileBytes: 2 * 1024 * 1024,
  previewChars: 220,
  timeoutMs: 20_000,
}

const MAX_PATTERNS = 50
const MAX_MATCHES_ON_LINE = 100
const CONTEXT_CHARS = 60

export interface SearchQuery {
  readonly query: string
  readonly regex: boolean
  readonly caseSensitive: boolean
  readonly wholeWord: boolean
  readonly includeIgnored: boolean
  readonly include: string
  readonly exclude: string
  /** Null when the search replaces nothing. */
  readonly replace: string | null
}

export interface SearchMatch {
  /** Counted from 1. */
  readonly line: number
  /** Counted from 0. */
  readonly col: number
  readonly length: number
  readonly preview: string
  readonly previewStart: number
  readonly text: string
  readonly replacement?: string
}

export interface FileMatches {
  readonly path: string
  readonly matches: readonly SearchMatch[]
}

/** The matches in one text. `isCut` is true when a limit left some out. */
export interface TextMatches {
  readonly matches: readonly SearchMatch[]
  readonly isCut: boolean
}

export interface SearchStats {
  files: number
  matches: number
  scanned: number
  /** True when a limit left out matches, in a line, in a file or in the whole search. */
  limitHit: boolean
}

export function readSearchQuery(value: unknown): SearchQuery | undefined {
  const given = readMembers(value)
  if (typeof given?.query !== 'string' || given.query === '' || given.query.length > SEARCH_LIMITS.maxQuery)
    return undefined
  const text = (member: unknown) => (typeof member === 'string' ? member.slice(0, SEARCH_LIMITS.maxQuery) : undefined)
  return {
    query: given.query,
    regex: given.regex === true,
    caseSensitive: given.caseSensitive === true,
    wholeWord: given.wholeWord === true,
    includeIgnored: given.includeIgnored === true,
    include: text(given.include) ?? '',
    exclude: text(given.exclude) ?? '',
    replace: text(given.replace) ?? null,
  }
}

function expression(source: string, query: SearchQuery): RegExp | { error: string } {
  const pattern = query.wholeWord ? `(?<![\\p{L}\\p{N}_])(?:${source})(?![\\p{L}\\p{N}_])` : source
  const flags = query.caseSensitive ? 'g' : 'gi'
  try {
    return new RegExp(pattern, `${flags}u`)
  } catch {
    if (query.wholeWord) return { error: 'Expression régulière invalide.' }
  }
  try {
    return new RegExp(pattern, flags)
  } catch (error) {
    return { error: `Expression régulière invalide : ${(error as Error).message}` }
  }
}

function sourceOf({ query, regex }: SearchQuery): string {
  return regex ? query : query.replace(/[.*+?^${}()|[\]\\]/g, '\\$&')
}

export function buildMatcher(query: SearchQuery): RegExp | { error: string } {
  return expression(sourceOf(query), query)
}

/**
 * One part of a regular expression: an escape, a character class, the start of a group, a quantifier or one character.
 */
const PART =
  /\\(?:[pPu]\{[^}]*\}|u[\da-f]{4}|x[\da-f]{2}|c[a-z]|\d+|k<[^>]*>|.)|\[(?:\\.|[^\]\\])*\]|\((?:\?(?:<?[=!]|<[^>]*>|[\w-]*:))?|\{\d+,?\d*\}|./gisu
/** A character class that certainly contains no line end. */
const PLAIN_CLASS = /^\[[^\\\x00-\x1f]*\]$/

/** Returns a part of an expression, changed so that it can't match a line end. */
function withinLine(part: string): string {
  if (part === '^') return '(?<![^\\r\\n])'
  if (part === '$') return '(?![^\\r\\n])'
  if (part === '\\s') return '[^\\S\\r\\n]'
  if (part === '\\D') return '[^\\d\\r\\n]'
  if (part === '\\W') return '[^\\w\\r\\n]'
  if (part.startsWith('[^')) return `${part.slice(0, -1)}\\r\\n]`
  if (/^\\p/i.test(part) || (part.startsWith('[') && !PLAIN_CLASS.test(part))) return `(?:(?![\\r\\n])${part})`
  return part
}

/** Returns the longest text that every match must contain, as a regular expression. */
function neededText(parts: readonly string[]): string {
  let [longest, current, depth] = ['', '', 0]
  for (const [index, part] of parts.entries()) {
    if (part === '|' && depth === 0) return ''
    if (part.startsWith('(')) depth++
    if (part === ')') depth--
    const always =
      depth === 0 && /^(?:\\[^\w]|[^\\^$.*+?()[\]{}|])$/u.test(part) && !/^[*?{]/.test(parts[index + 1] ?? '')
    current = always ? current + part : ''
    if (current.length > longest.length) longest = current
  }
  return longest
}

/**
 * Returns expressions that all match a whole text if the matcher matches one of its lines. Most files have no match,
 * and this test saves splitting them into lines. The expressions never match across a line end: otherwise one that
 * waits for a missing character would read to the end of the file from every position.
 */
export function firstLooks(query: SearchQuery): RegExp[] {
  const parts = sourceOf(query).match(PART) ?? []
  // Flags inside an expression, such as `(?i:`, change what its other parts mean.
  if (parts.some((part) => /^\(\?[\w-]+:/.test(part))) return []
  const needed = neededText(parts)
  const looks = [expression(parts.map(withinLine).join(''), query)]
  if (query.regex && needed !== '') looks.unshift(expression(needed, { ...query, wholeWord: false }))
  return looks.filter((look) => look instanceof RegExp).map((look) => new RegExp(look, look.flags.replace('g', '')))
}

/** Yields the matches on one line, without empty ones. */
function* matchesOn(line: string, matcher: RegExp): Generator<RegExpExecArray> {
  for (let from = 0; from <= line.length; ) {
    matcher.lastIndex = from
    const match = matcher.exec(line)
    if (!match) return
    if (match[0] === '') {
      // Inside a surrogate pair the engine steps back to its first half. Counting from `from` gets past the pair.
      from = Math.max(from, match.index) + 1
      continue
    }
    from = match.index + match[0].length
    yield match
  }
}

export function searchText(text: string, matcher: RegExp, query: SearchQuery, max: number): TextMatches {
  const found: SearchMatch[] = []
  let isCut = false
  const lines = text.split(/\r\n|\n|\r/)
  for (const [index, line] of lines.entries()) {
    let count = 0
    for (const match of matchesOn(line, matcher)) {
      if (found.length >= max) return { matches: found, isCut: true }
      if (count++ === MAX_MATCHES_ON_LINE) {
        isCut = true
        break
      }
      const [matched] = match
      const start = Math.max(0, match.index - CONTEXT_CHARS)
      const end = Math.max(match.index + matched.length + CONTEXT_CHARS, start + SEARCH_LIMITS.previewChars)
      found.push({
        line: index + 1,
        col: match.index,
        length: matched.length,
        preview: line.slice(start, end),
        previewStart: match.index - start,
        text: matched,
        ...(query.replace !== null && { replacement: expandReplacement(query.replace, match, query.regex) }),
      })
    }
  }
  return { matches: found, isCut }
}

/** Returns the text that replaces a match. `$` has a special meaning only when the query is a regular expression. */
function expandReplacement(replace: string, match: RegExpExecArray, regex: boolean): string {
  if (!regex) return replace
  return replace.replace(/\$(?:\$|&|<([^>]*)>|(\d)(\d?))/g, (token, name?: string, first?: string, second?: string) => {
    if (token === '$$') return '$'
    if (token === '$&') return match[0]
    if (name !== undefined) return match.groups?.[name] ?? ''
    const both = Number(`${first}${second}`)
    if (both > 0 && both < match.length) return match[both] ?? ''
    const one = Number(first)
    return one > 0 && one < match.length ? `${match[one] ?? ''}${second}` : token
  })
}

export interface ReplaceTarget {
  readonly line: number
  readonly col: number
  readonly text: string
}

export interface ReplaceFile {
  readonly path: string
  readonly targets: readonly ReplaceTarget[]
}

export interface ReplaceOutcome {
  /** How many files were written. */
  readonly files: number
  readonly replaced: number
  /** The files that were left unchanged, because they changed since the search or can't be written. */
  readonly skipped: readonly string[]
  readonly written: readonly string[]
}

const keyOf = (line: number, col: number, text: string) => `${line}:${col}:${text}`

/** Replaces the matches that the person chose. A match that is not where the search found it is skipped. */
export function applyReplacements(
  text: string,
  matcher: RegExp,
  { replace, regex }: SearchQuery,
  targets: readonly ReplaceTarget[],
): { text: string; count: number } {
  if (replace === null || targets.length === 0) return { text, count: 0 }
  const wanted = new Set(targets.map(({ line, col, text: matched }) => keyOf(line, col, matched)))
  let count = 0
  const pieces = text.split(/(\r\n|\n|\r)/)
  for (let index = 0; index < pieces.length; index += 2) {
    const line = pieces[index] ?? ''
    let [result, from] = ['', 0]
    for (const match of matchesOn(line, matcher)) {
      if (!wanted.has(keyOf(index / 2 + 1, match.index, match[0]))) continue
      result += line.slice(from, match.index) + expandReplacement(replace, match, regex)
      from = match.index + match[0].length
      count++
    }
    pieces[index] = result + line.slice(from)
  }
  return { text: pieces.join(''), count }
}

type PathTest = (path: string) => boolean

function splitOutsideBraces(text: string): string[] {
  let depth = 0
  const items = ['']
  for (const char of text) {
    if (char === '{') depth++
    if (char === '}') depth = Math.max(0, depth - 1)
    if (char === ',' && depth === 0) items.push('')
    else items[items.length - 1] += char
  }
  return items.map((item) => item.trim()).filter((item) => item !== '')
}

const GLOB_PART = /\*\*\/|\*\*|\[[^\]]+\]|./gsu

/** Returns a test for a glob pattern. A pattern that names a folder also matches everything in it. */
export function globToRegex(pattern: string, caseSensitive: boolean): PathTest {
  let glob = pattern.trim().replaceAll('\\', '/').replace(/^\.\//, '')
  if (glob.endsWith('/')) glob += '**'
  if (!glob.includes('/')) glob = `**/${glob}`
  let depth = 0
  const translate = (part: string): string => {
    if (part === '**/') return '(?:[^/]+/)*'
    if (part === '**') return '.*'
    if (part === '*') return '[^/]*'
    if (part === '?') return '[^/]'
    if (part === '{') {
      depth++
      return '(?:'
    }
    if (part === '}' && depth > 0) {
      depth--
      return ')'
    }
    if (part === ',' && depth > 0) return '|'
    if (part.length > 2 && part.startsWith('[')) return part.replace(/^\[!/, '[^').replaceAll('\\', '\\\\')
    return part.replace(/[.*+?^${}()|[\]\\]/g, '\\$&')
  }
  const source = (glob.match(GLOB_PART) ?? []).map(translate).join('') + ')'.repeat(depth)
  const test = new RegExp(`^(?:${source})(?:/.*)?$`, caseSensitive ? 's' : 'si')
  return (path) => test.test(path)
}

/** Returns a pattern for everything in a folder. Its name is escaped, because `[id]` would match a single letter. */
export function globOfFolder(path: string): string {
  // Lists of patterns are split at commas outside braces, so these characters can't be escaped: `?` takes their place.
  return path === '' ? '' : `${path.replace(/[[*?]/g, '[$&]').replace(/[{},]/g, '?')}/**`
}

export function parseGlobs(text: string, caseSensitive: boolean): PathTest[] {
  return splitOutsideBraces(text)
    .slice(0, MAX_PATTERNS)
    .map((item) => globToRegex(item, caseSensitive))
}

export function passesFilters(path: string, include: readonly PathTest[], exclude: readonly PathTest[]): boolean {
  return (include.length === 0 || include.some((test) => test(path))) && !exclude.some((test) => test(path))
}
