import type { Speech } from './speech.ts'

/** One frame of a page. It stays the same through navigations; `document` counts them. */
export class PageFrame {
  readonly id: string
  readonly parent: PageFrame | null
  session: string
  url = ''
  document = 0
  /** The number with which a server answered the last request for a document; -1 when none did. */
  status = -1
  alive = true
  /** Where scripts run: the page's own world and the isolated one. */
  ownWorld = ''
  bridgeWorld = ''
  speech: Speech | undefined
  /** The page itself asked for the next navigation (a link, a form, a script). */
  asked = false

  constructor(id: string, parent: PageFrame | null, session: string) {
    this.id = id
    this.parent = parent
    this.session = session
  }
}
