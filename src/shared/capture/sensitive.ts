import type { Rect, Size } from '../site/desktop.ts'
import type { OcrLine } from './ocr.ts'

/** Finds text that a person may not want to send: email addresses, account, card and phone numbers. */

export type SensitiveKind = 'email' | 'iban' | 'card' | 'phone'

interface SensitiveFinding {
  readonly id: string
  readonly kind: SensitiveKind
  readonly box: Rect
  /** The text as it was recognised. */
  readonly text: string
  /** The texts of other findings that were merged into this box. */
  readonly more: readonly string[]
}

export const MAX_FINDINGS = 1000
const MARGIN = 3

/** Replaces letters that text recognition often confuses with digits. */
function asDigits(text: string): string {
  return text.replace(/[Oo]/g, '0').replace(/[Il|]/g, '1').replace(/[Ss]/g, '5').replace(/B/g, '8')
}

const compact = (text: string) => text.replace(/[\s-]/g, '')

function ibanValid(text: string): boolean {
  const iban = compact(text).toUpperCase()
  if (!/^[A-Z]{2}\d{2}[A-Z0-9]{11,30}$/.test(iban)) return false
  const turned = iban.slice(4) + iban.slice(0, 4)
  const digits = turned.replace(/[A-Z]/g, (letter) => String(letter.charCodeAt(0) - 55))
  return [...digits].reduce((rest, digit) => (rest * 10 + Number(digit)) % 97, 0) === 1
}

function luhnValid(text: string): boolean {
  const number = compact(text)
  if (!/^\d{13,19}$/.test(number)) return false
  const digits = [...number].reverse().map((digit, at) => Number(digit) * (at % 2 === 0 ? 1 : 2))
  return digits.reduce((sum, digit) => sum + (digit > 9 ? digit - 9 : digit), 0) % 10 === 0
}

/** Checks a possible IBAN. If its line contains the word "IBAN", it counts even with a wrong checksum. */
function looksLikeIban(match: string, isNamed: boolean): boolean {
  const iban = compact(match)
  if (iban.length < 15 || iban.length > 34) return false
  if (ibanValid(iban.slice(0, 2) + asDigits(iban.slice(2, 4)) + iban.slice(4))) return true
  return isNamed || ibanValid(iban.slice(0, 2) + asDigits(iban.slice(2)))
}

interface Rule {
  readonly kind: SensitiveKind
  readonly pattern: RegExp
  holds(match: string, saysIban: boolean): boolean
}

const RULES: readonly Rule[] = [
  {
    kind: 'email',
    pattern: /[\p{L}\p{N}][\p{L}\p{M}\p{N}._%+-]*\s?@\s?(?:[\p{L}\p{M}\p{N}-]+\.)+[\p{L}\p{M}]{2,}/gu,
    holds: () => true,
  },
  // IBANs are written in groups of four. In some countries the last group is a single character.
  {
    kind: 'iban',
    pattern: /\b[A-Z]{2}\s?[0-9OIl]{2}(?:[\s-]?[A-Z0-9]{2,4}){3,8}(?:[\s-][A-Z0-9])?\b/g,
    holds: looksLikeIban,
  },
  // Some cards have groups of four, six and five digits.
  {
    kind: 'card',
    pattern: /\b(?:3[47]\d\d[\s-]\d{6}[\s-]\d{5}|\d{4}(?:[\s-]?\d{3,4}){2,4})\b/g,
    holds: luhnValid,
  },
  // Numbers such as +33 (0)6 have a single digit after the zero that callers from abroad leave out.
  {
    kind: 'phone',
    pattern:
      /(?<![\d+])(?:\+|00)\d{1,3}[\s.-]?(?:\(\d{1,4}\)(?:\s?\d(?!\d))?|\d{1,4})(?:[\s.-]?\d{2,4}){2,5}(?!\d)|(?<!\d)0[1-9](?:[\s.-]?\d{2}){4}(?!\d)/g,
    holds: (match) => {
      const digits = match.replace(/\D/g, '').length
      return digits >= 9 && digits <= 15
    },
  },
]

