/*
 * Gives tests a way to wait for a state that announces itself by no event.
 */
import { setTimeout as wait } from 'node:timers/promises'

const WAIT_MS = 60_000

/** Polls until the condition is true. */
export async function soon(what: string, isSo: () => boolean | Promise<boolean>): Promise<void> {
  // A true condition returns without any pause.
  for (const end = Date.now() + WAIT_MS; !(await isSo()); await wait(50)) {
    if (Date.now() > end) throw new Error(`Not so after ${WAIT_MS / 1000} s: ${what}`)
  }
}
