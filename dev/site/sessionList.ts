import type { AgentLink } from './agentLink.ts'
import { titleFrom } from './chats.ts'
import { h, type Site } from './elements.ts'

/** Sessions come in pages; an agent that never ends must not keep the list from showing. */
const MAX_PAGES = 20

interface Session {
  sessionId: string
  title?: string | null
}

/** The sessions of a folder to choose from. Not every agent can list them, and nothing waits for those that do. */
export class SessionList {
  readonly element: HTMLSelectElement
  readonly #site: Site
  readonly #link: AgentLink
  /** Shortens a long name while the list is closed. */
  readonly #chosen = h('button', {}, document.createElement('selectedcontent'))
  #listed: Session[] = []
  /** With the name that it has until the agent lists it. */
  #open = { sessionId: '', title: '' }

  constructor(site: Site, link: AgentLink) {
    this.#site = site
    this.#link = link
    this.element = h('select', { ariaLabel: site.t('sessions') })
  }

  /** The person is in this session now. */
  enter(sessionId: string): void {
    this.#open = { sessionId, title: '' }
    void this.refresh()
  }

  /** Something is said in the session; the first words name it. */
  hear(text: string): void {
    this.#open.title ||= titleFrom(text)
    this.#show()
  }

  async refresh(): Promise<void> {
    this.#show()
    const found: Session[] = []
    let cursor: string | undefined
    for (let page = 0; page === 0 || (cursor && page < MAX_PAGES); page++) {
      const answer = await this.#link.ask('session/list', cursor ? { cursor } : {}).catch(() => undefined)
      found.push(...(answer?.sessions ?? []))
      cursor = answer?.nextCursor
    }
    this.#listed = found
    this.#show()
  }

  #show(): void {
    const { sessionId, title } = this.#open
    // Without a title nothing was said there yet.
    const known = this.#listed.filter((session) => session.title)
    const isKnown = known.some((session) => session.sessionId === sessionId)
    if (title && !isKnown) known.unshift(this.#open)
    const options = known.map((session) => h('option', { value: session.sessionId }, session.title ?? ''))
    this.element.replaceChildren(this.#chosen, h('option', { value: '' }, this.#site.t('newSession')), ...options)
    this.element.value = title || isKnown ? sessionId : ''
    this.element.title = this.element.selectedOptions[0]?.text ?? ''
  }
}
