import type { Display, Point, Screen } from 'electron'
import { displayAt, displays, pointer, type SystemDisplay } from './system.ts'

function describe({ id, bounds, scale }: SystemDisplay): Display {
  const { width, height } = bounds
  const size = { width, height }
  return { id, scaleFactor: scale, rotation: 0, bounds: { ...bounds }, workArea: { ...bounds }, size } as Display
}

export const screen = {
  getAllDisplays: () => displays.map(describe),
  getPrimaryDisplay: () => describe(displayAt(0, 0)),
  getDisplayNearestPoint: ({ x, y }: Point) => describe(displayAt(x, y)),
  getCursorScreenPoint: () => ({ x: pointer.x, y: pointer.y }),
} satisfies Partial<Screen>
