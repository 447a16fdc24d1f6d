import type { CaptureAttachment, QuickPending } from '../site/kivoAI.ts'

/**
 * What waits for the quick window's page once something more was handed over. Files and copied things take the place of
 * what waited, anything else joins it; a wish to dictate outlives both.
 */
export function mergePending(held: QuickPending | undefined, next: QuickPending): QuickPending {
  if (!held) return next
  const merged = next.source ? next : { ...held, ...next }
  return held.dictate || next.dictate ? { ...merged, dictate: true } : merged
}

/** A capture, or its text alone, for the page of the quick window. */
export function pendingCapture(taken: CaptureAttachment): QuickPending {
  if (taken.type === 'text/plain') return { captureText: { name: taken.name, text: taken.text } }
  return { capture: { name: taken.name, type: taken.type, dataBase64: taken.dataBase64 } }
}
