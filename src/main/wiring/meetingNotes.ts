import { DESKTOP_IPC } from '../../shared/channels.ts'
import type { Slots } from '../slots.ts'
import { mainWindow } from './actions.ts'

/** A page that has just loaded still needs a moment to listen. */
const LISTENS_AFTER_MS = 1200

/** Shows the site and asks its page for meeting notes; the page does the rest. */
export function openMeetingNotes(slots: Slots): void {
  const window = mainWindow(slots)
  if (!window) return
  window.showAndFocus()
  const page = window.site.webContents
  const tell = () => {
    if (window.siteContentsId !== undefined) page.send(DESKTOP_IPC.event, { type: 'meeting' })
  }
  if (page.isLoading()) page.once('did-stop-loading', () => setTimeout(tell, LISTENS_AFTER_MS))
  else tell()
}
