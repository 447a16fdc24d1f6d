import type { Speech } from './speech.ts'

/** A frame of a page. The object stays the same through navigations, which `document` counts. */
export class PageFrame {
  readonly id: string
  readonly parent: PageFrame | null
  session: string
  url = ''
  document = 0
  /** The HTTP status of the last document, or -1 if no server answered. */
  status = -1
  alive = true
  /** The context ids of the page's own world and of the isolated world. */
  ownWorld = ''
  bridgeWorld = ''
  speech: Speech | undefined
  /** True when the page itself requested the next navigation (a link, a form, a script). */
  asked = false

  constructor(id: string, parent: PageFrame | null, session: string) {
    this.id = id
    this.parent = parent
    this.session = session
  }
}
