import type { PowerSaveBlocker } from 'electron'

import { type KeepAwakeInput, keepAwakeReasons } from '../../shared/agent/codeActivity.ts'
import { messageOf } from '../../shared/core/messageOf.ts'
import { log } from '../core/log.ts'
import { steadyNow } from '../core/steadyClock.ts'

/** How long to wait before the next attempt after the system has refused. */
const RETRY_MS = 60_000

export interface KeepAwakeDeps {
  readonly blocker: Pick<PowerSaveBlocker, 'start' | 'isStarted' | 'stop'>
  /** Returns the work that is going on. It is read at every refresh. */
  input(): KeepAwakeInput
}

/** Keeps the computer awake as long as something works for the person. The screen may still turn off. */
export class KeepAwake {
  readonly #deps: KeepAwakeDeps
  #id: number | undefined
  #reasons = ''
  #retryAt = 0

  constructor(deps: KeepAwakeDeps) {
    this.#deps = deps
  }

  get active(): boolean {
    return this.#id !== undefined && this.#deps.blocker.isStarted(this.#id)
  }

  refresh(): void {
    const reasons = this.#readReasons()
    if (reasons === '') this.release()
    else if (this.#id === undefined) this.#hold(reasons)
    else if (reasons !== this.#reasons) {
      log.info('veille retenue :', reasons)
      this.#reasons = reasons
    }
  }

  /** Returns the reasons to stay awake, or an empty text when they can't be read. */
  #readReasons(): string {
    try {
      return keepAwakeReasons(this.#deps.input()).join(',')
    } catch {
      return ''
    }
  }

  #hold(reasons: string): void {
    if (steadyNow() < this.#retryAt) return
    try {
      this.#id = this.#deps.blocker.start('prevent-app-suspension')
      this.#reasons = reasons
      log.info('veille retenue pendant que Kivo travaille :', reasons)
    } catch (error) {
      this.#retryAt = steadyNow() + RETRY_MS
      log.warn('veille : blocage impossible', messageOf(error))
    }
  }

  release(): void {
    if (this.#id === undefined) return
    try {
      if (this.active) this.#deps.blocker.stop(this.#id)
    } catch {
      // The system releases the block when the application ends.
    }
    this.#id = undefined
    this.#reasons = ''
    log.info('veille : plus retenue')
  }
}
