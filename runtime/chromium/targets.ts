import { browser } from './browser.ts'
import type { Page } from './page.ts'

/** Every page by its frames, for requests that name only a frame. A page's main frame has the name of its target. */
export const pages = new Map<string, Page>()
/** Pages that other pages opened: nothing that they load may leave. */
export const stillborn = new Set<string>()
/** Sessions of new targets, until the answer tells whose they are. */
const sessions = new Map<string, string>()

/** Whoever makes a page takes its session long before. */
const STRAY_MS = 1000

/** Called once, before the first page. */
export function acceptPages(): void {
  browser.tell('Target.setAutoAttach', {
    autoAttach: true,
    waitForDebuggerOnStart: true,
    flatten: true,
    filter: [{ type: 'page' }],
  })
}

export function attached(params: { sessionId: string; targetInfo: { targetId: string; openerId?: string } }): void {
  const { sessionId, targetInfo } = params
  const { targetId, openerId } = targetInfo
  if (!openerId) {
    sessions.set(targetId, sessionId)
    setTimeout(() => setImmediate(closeStray, targetId), STRAY_MS).unref()
    return
  }
  // Its opener's guard was asked, and the application opens what it wants by itself.
  stillborn.add(targetId)
  browser.tell('Runtime.runIfWaitingForDebugger', {}, sessionId)
  browser.tell('Target.closeTarget', { targetId })
}

/** Nobody asked for this page. It lies over another one, which can't be seen until it is gone. */
function closeStray(targetId: string): void {
  if (sessions.delete(targetId)) browser.tell('Target.closeTarget', { targetId })
}

export function detached({ targetId, sessionId }: { targetId: string; sessionId: string }): void {
  const page = pages.get(targetId)
  if (page?.main?.session === sessionId) page.end()
}

/** The session of a target that was just created: it is attached before the browser answers. */
export function takeSession(target: string): string {
  const session = sessions.get(target) ?? ''
  sessions.delete(target)
  return session
}
