let wall = Date.now()
let ticks = performance.now()
let time = wall

/**
 * Milliseconds for all that counts from a click, a call or a question. They never run backwards, while the system's clock
 * may be set back at any moment. What is stored, shown or compared with a file's time takes `Date.now()`: never mix the two.
 */
export function steadyNow(): number {
  const nextWall = Date.now()
  const nextTicks = performance.now()
  // Ticks may stand still while the computer sleeps, so they only bridge a step back.
  time += nextWall < wall ? nextTicks - ticks : nextWall - wall
  wall = nextWall
  ticks = nextTicks
  return time
}