function around(boxes: readonly Rect[]): Rect {
  const x = Math.min(...boxes.map((box) => box.x))
  const y = Math.min(...boxes.map((box) => box.y))
  const right = Math.max(...boxes.map((box) => box.x + box.width))
  const bottom = Math.max(...boxes.map((box) => box.y + box.height))
  return { x, y, width: right - x, height: bottom - y }
}

function widened({ x, y, width, height }: Rect, pad: number, size: Size): Rect {
  const left = Math.max(0, x - pad)
  const top = Math.max(0, y - pad)
  const right = Math.min(size.width, x + width + pad)
  const bottom = Math.min(size.height, y + height + pad)
  return { x: left, y: top, width: right - left, height: bottom - top }
}

function overlap(one: Rect, other: Rect): boolean {
  const across = one.x < other.x + other.width && other.x < one.x + one.width
  return across && one.y < other.y + other.height && other.y < one.y + one.height
}

interface Match {
  readonly kind: SensitiveKind
  readonly text: string
  readonly box: Rect
}

/** Yields the match, then the match without its last groups, because an unrelated word or number may follow it. */
function* readingsOf(match: string): Generator<string> {
  for (let text = match; text !== ''; text = text.replace(/[\s.-]*[^\s.-]+$/, '')) yield text
}

/** Yields the findings of one line, in the order of the rules. The box always covers whole words. */
function* matchesIn({ words }: OcrLine): Generator<Match> {
  const line = words.map(({ text }) => text).join(' ')
  let end = -1
  const spans = words.map(({ text, box }) => {
    const start = end + 1
    end = start + text.length
    return { start, end, box }
  })
  const saysIban = /\bI\s?BAN\b/i.test(line)
  const taken: { start: number; end: number }[] = []
  for (const { kind, pattern, holds } of RULES) {
    const search = new RegExp(pattern)
    for (let match = search.exec(line); match; match = search.exec(line)) {
      const start = match.index
      // The next search starts one character later, because an unrelated number may stand before the real one.
      search.lastIndex = start + 1
      const touching = (text: string) => (range: { start: number; end: number }) =>
        range.start < start + text.length && start < range.end
      const holdsHere = (isNamed: boolean) => (text: string) => !taken.some(touching(text)) && holds(text, isNamed)
      const text = readingsOf(match[0]).find(holdsHere(false)) ?? readingsOf(match[0]).find(holdsHere(saysIban))
      if (text === undefined) continue
      const end = start + text.length
      taken.push({ start, end })
      search.lastIndex = end
      const boxes = spans.filter(touching(text)).map(({ box }) => box)
      if (boxes.length > 0) yield { kind, text, box: around(boxes) }
    }
  }
}

/**
 * Returns the findings of a picture. Findings of one kind whose boxes touch are merged, because they may be the same
 * text recognised twice. The merged box covers both, because they may also be two small lines.
 */
export function findSensitive(lines: readonly OcrLine[], size: Size, pad = MARGIN): SensitiveFinding[] {
  const findings: SensitiveFinding[] = []
  for (const line of lines) {
    for (const { kind, text, box: bare } of matchesIn(line)) {
      const box = widened(bare, pad, size)
      const at = findings.findIndex((finding) => finding.kind === kind && overlap(finding.box, box))
      const touched = findings[at]
      if (touched) {
        findings[at] = { ...touched, box: around([touched.box, box]), more: [...touched.more, text] }
        continue
      }
      if (findings.length === MAX_FINDINGS) return findings
      findings.push({ id: `s${findings.length + 1}`, kind, box, text, more: [] })
    }
  }
  return findings
}

/** Replaces each masked text with a label, whatever its spacing. Longer texts go first: they may contain others. */
export function maskInText(text: string, masked: readonly string[], label: string): string {
  const lengthOf = (words: readonly string[]) => words.join('').length
  return masked
    .map((one) => one.split(/\s+/).filter((word) => word !== ''))
    .filter((words) => words.length > 0)
    .sort((one, other) => lengthOf(other) - lengthOf(one))
    .reduce((left, words) => {
      const pattern = words.map((word) => word.replace(/[\\^$.*+?()[\]{}|/-]/g, '\\$&')).join('\\s*')
      return left.replace(new RegExp(pattern, 'g'), () => label)
    }, text)
}
