/** Locks and unlocks the unrestricted mode, in which the agent asks for no permission, for the whole application. */

/** Whether the installed agent supports the unrestricted mode. */
export type UnrestrictedSupport = 'ok' | 'old' | 'missing'
/** The result of resetting the folders that start in the unrestricted mode. */
export type ResetResult = 'done' | 'failed' | Exclude<UnrestrictedSupport, 'ok'>

export type ToggleOutcome =
  | 'unchanged'
  | 'locked'
  /** The mode is locked, but some folders still have it as their stored mode. */
  | 'locked_kept'
  | 'unlocked'
  | 'unsupported'
  | 'missing'
  | 'reset_failed'

export interface ToggleSteps {
  get(): boolean
  set(on: boolean): void
  /** Shows the warning and asks the person to confirm. */
  ask(): Promise<boolean>
  /** Stops the agents that may use the mode. */
  lock(): void
  reset(): Promise<ResetResult>
  support(): Promise<UnrestrictedSupport>
  /** Stores whether the folders must still be reset. */
  cleanup(pending: boolean): void
}

/** Locks or unlocks the mode. A step that throws counts as a refusal. */
export async function toggleUnrestricted(want: boolean, steps: ToggleSteps): Promise<ToggleOutcome> {
  const { get, set, ask, lock, reset, support, cleanup } = steps
  if (want === get()) return 'unchanged'
  const turnedBack = async () => (await reset().catch(() => 'failed')) === 'done'
  if (!want) {
    // This comes first and without an `await` before `lock`, so that no new agent starts with the mode.
    set(false)
    lock()
    const done = await turnedBack()
    cleanup(!done)
    return done ? 'locked' : 'locked_kept'
  }

  const known = await support().catch(() => 'missing' as const)
  if (known !== 'ok') return known === 'old' ? 'unsupported' : 'missing'
  // The person may have unlocked the mode elsewhere while the question was open.
  if (!(await ask().catch(() => false)) || get()) return 'unchanged'
  if (!(await turnedBack())) return 'reset_failed'
  if (get()) return 'unchanged'
  cleanup(false)
  set(true)
  return 'unlocked'
}
