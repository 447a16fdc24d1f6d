import type { QuickPending } from '../site/kivoAI.ts'

/**
 * What waits for the quick window's page once something more was handed over. Files and copied things take the place of
 * what waited, anything else joins it; a wish to dictate outlives both.
 */
export function mergePending(held: QuickPending | undefined, next: QuickPending): QuickPending {
  if (!held) return next
  const merged = next.source ? next : { ...held, ...next }
  return held.dictate || next.dictate ? { ...merged, dictate: true } : merged
}
