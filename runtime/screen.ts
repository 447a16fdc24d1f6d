/*
 * Answers questions about displays and the cursor from the state in `system.ts`. Each answer is
 * built during the call, so it shows the current values, and the same object emits the event for a
 * new size.
 */
import { EventEmitter } from 'node:events'
import type { Display, Point, Rectangle, Screen } from 'electron'
import { later, raise } from './events.ts'
import { displayAt, displays, pointer, type SystemDisplay } from './system.ts'

function describe({ id, bounds, scale }: SystemDisplay): Display {
  const { width, height } = bounds
  const size = { width, height }
  // The work area equals the bounds. Both are copies, so a caller can't change the system's own
  // rectangle.
  return { id, scaleFactor: scale, rotation: 0, bounds: { ...bounds }, workArea: { ...bounds }, size } as Display
}

export const screen = Object.assign(new EventEmitter(), {
  getAllDisplays: () => displays.map(describe),
  getPrimaryDisplay: () => describe(displayAt(0, 0)),
  getDisplayNearestPoint: ({ x, y }: Point) => describe(displayAt(x, y)),
  // The centre decides: x 100 with width 800 looks up x 500.
  getDisplayMatching: ({ x, y, width, height }: Rectangle) => describe(displayAt(x + width / 2, y + height / 2)),
  getCursorScreenPoint: () => ({ x: pointer.x, y: pointer.y }),
} satisfies Partial<Screen>)

/** Notifies the application that the first display has a new size. */
export function tellSize(): void {
  later(() => raise(screen, 'display-metrics-changed', {}, screen.getPrimaryDisplay(), ['bounds', 'workArea']))
}
