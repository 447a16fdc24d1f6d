import type { NotifyWhen } from '../core/settings.ts'
import { FOLDER_ID, safeSessionId } from './codeBridge.ts'

/** When the person is told, by a notice of the system, what an agent does. */

export const NOTIFY_SETTING = { done: 'notifyDone', wait: 'notifyWait', question: 'notifyQuestion' } as const
export type CodeEvent = keyof typeof NOTIFY_SETTING

/** The titles of the site's own notices that an agent is done. */
export const DONE_TITLE = /^Kivo (?:a fini|is done)\b/

/** `watched`: the person has the agent's window before them. */
export function shouldNotifyCode(enabled: boolean, when: NotifyWhen, watched: boolean): boolean {
  return enabled && (when === 'always' || (when === 'background' && !watched))
}

/** The site's path that opens the Code page on a folder and one of its sessions. */
export function codeLink(folderId: string, sessionId: string | null | undefined): string {
  if (!FOLDER_ID.test(folderId)) return '/code'
  const session = safeSessionId(sessionId)
  return `/code?${new URLSearchParams({ local: folderId, ...(session !== null && { s: session }) })}`
}
