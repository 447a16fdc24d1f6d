import type { CaptureAttachment, QuickPending } from '../site/kivoAI.ts'
import { pickAttachments, uniqueRefusals } from './attachments.ts'

/**
 * Merges new content into what is waiting for the quick window's page. Files and copied content replace the waiting
 * content, but files join files that wait, because the system may hand over the files of one selection one by one.
 * Anything else is added. A pending request to dictate is always kept.
 */
export function mergePending(held: QuickPending | undefined, next: QuickPending): QuickPending {
  if (!held) return next
  const joins = !next.source || (next.source === 'files' && held.source === 'files')
  const merged = joins ? { ...held, ...next, ...joinFiles(held, next) } : next
  return held.dictate || next.dictate ? { ...merged, dictate: true } : merged
}

/** Merges the files of both requests, up to the limits of one message. */
function joinFiles(held: QuickPending, next: QuickPending): Pick<QuickPending, 'files' | 'refused'> {
  const before = held.files ?? []
  // Skips files that are already waiting: a person who sees no reaction often hands over the same file again.
  const added = (next.files ?? []).filter(
    ({ name, dataBase64 }) => !before.some((file) => file.name === name && file.dataBase64 === dataBase64),
  )
  const { chosen, refused } = pickAttachments([...before, ...added])
  const reasons = uniqueRefusals([...(held.refused ?? []), ...(next.refused ?? []), ...refused])
  return { ...(chosen.length > 0 && { files: chosen }), ...(reasons.length > 0 && { refused: reasons }) }
}

/** Converts a screen capture, or the text taken from it, for the quick window's page. */
export function pendingCapture(taken: CaptureAttachment): QuickPending {
  if (taken.type === 'text/plain') return { captureText: { name: taken.name, text: taken.text } }
  return { capture: { name: taken.name, type: taken.type, dataBase64: taken.dataBase64 } }
}
