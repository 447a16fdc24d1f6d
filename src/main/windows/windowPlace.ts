import type { SavedWindow } from '../../shared/core/settings.ts'
import type { Rect, Size } from '../../shared/site/desktop.ts'

const DEFAULT_SIZE: Size = { width: 1200, height: 820 }
export const MIN_SIZE: Size = { width: 420, height: 520 }
const CASCADE_OFFSET = 32

/** The height of the strip at a window's top with which the person can move it. */
const GRAB_STRIP_HEIGHT = 32
const GRAB_WIDTH = 120
const GRAB_HEIGHT = 16

/** The initial place of a window. Without a position it is centred. */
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

/** Whether the person would see enough of the window to find and move it. */
function isReachable(window: Rect, workAreas: readonly Rect[]): boolean {
  const strip = { ...window, height: GRAB_STRIP_HEIGHT }
  const grab = Math.min(GRAB_WIDTH, window.width) * GRAB_HEIGHT
  return (
    workAreas.some((screen) => overlap(window, screen) >= area(window) / 4) &&
    workAreas.some((screen) => overlap(strip, screen) >= grab)
  )
}

/** Returns the place for a saved window, adapted to the current screens. */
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

/** Returns the place of a window that opens beside another one. It starts at the screen's edge if it would leave it. */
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
