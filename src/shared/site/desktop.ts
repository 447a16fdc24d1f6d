import { CONTROL_CHARS, clamp, isFiniteNumber, readMembers, readOnlyMembers } from '../core/payload.ts'

/**
 * Reads the site's requests for desktop features, and computes sizes, places and file names for captures and the quick
 * window. A request with an unknown member is refused.
 */

export const MAX_PENDING_TEXT = 100_000
const LAST_WORDS = 40
/** The longest side of an image that a page receives, in pixels. */
export const MAX_CAPTURE_SIDE = 2560
/** The largest encoded image that a page receives, in bytes. */
export const MAX_CAPTURE_BYTES = 8 * 1024 * 1024

export interface Size {
  readonly width: number
  readonly height: number
}

export interface Rect extends Size {
  readonly x: number
  readonly y: number
}

export interface QuickOpenRequest {
  /** Missing instead of empty. */
  readonly text?: string
  readonly withClipboard: boolean
  readonly withCapture: boolean
  readonly dictate: boolean
}

export interface KivoBotState {
  readonly status: 'active' | 'paused'
  readonly unread: number
  readonly nextAt: number | null
  readonly pc: boolean
}

export type CaptureMode = 'region' | 'window' | 'screen'

export interface CaptureOptions {
  readonly mode: CaptureMode
  /** True when the page also accepts the image's text alone. */
  readonly text: boolean
}

/** Cleans text for the quick window. It is cut before it is trimmed, unlike in `siteReaders.ts`. */
export function cleanText(text: string): string {
  return text.replace(CONTROL_CHARS, '').slice(0, MAX_PENDING_TEXT).trim()
}

/** Returns the last words that `cleanText` keeps when it cuts a text, or undefined when the whole text fits. */
export function lastWordsKept(text: string): string | undefined {
  if (text.replace(CONTROL_CHARS, '').trimEnd().length <= MAX_PENDING_TEXT) return undefined
  return cleanText(text).slice(-LAST_WORDS).replace(/\s+/g, ' ').trim()
}

const isAbsent = (value: unknown) => value === undefined || value === null
const isFlag = (value: unknown) => value === undefined || typeof value === 'boolean'

export function readQuickOpen(payload: unknown): QuickOpenRequest | undefined {
  const members = readOnlyMembers(isAbsent(payload) ? {} : payload, ['text', 'withClipboard', 'withCapture', 'dictate'])
  if (!members) return undefined
  const { text = '', withClipboard, withCapture, dictate } = members
  if (typeof text !== 'string' || ![withClipboard, withCapture, dictate].every(isFlag)) return undefined
  const clean = cleanText(text)
  return {
    ...(clean && { text: clean }),
    withClipboard: withClipboard === true,
    withCapture: withCapture === true,
    dictate: dictate === true,
  }
}

export function readKivoBotState(payload: unknown): KivoBotState | undefined {
  const members = readOnlyMembers(payload, ['status', 'unread', 'nextAt', 'pc'])
  if (!members) return undefined
  const { status, unread, nextAt, pc } = members
  if ((status !== 'active' && status !== 'paused') || !isFlag(pc)) return undefined
  return {
    status,
    unread: isFiniteNumber(unread) ? clamp(Math.floor(unread), 0, 999) : 0,
    nextAt: isFiniteNumber(nextAt) ? nextAt : null,
    pc: pc === true,
  }
}

export function readCaptureOptions(payload: unknown): CaptureOptions | undefined {
  const members = readOnlyMembers(isAbsent(payload) ? {} : payload, ['mode', 'text'])
  if (!members) return undefined
  const { mode = 'region', text } = members
  if ((mode !== 'region' && mode !== 'window' && mode !== 'screen') || !isFlag(text)) return undefined
  return { mode, text: text === true }
}

/** Returns an image size in whole pixels, scaled down so that the longer side is at most `max`. */
export function fitWithin(width: number, height: number, max = MAX_CAPTURE_SIDE): Size {
  const whole = (side: number) => Math.max(1, Math.round(side))
  const longer = Math.max(whole(width), whole(height))
  if (longer <= max) return { width: whole(width), height: whole(height) }
  const scale = max / longer
  return { width: whole(whole(width) * scale), height: whole(whole(height) * scale) }
}

/** Converts a selection on a screen into pixels of the screen's image. The selection may be drawn in any direction. */
export function selectionToPixels(selection: unknown, screenSize: Size, imageSize: Size): Rect | undefined {
  const members = readMembers(selection)
  if (!members) return undefined
  const { x, y, width, height } = members
  if (!isFiniteNumber(x) || !isFiniteNumber(y) || !isFiniteNumber(width) || !isFiniteNumber(height)) return undefined
  if (Math.abs(width) < 4 || Math.abs(height) < 4) return undefined

  const scaleX = imageSize.width / Math.max(1, screenSize.width)
  const scaleY = imageSize.height / Math.max(1, screenSize.height)
  const left = Math.max(0, Math.floor(Math.min(x, x + width) * scaleX))
  const top = Math.max(0, Math.floor(Math.min(y, y + height) * scaleY))
  const right = Math.min(imageSize.width, Math.ceil(Math.max(x, x + width) * scaleX))
  const bottom = Math.min(imageSize.height, Math.ceil(Math.max(y, y + height) * scaleY))
  if (right - left < 2 || bottom - top < 2) return undefined
  return { x: left, y: top, width: right - left, height: bottom - top }
}

/** Returns where the quick window opens: at its last place if it is visible enough, else near the top of `target`. */
export function placeQuickWindow(
  saved: Rect | null | undefined,
  workAreas: readonly Rect[],
  target: Rect,
  size: Size = { width: 680, height: 560 },
): Rect {
  if (saved && workAreas.some((area) => isReachable(saved, area))) return saved
  const width = Math.min((saved ?? size).width, target.width - 40)
  const height = Math.min((saved ?? size).height, target.height - 40)
  return {
    x: Math.round(target.x + (target.width - width) / 2),
    y: Math.round(target.y + Math.max(20, target.height * 0.16)),
    width,
    height,
  }
}

function isReachable(window: Rect, area: Rect): boolean {
  const across = Math.min(window.x + window.width, area.x + area.width) - Math.max(window.x, area.x)
  const down = Math.min(window.y + window.height, area.y + area.height) - Math.max(window.y, area.y)
  return across >= 120 && down >= 80
}

/** Returns an image's file name, built from a label such as "Capture {date}". */
export function captureFileName(label: string, date: Date): string {
  return `${captureTextName(label, date)}.png`
}

export function captureTextName(label: string, date: Date): string {
  const two = (part: number) => String(part).padStart(2, '0')
  const day = [String(date.getFullYear()).padStart(4, '0'), two(date.getMonth() + 1), two(date.getDate())].join('-')
  const time = [date.getHours(), date.getMinutes(), date.getSeconds()].map(two).join('.')
  return label.replace('{date}', `${day} ${time}`).replace(/[\\/:*?"<>|]/g, '-')
}
