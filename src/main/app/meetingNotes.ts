import { DESKTOP_IPC } from '../../shared/channels.ts'
import type { Application } from '../application.ts'

/** How long a page that has just loaded needs until it listens for events. */
const LISTENS_AFTER_MS = 1200

/** Starts meeting notes. The site's page takes them; the application only shows the page and sends it the event. */
export class MeetingNotes {
  readonly #application: Application

  constructor(application: Application) {
    this.#application = application
  }

  open(): void {
    const window = this.#application.lifecycle.mainWindow()
    if (!window) return
    window.showAndFocus()
    const page = window.site.webContents
    const tell = () => {
      if (window.siteContentsId !== undefined) page.send(DESKTOP_IPC.event, { type: 'meeting' })
    }
    if (page.isLoading()) page.once('did-stop-loading', () => setTimeout(tell, LISTENS_AFTER_MS))
    else tell()
  }
}
