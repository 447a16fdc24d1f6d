import type { Display, Point, Screen } from 'electron'
import { pointer, system } from './system.ts'

/** The desk is the one display. */
function display(): Display {
  const { width, height } = system.screen
  const area = { x: 0, y: 0, width, height }
  return { id: 1, scaleFactor: 1, rotation: 0, bounds: area, workArea: area, size: { width, height } } as Display
}

export const screen = {
  getAllDisplays: () => [display()],
  getPrimaryDisplay: display,
  getDisplayNearestPoint: (_point: Point) => display(),
  getCursorScreenPoint: () => ({ x: pointer.x, y: pointer.y }),
} satisfies Partial<Screen>
