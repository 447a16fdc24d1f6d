import type { SavedWindow } from '../../shared/core/settings.ts'
import type { Rect, Size } from '../../shared/site/desktop.ts'

const DEFAULT_SIZE: Size = { width: 1200, height: 820 }
export const MIN_SIZE: Size = { width: 420, height: 520 }
const CASCADE_OFFSET = 32

/** The strip at a window's top by which a person takes hold of it. */
const GRAB_STRIP_HEIGHT = 32
const GRAB_WIDTH = 120
const GRAB_HEIGHT = 16

/** Where a window opens; without a position it is centred. */
interface WindowPlace extends Size {
  readonly x?: number
  readonly y?: number
  readonly maximized: boolean
}

const area = ({ width, height }: Size) => width * height

function overlap(a: Rect, b: Rect): number {
  const width = Math.min(a.x + a.width, b.x + b.width) - Math.max(a.x, b.x)
  const height = Math.min(a.y + a.height, b.y + b.height) - Math.max(a.y, b.y)
  return width > 0 && height > 0 ? width * height : 0
}

/** Whether a person would find the window there and could take hold of it. */
function isReachable(window: Rect, workAreas: readonly Rect[]): boolean {
  const strip = { ...window, height: GRAB_STRIP_HEIGHT }
  const grab = Math.min(GRAB_WIDTH, window.width) * GRAB_HEIGHT
  return (
    workAreas.some((screen) => overlap(window, screen) >= area(window) / 4) &&
    workAreas.some((screen) => overlap(strip, screen) >= grab)
  )
}

/** Puts a window back where it was, as far as the screens that are there now allow. */
export function placeWindow(saved: SavedWindow | null, workAreas: readonly Rect[]): WindowPlace {
  const largest = workAreas.reduce<Size | undefined>((a, b) => (a && area(a) >= area(b) ? a : b), undefined)
  const fit = (side: 'width' | 'height') =>
    Math.max(MIN_SIZE[side], Math.min(Math.round((saved ?? DEFAULT_SIZE)[side]), (largest ?? DEFAULT_SIZE)[side]))
  const size = { width: fit('width'), height: fit('height') }
  const maximized = saved?.maximized === true
  if (saved?.x === undefined || saved.y === undefined) return { ...size, maximized }
  const window = { ...size, x: saved.x, y: saved.y }
  return isReachable(window, workAreas) ? { ...window, maximized } : { ...size, maximized }
}

/** The place to ask for when a window opens beside another one. Where it would leave the screen, it begins anew at the edge. */
export function cascadedFrom(from: Rect, workAreas: readonly Rect[]): SavedWindow {
  const { width, height } = from
  const [screen] = workAreas.toSorted((a, b) => overlap(b, from) - overlap(a, from))
  const x = from.x + CASCADE_OFFSET
  const y = from.y + CASCADE_OFFSET
  return {
    x: screen && x + width > screen.x + screen.width ? screen.x : x,
    y: screen && y + height > screen.y + screen.height ? screen.y : y,
    width,
    height,
    maximized: false,
  }
}
