/**
 * A clock that only the story advances. A story's own main file must import it first. It then controls every timer of
 * one second or more: the callback runs when the story says that the time has passed, never before.
 */

const LONG_MS = 1000
const NEVER_MS = 2 ** 31 - 1

interface Wait {
  due: number
  run(): void
  /** The interval, for a timer that repeats. */
  everyMs?: number
}

type Task = (...args: unknown[]) => void

const real = { setTimeout, setInterval, clearTimeout, now: Date.now }
const waits = new Map<NodeJS.Timeout, Wait>()
let now = 0

/** Stores a timer. The application gets a real timer object, which it can clear and unref like any other. */
function hold(wait: Wait): NodeJS.Timeout {
  const timer = real.setTimeout(() => {}, NEVER_MS)
  waits.set(timer, wait)
  return timer
}

function drop(timer: NodeJS.Timeout): void {
  waits.delete(timer)
  real.clearTimeout(timer)
}

Object.assign(globalThis, {
  setTimeout: (task: Task, ms = 0, ...args: unknown[]) =>
    ms < LONG_MS ? real.setTimeout(task, ms, ...args) : hold({ due: now + ms, run: () => task(...args) }),
  setInterval: (task: Task, ms = 0, ...args: unknown[]) =>
    ms < LONG_MS ? real.setInterval(task, ms, ...args) : hold({ due: now + ms, run: () => task(...args), everyMs: ms }),
  clearTimeout: drop,
  clearInterval: drop,
})
Date.now = () => real.now() + now

export function pass(ms: number): void {
  const until = now + ms
  for (;;) {
    const [next] = [...waits].filter(([, { due }]) => due <= until).sort(([, a], [, b]) => a.due - b.due)
    if (!next) break
    const [timer, wait] = next
    now = wait.due
    if (wait.everyMs) wait.due += wait.everyMs
    else drop(timer)
    wait.run()
  }
  now = until
}
