import type { Rect, Size } from '../site/desktop.ts'
import type { OcrLine } from './ocr.ts'

/** Finds in a recognised text what a person may not want to send: addresses, account, card and phone numbers. */

export type SensitiveKind = 'email' | 'iban' | 'card' | 'phone'

interface SensitiveFinding {
  readonly id: string
  readonly kind: SensitiveKind
  readonly box: Rect
  /** As it stands in its line. */
  readonly text: string
  /** The other texts that lie under the same box. */
  readonly more: readonly string[]
}

export const MAX_FINDINGS = 1000
const MARGIN = 3

/** Digits as a picture's text is often misread. */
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

/** One whose check does not fit counts all the same where its line says what it is. */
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
  // In groups of four, the last one of some countries is a single digit.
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
  // A single digit often follows the zero that callers from abroad leave out: +33 (0)6.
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

/** What a pattern has found, then the same without its last groups: a short word or a number may stand right behind. */
function* readingsOf(match: string): Generator<string> {
  for (let text = match; text !== ''; text = text.replace(/[\s.-]*[^\s.-]+$/, '')) yield text
}

/** What one line holds, in the order of the rules. A word that is touched counts whole. */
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
      // A number that stands in front may look like the beginning.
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
 * Two of a kind that touch are one finding, as the same thing read twice would be. Its box covers both: each can also be one
 * of many small lines.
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

/** Puts a label in the place of each masked text, however it is spaced there. One may stand within another. */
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
