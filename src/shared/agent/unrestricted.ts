/** The mode in which the agent asks for nothing: how the person unlocks it for the whole application, and locks it again. */

/** Whether the installed agent knows the mode. */
export type UnrestrictedSupport = 'ok' | 'old' | 'missing'
/** What became of turning back the folders that kept the mode. */
export type ResetResult = 'done' | 'failed' | Exclude<UnrestrictedSupport, 'ok'>

export type ToggleOutcome =
  | 'unchanged'
  | 'locked'
  /** Locked, though some folders still keep the mode. */
  | 'locked_kept'
  | 'unlocked'
  | 'unsupported'
  | 'missing'
  | 'reset_failed'

export interface ToggleSteps {
  get(): boolean
  set(on: boolean): void
  /** Asks the person, after the warning. */
  ask(): Promise<boolean>
  /** Ends the agents that may use the mode. */
  lock(): void
  reset(): Promise<ResetResult>
  support(): Promise<UnrestrictedSupport>
  /** Notes whether turning back the folders is still owed. */
  cleanup(pending: boolean): void
}

/** Locks or unlocks. A step that fails counts as a refusal. */
export async function toggleUnrestricted(want: boolean, steps: ToggleSteps): Promise<ToggleOutcome> {
  const { get, set, ask, lock, reset, support, cleanup } = steps
  if (want === get()) return 'unchanged'
  const turnedBack = async () => (await reset().catch(() => 'failed')) === 'done'
  if (!want) {
    // First, and with nothing in between: no agent may start with the mode once the others end.
    set(false)
    lock()
    const done = await turnedBack()
    cleanup(!done)
    return done ? 'locked' : 'locked_kept'
  }

  const known = await support().catch(() => 'missing' as const)
  if (known !== 'ok') return known === 'old' ? 'unsupported' : 'missing'
  // The person may have unlocked it elsewhere while this waited.
  if (!(await ask().catch(() => false)) || get()) return 'unchanged'
  if (!(await turnedBack())) return 'reset_failed'
  if (get()) return 'unchanged'
  cleanup(false)
  set(true)
  return 'unlocked'
}
