import type { Application } from '../application.ts'
import { reducedTrustNotice } from './reducedTrustNotice.ts'

const NOTICE_AFTER_MS = 3000
const NOTICE_MS = 60_000

/** Notifies the person, soon after a window is shown, that broad folders are trusted without their subfolders. */
export function tellReducedTrust({ context, folderTrust, notifications, windows }: Application): void {
  const { lang, settings } = context
  const reduced = folderTrust.takeReduced()
  const win = windows.current()?.win
  if (reduced.length === 0 || !win) return
  const tell = () => {
    const { title, body, short } = reducedTrustNotice(lang, reduced)
    if (settings.get().notifications) notifications.notice({ title, body })
    for (const window of windows.all) window.strip.showNotice(short, NOTICE_MS)
  }
  const tellSoon = () => void setTimeout(tell, NOTICE_AFTER_MS)
  if (win.isVisible()) tellSoon()
  else win.once('show', tellSoon)
}
