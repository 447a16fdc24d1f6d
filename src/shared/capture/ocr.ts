import { clamp, isFiniteNumber, readMembers } from '../core/payload.ts'
import type { Rect, Size } from '../site/desktop.ts'
import { HIDDEN } from './redact.ts'

/** The result of text recognition. The page that produces it is not trusted, so the result is validated here. */

export interface OcrWord {
  readonly text: string
  /** In pixels of the picture. */
  readonly box: Rect
}

export interface OcrLine {
  readonly words: readonly OcrWord[]
}

export interface OcrResult {
  readonly text: string
  readonly lines: readonly OcrLine[]
}

const OCR_MAX_TEXT = 100_000
export const OCR_MAX_LINES = 2000
export const OCR_MAX_WORDS = 20_000
const MAX_WORD_LENGTH = 200

function clipBox(raw: unknown, size: Size): Rect | undefined {
  const { x, y, width, height } = readMembers(raw) ?? {}
  if (!isFiniteNumber(x) || !isFiniteNumber(y) || !isFiniteNumber(width) || !isFiniteNumber(height)) return undefined
  if (width <= 0 || height <= 0) return undefined
  const left = clamp(x, 0, size.width)
  const top = clamp(y, 0, size.height)
  const wide = clamp(x + width, left, size.width) - left
  const high = clamp(y + height, top, size.height) - top
  return wide < 1 || high < 1 ? undefined : { x: left, y: top, width: wide, height: high }
}

function readWord(raw: unknown, size: Size): OcrWord | undefined {
  const word = readMembers(raw)
  if (typeof word?.text !== 'string') return undefined
  const text = word.text.replace(HIDDEN, '').trim().slice(0, MAX_WORD_LENGTH)
  const box = clipBox(word.box, size)
  return text && box ? { text, box } : undefined
}

/** Validates a result. One that is too long is refused, not cut, because the person could not mask the missing part. */
export function readOcrResult(raw: unknown, size: Size): OcrResult | null {
  const result = readMembers(raw)
  if (typeof result?.text !== 'string' || !Array.isArray(result.lines)) return null
  if (result.lines.length > OCR_MAX_LINES) return null
  const lines: OcrLine[] = []
  let count = 0
  for (const line of result.lines) {
    const words = readMembers(line)?.words
    if (!Array.isArray(words)) return null
    count += words.length
    if (count > OCR_MAX_WORDS) return null
    const read = words.map((word) => readWord(word, size)).filter((word) => word !== undefined)
    if (read.length > 0) lines.push({ words: read })
  }
  const text = result.text.replace(HIDDEN, '').replaceAll('\r\n', '\n').trim().slice(0, OCR_MAX_TEXT)
  return { text, lines }
}
