import { clamp, isFiniteNumber, readMembers, readOnlyMembers } from '../core/payload.ts'
import type { Rect, Size } from '../site/desktop.ts'
import { drawLine, fillRect, fillTriangle, type PixelBuffer, type Point, type Rgb } from './pixels.ts'
import { MAX_FINDINGS } from './sensitive.ts'

/** What a person draws on a capture, and how it is drawn into the picture. The editor uses the same measures. */

export type CaptureEdit =
  | ({ readonly kind: 'mask' } & Rect)
  | ({ readonly kind: 'box' } & Rect)
  | { readonly kind: 'arrow'; readonly x1: number; readonly y1: number; readonly x2: number; readonly y2: number }

export type CaptureEditAnswer =
  | { readonly action: 'cancel' }
  | { readonly action: 'attach'; readonly edits: readonly CaptureEdit[] }
  | { readonly action: 'text'; readonly text: string }

/** The limit allows a mask for every finding of text recognition, and 200 more edits. */
export const MAX_EDITS = MAX_FINDINGS + 200
export const MAX_CAPTURE_TEXT = 100_000
const MASK_RGB: Rgb = [0, 0, 0]
export const MARK_RGB: Rgb = [255, 69, 58]
/** Control characters, and characters that change the reading direction. */
export const HIDDEN = /[\0-\x08\x0b\x0c\x0e-\x1f\x7f\u202a-\u202e\u2066-\u2069]/g

const MIN_ARROW = 4
/** By how many pixels scaling can blur the edge of a mask. */
const SOFT_EDGE = 2

/** Clips a rectangle to the picture and rounds it outwards to whole pixels, so that no mask gets smaller. */
export function clampRect({ x, y, width, height }: Rect, size: Size): Rect | undefined {
  const left = Math.max(0, Math.floor(Math.min(x, x + width)))
  const top = Math.max(0, Math.floor(Math.min(y, y + height)))
  const right = Math.min(size.width, Math.ceil(Math.max(x, x + width)))
  const bottom = Math.min(size.height, Math.ceil(Math.max(y, y + height)))
  if (right - left < 1 || bottom - top < 1) return undefined
  return { x: left, y: top, width: right - left, height: bottom - top }
}

function readNumbers<Name extends string>(item: unknown, names: readonly Name[]): Record<Name, number> | undefined {
  const members = readOnlyMembers(item, ['kind', ...names])
  if (!members || !names.every((name) => isFiniteNumber(members[name]))) return undefined
  return members as Record<Name, number>
}

/** Returns undefined for an invalid edit, and null for one that is outside the picture or too small. */
function readEdit(item: unknown, size: Size): CaptureEdit | null | undefined {
  const kind = readMembers(item)?.kind
  if (kind === 'mask' || kind === 'box') {
    const rect = readNumbers(item, ['x', 'y', 'width', 'height'])
    const inside = rect && clampRect(rect, size)
    return rect && (inside ? { kind, ...inside } : null)
  }
  const line = kind === 'arrow' ? readNumbers(item, ['x1', 'y1', 'x2', 'y2']) : undefined
  if (!line) return undefined
  const [x1, x2] = [clamp(line.x1, 0, size.width), clamp(line.x2, 0, size.width)]
  const [y1, y2] = [clamp(line.y1, 0, size.height), clamp(line.y2, 0, size.height)]
  return Math.hypot(x2 - x1, y2 - y1) < MIN_ARROW ? null : { kind: 'arrow', x1, y1, x2, y2 }
}

/** Validates the edits. One invalid edit refuses all, because it could have been the mask that matters. */
export function readEdits(raw: unknown, size: Size): CaptureEdit[] | undefined {
  if (raw === undefined || raw === null) return []
  if (!Array.isArray(raw) || raw.length > MAX_EDITS) return undefined
  const edits = Array.from(raw, (item) => readEdit(item, size))
  return edits.includes(undefined) ? undefined : edits.filter((edit) => edit !== null && edit !== undefined)
}

function cleanCaptureText(text: string): string {
  return text.replace(HIDDEN, '').replaceAll('\r\n', '\n').trim().slice(0, MAX_CAPTURE_TEXT)
}

export function readEditAnswer(raw: unknown, size: Size): CaptureEditAnswer | undefined {
  const { action, edits: drawn, text } = readMembers(raw) ?? {}
  if (action === 'cancel') return { action }
  if (action === 'text') return typeof text === 'string' ? { action, text: cleanCaptureText(text) } : undefined
  const edits = action === 'attach' ? readEdits(drawn, size) : undefined
  return edits && { action: 'attach', edits }
}

/** Returns the thickness of frames and arrows for a picture of this size. */
export function strokeWidth(width: number, height: number): number {
  return Math.max(3, Math.round(Math.min(width, height) / 160))
}

/** Returns the tip of an arrow and the ends of its two barbs. */
export function arrowHead(
  x1: number,
  y1: number,
  x2: number,
  y2: number,
  thickness: number,
): [tip: Point, first: Point, second: Point] {
  const angle = Math.atan2(y2 - y1, x2 - x1)
  const size = Math.min(0.45 * Math.hypot(x2 - x1, y2 - y1), 4.5 * thickness)
  const barb = (turned: number) => ({ x: x2 - size * Math.cos(turned), y: y2 - size * Math.sin(turned) })
  return [{ x: x2, y: y2 }, barb(angle - Math.PI / 7), barb(angle + Math.PI / 7)]
}

function drawMark(buffer: PixelBuffer, edit: CaptureEdit, thickness: number): void {
  if (edit.kind === 'arrow') {
    const { x1, y1, x2, y2 } = edit
    const [tip, first, second] = arrowHead(x1, y1, x2, y2, thickness)
    drawLine(buffer, x1, y1, (first.x + second.x) / 2, (first.y + second.y) / 2, thickness, MARK_RGB)
    fillTriangle(buffer, tip, first, second, MARK_RGB)
    return
  }
  const around = Math.ceil(thickness / 2)
  const [x, y] = [edit.x - around, edit.y - around]
  const [width, height] = [edit.width + 2 * around, edit.height + 2 * around]
  fillRect(buffer, { x, y, width, height: thickness }, MARK_RGB)
  fillRect(buffer, { x, y: y + height - thickness, width, height: thickness }, MARK_RGB)
  fillRect(buffer, { x, y, width: thickness, height }, MARK_RGB)
  fillRect(buffer, { x: x + width - thickness, y, width: thickness, height }, MARK_RGB)
}

/** Draws the edits into the pixels. Masks are drawn last, so that they cover everything. */
export function applyEdits(buffer: PixelBuffer, edits: readonly CaptureEdit[]): void {
  const thickness = strokeWidth(buffer.width, buffer.height)
  for (const edit of edits) if (edit.kind !== 'mask') drawMark(buffer, edit, thickness)
  for (const edit of edits) if (edit.kind === 'mask') fillRect(buffer, edit, MASK_RGB)
}

/** Returns the part of a mask that must still be black after scaling, or undefined when it is too small to check. */
export function scaledMaskInterior(mask: Rect, from: Size, to: Size): Rect | undefined {
  const kx = to.width / Math.max(1, from.width)
  const ky = to.height / Math.max(1, from.height)
  const x = Math.ceil(mask.x * kx) + SOFT_EDGE
  const y = Math.ceil(mask.y * ky) + SOFT_EDGE
  const width = Math.floor((mask.x + mask.width) * kx) - SOFT_EDGE - x
  const height = Math.floor((mask.y + mask.height) * ky) - SOFT_EDGE - y
  return width < 1 || height < 1 ? undefined : { x, y, width, height }
}
