import { setTimeout as wait } from 'node:timers/promises'
import { steadyNow } from '../core/steadyClock.ts'
import { quietForQuestion } from './previewGuard.ts'

const LOOK_MS = 250
const LONGEST_MS = 60_000

/** Waits until the person stops clicking and typing. Resolves to false after a minute, or when the page is closed. */
export async function quietPage(lastInput: () => number | undefined, isThere: () => boolean): Promise<boolean> {
  const end = steadyNow() + LONGEST_MS
  while (!quietForQuestion(lastInput(), steadyNow())) {
    if (steadyNow() >= end || !isThere()) return false
    await wait(LOOK_MS, undefined, { ref: false })
  }
  return true
}
