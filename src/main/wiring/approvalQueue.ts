import type { ApprovalQueueDeps } from '../approvals/approvalQueue.ts'
import type { Slots } from '../slots.ts'

export function approvalQueueDeps({ basis, gestures, windows }: Slots): ApprovalQueueDeps {
  return {
    lang: basis.lang,
    hostOf: (owner) => windows.windowOf(owner),
    lastGesture: (view) => gestures.lastAt(view),
    lastMove: (view) => gestures.lastMoveAt(view),
    lastKey: (view) => gestures.lastKeyAt(view),
    lastTab: (view) => gestures.lastTabAt(view),
  }
}
