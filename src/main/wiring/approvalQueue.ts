import type { Application } from '../application.ts'
import type { ApprovalQueueDeps } from '../approvals/approvalQueue.ts'

export function approvalQueueDeps({ context, gestures, windows }: Application): ApprovalQueueDeps {
  return {
    lang: context.lang,
    hostOf: (owner) => windows.windowOf(owner),
    lastGesture: (view) => gestures.lastAt(view),
    lastMove: (view) => gestures.lastMoveAt(view),
    lastKey: (view) => gestures.lastKeyAt(view),
    lastTab: (view) => gestures.lastTabAt(view),
  }
}
