import { isRecord, recordOf } from '../core/json.ts'
import type { Rect, Size } from '../site/desktop.ts'
import type { PictureFile } from '../site/kivoAI.ts'

/** Validates what a previewed page reports about a picked element. Nothing that the page sends is trusted. */

export const MAX_PICK_TEXT = 300
export const MAX_PICK_PATH = 200
/** The margin around the element's picture, and the picture's smallest side, in pixels of the view. */
const MARGIN = 8
const MIN_SIDE = 24

const TAG = '[a-z][a-z0-9-]{0,39}'
const PICK_TAG = new RegExp(`^${TAG}$`)
const PICK_ROLE = /^[a-z]{2,24}$/
const STEP = `${TAG}(?:#[a-zA-Z][\\w-]{0,40}|(?:\\.[a-zA-Z_][\\w-]{0,30}){1,2}|:nth-of-type\\(\\d{1,4}\\))?`
const PICK_PATH = new RegExp(`^${STEP}(?: > ${STEP}){0,7}$`)

interface PickedElement {
  readonly tag: string
  readonly role?: string
  readonly text?: string
  readonly path: string
  readonly width: number
  readonly height: number
}

/** An element that the person picked in a preview, as the Code page gets it. */
export interface PickResult {
  readonly element: PickedElement & { readonly url: string }
  readonly capture: PictureFile | null
  /** Set when something in the picture could not be hidden. */
  readonly notice?: string
}

interface PickedRecord {
  readonly element: PickedElement
  /** The element's box, as fractions of the visible part of the page. */
  readonly frame: Rect
  /** True when the picture may contain a frame of another site. */
  readonly foreign: boolean
}

export function pickText(raw: unknown, max = MAX_PICK_TEXT): string {
  if (typeof raw !== 'string') return ''
  const text = raw
    .slice(0, max * 8)
    .replace(/[\0-\x1f\x7f-\x9f]/g, ' ')
    .replace(/\p{Default_Ignorable_Code_Point}|\p{Surrogate}/gu, '')
    .replace(/\s+/g, ' ')
    .trim()
  if (text.length <= max) return text
  return `${text
    .slice(0, max - 1)
    .replace(/[\ud800-\udbff]$/, '')
    .trimEnd()}…`
}

function dimension(value: unknown): number {
  return typeof value === 'number' && value >= 0 && value <= 100_000 ? Math.round(value) : 0
}

function readFrame(raw: unknown): Rect | undefined {
  const { x, y, width, height } = recordOf(raw)
  const within = (value: unknown, least: number): value is number =>
    typeof value === 'number' && value >= least && value <= 1000
  if (!within(x, -1000) || !within(y, -1000) || !within(width, 0) || !within(height, 0)) return undefined
  return { x, y, width, height }
}

export function readPicked(raw: unknown): PickedRecord | undefined {
  if (!isRecord(raw)) return undefined
  const tag = typeof raw.tag === 'string' ? raw.tag.toLowerCase() : ''
  const frame = readFrame(raw.frame)
  if (!PICK_TAG.test(tag) || !frame) return undefined
  const { role, path } = raw
  const text = pickText(raw.text)
  const hasPath = typeof path === 'string' && path.length <= MAX_PICK_PATH && PICK_PATH.test(path)
  return {
    element: {
      tag,
      ...(typeof role === 'string' && PICK_ROLE.test(role) && { role }),
      ...(text && { text }),
      path: hasPath ? path : tag,
      width: dimension(raw.width),
      height: dimension(raw.height),
    },
    frame,
    foreign: raw.foreign !== false,
  }
}

/** Returns the element's part of the view's picture. `scale` is the number of its pixels for each pixel of the view. */
export function pickCrop(frame: Rect, { width, height }: Size, scale = 1): Rect | undefined {
  if (!(width > 0 && height > 0)) return undefined
  const k = Number.isFinite(scale) ? Math.min(8, Math.max(0.25, scale)) : 1
  const across = side(frame.x, frame.width, width, k)
  const down = side(frame.y, frame.height, height, k)
  if (!across || !down) return undefined
  return { x: across.from, y: down.from, width: across.to - across.from, height: down.to - down.from }
}

function side(start: number, length: number, whole: number, k: number): { from: number; to: number } | undefined {
  const [first, last] = [start * whole, (start + length) * whole]
  if (last <= 0 || first >= whole) return undefined
  const half = Math.max(last - first + 2 * MARGIN * k, MIN_SIDE * k) / 2
  const middle = (first + last) / 2
  const from = Math.max(0, Math.floor(middle - half))
  const to = Math.min(whole, Math.ceil(middle + half))
  return to - from < 2 ? undefined : { from, to }
}

/** Returns the page's address without its query, which may contain secrets. A file's path has no query. */
export function pickPageUrl(shown: string): string {
  if (shown.startsWith('/')) return shown
  const url = URL.parse(shown)
  if (url?.protocol === 'http:' || url?.protocol === 'https:') return url.origin + url.pathname
  return shown.replace(/[?#].*$/s, '')
}

const PICK_ARM_MS = 700
const CLICK_MS = 3000

interface PressTimes {
  readonly now: number
  readonly downAt: number | undefined
  /** When the last press that picked an element was made. */
  readonly usedAt: number
  readonly startedAt: number
  readonly movedAt: number
}

export type PickVerdict = 'ok' | 'none' | 'used' | 'arming'

/** Decides whether a press of the person picked the element that the page reports. */
export function pickVerdict({ now, downAt, usedAt, startedAt, movedAt }: PressTimes): PickVerdict {
  if (downAt === undefined || downAt < startedAt || now - downAt > CLICK_MS) return 'none'
  if (downAt <= usedAt) return 'used'
  return downAt < Math.max(startedAt, movedAt) + PICK_ARM_MS ? 'arming' : 'ok'
}

export function isPickCancelKey(press: {
  readonly type: string
  readonly key: string
  readonly isComposing: boolean
}): boolean {
  return press.type === 'keyDown' && press.key === 'Escape' && !press.isComposing
}

const FOREIGN_NOTICE = {
  fr: 'Un cadre d’un autre site est dans la zone capturée\u00a0: ce qui y est tapé n’a pas pu être masqué dans l’image.',
  en: 'A frame from another site is in the captured area: what is typed in it could not be hidden in the image.',
}

export const pickForeignNotice = (lang: 'fr' | 'en') => FOREIGN_NOTICE[lang]
