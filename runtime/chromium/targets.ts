import { browser } from './browser.ts'
import type { Page } from './page.ts'

/** All pages by the ids of their frames, because requests name only a frame. A main frame has the id of its target. */
export const pages = new Map<string, Page>()
/** The target ids of pages that other pages opened. They are closed at once, and their requests are refused. */
export const stillborn = new Set<string>()
/** The sessions of new targets, until the code that created a target takes its session. */
const sessions = new Map<string, string>()

/** How long a new page may exist without an owner. The code that creates a page takes its session much earlier. */
const STRAY_MS = 1000

/** Attaches to every new page. Called once, before the first page. */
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
    setTimeout(closeStray, STRAY_MS, targetId).unref()
    return
  }
  // The application has already handled the opener's request, and opens its own window if it wants one.
  stillborn.add(targetId)
  browser.tell('Runtime.runIfWaitingForDebugger', {}, sessionId)
  browser.tell('Target.closeTarget', { targetId })
}

/** Closes a page that the runtime did not create. It would cover another page, which would then count as hidden. */
async function closeStray(targetId: string): Promise<void> {
  // The browser answers in order. However slow it is, the code that created the page has its answer before this one.
  await browser.ask('Target.getTargetInfo', { targetId }).catch(() => {})
  if (sessions.delete(targetId)) browser.tell('Target.closeTarget', { targetId })
}

export function detached({ targetId, sessionId }: { targetId: string; sessionId: string }): void {
  const page = pages.get(targetId)
  if (page?.main?.session === sessionId) page.end()
}

/** Returns the session of a target that was just created. The browser attaches it before it answers `createTarget`. */
export function takeSession(target: string): string {
  const session = sessions.get(target) ?? ''
  sessions.delete(target)
  return session
}
