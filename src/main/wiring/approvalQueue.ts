import type { WebContents } from 'electron'

import type { Application } from '../application.ts'
import type { ApprovalQueueDeps } from '../approvals/approvalQueue.ts'

export function approvalQueueDeps({ context, gestures, windows }: Application): ApprovalQueueDeps {
  return {
    lang: context.lang,
    hostOf: (owner) => windows.windowOf(owner),
    gestures,
  }
}

/**
 * Records what the person writes in a page. Must be called for every page, because a question must know whether the
 * person was writing when it appeared.
 */
export function followWriting({ gestures, windows }: Application, contents: WebContents): void {
  const { id } = contents
  gestures.followWriting(contents, () => windows.all.some((window) => window.isApprovalContents(id)))
}
