import type { CaptureAttachment, QuickPending } from '../site/kivoAI.ts'
import { pickAttachments, uniqueRefusals } from './attachments.ts'

/**
 * What waits for the quick window's page after another hand-over. Copied content replaces what waits, everything else joins
 * it. A request to dictate is always kept.
 */
export function mergePending(held: QuickPending | undefined, next: QuickPending): QuickPending {
  if (!held) return next
  const merged = next.source === 'clipboard' ? next : { ...held, ...next, ...joinFiles(held, next) }
  return held.dictate || next.dictate ? { ...merged, dictate: true } : merged
}

/** The files of both hand-overs, as far as one message takes them. */
function joinFiles(held: QuickPending, next: QuickPending): Pick<QuickPending, 'files' | 'refused'> {
  const before = held.files ?? []
  // A person who sees nothing happen hands the same file over again.
  const added = (next.files ?? []).filter(
    ({ name, dataBase64 }) => !before.some((file) => file.name === name && file.dataBase64 === dataBase64),
  )
  const { chosen, refused } = pickAttachments([...before, ...added])
  const reasons = uniqueRefusals([...(held.refused ?? []), ...(next.refused ?? []), ...refused])
  return { ...(chosen.length > 0 && { files: chosen }), ...(reasons.length > 0 && { refused: reasons }) }
}

/** A capture, or its text alone, for the page of the quick window. */
export function pendingCapture(taken: CaptureAttachment): QuickPending {
  if (taken.type === 'text/plain') return { captureText: { name: taken.name, text: taken.text } }
  return { capture: { name: taken.name, type: taken.type, dataBase64: taken.dataBase64 } }
}
