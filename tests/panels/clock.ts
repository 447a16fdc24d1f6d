/** Runs the application on a computer whose clock the story can set back. */
let backMs = 0
const { now } = Date
Date.now = () => now() - backMs

export const setBack = (ms: number) => {
  backMs += ms
}

await import('../../src/main/index.ts')
