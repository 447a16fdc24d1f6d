let wall = Date.now()
let ticks = performance.now()
let time = wall

/**
 * Returns a time in milliseconds that never runs backwards, although the system's clock may be set back. Use it to
 * measure from a click, a call or a question. Use `Date.now()` for times that are stored, shown or compared with a
 * file's time. Never mix the two.
 */
export function steadyNow(): number {
  const nextWall = Date.now()
  const nextTicks = performance.now()
  // `performance.now()` may stop while the computer sleeps, so it is used only where the system's clock went back.
  time += nextWall < wall ? nextTicks - ticks : nextWall - wall
  wall = nextWall
  ticks = nextTicks
  return time
}
