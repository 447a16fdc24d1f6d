import type { NotifyWhen } from '../core/settings.ts'
import { FOLDER_ID, safeSessionId } from './codeBridge.ts'

/** Decides when the person gets a system notification about the agent. */

export const NOTIFY_SETTING = { done: 'notifyDone', wait: 'notifyWait', question: 'notifyQuestion' } as const
export type CodeEvent = keyof typeof NOTIFY_SETTING

/** The titles of the site's own notifications that an agent is done. */
export const DONE_TITLE = /^Kivo (?:a fini|is done)\b/

/** `watched` is true while the person looks at the agent's window. */
export function shouldNotifyCode(enabled: boolean, when: NotifyWhen, watched: boolean): boolean {
  return enabled && (when === 'always' || (when === 'background' && !watched))
}

/** Returns the site's path that opens the Code page in a folder, and in one of its sessions if the id is valid. */
export function codeLink(folderId: string, sessionId: string | null | undefined): string {
  if (!FOLDER_ID.test(folderId)) return '/code'
  const session = safeSessionId(sessionId)
  return `/code?${new URLSearchParams({ local: folderId, ...(session !== null && { s: session }) })}`
}
