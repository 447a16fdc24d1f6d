import { DESKTOP_IPC } from '../../shared/channels.ts'
import type { Application } from '../application.ts'

/** A page that has just loaded still needs a moment to listen. */
const LISTENS_AFTER_MS = 1200

/** Meeting notes, which the site's page takes: the application only brings it forward and tells it to begin. */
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
