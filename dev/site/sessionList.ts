import type { AgentLink } from './agentLink.ts'
import { titleFrom } from './chats.ts'
import { h, type Site } from './elements.ts'

/** The limit for the pages of a list. An agent that sends them without end must not keep the list from showing. */
const MAX_PAGES = 20

interface Session {
  sessionId: string
  title?: string | null
}

/** The sessions of a folder to choose from. Some agents can't list them, so the page never waits for the list. */
export class SessionList {
  readonly element: HTMLSelectElement
  readonly #site: Site
  readonly #link: AgentLink
  /** The closed list's button, in which a long name can be shortened. */
  readonly #chosen = h('button', {}, document.createElement('selectedcontent'))
  #listed: Session[] = []
  /** The current session. Its title is used until the agent lists the session. */
  #open = { sessionId: '', title: '' }

  constructor(site: Site, link: AgentLink) {
    this.#site = site
    this.#link = link
    this.element = h('select', { ariaLabel: site.t('sessions') })
  }

  /** Selects the session that the person has opened. */
  enter(sessionId: string): void {
    this.#open = { sessionId, title: '' }
    void this.refresh()
  }

  /** Uses the first message of a session as its title. */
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
    // A session without a title has no messages yet.
    const known = this.#listed.filter((session) => session.title)
    const isKnown = known.some((session) => session.sessionId === sessionId)
    if (title && !isKnown) known.unshift(this.#open)
    const options = known.map((session) => h('option', { value: session.sessionId }, session.title ?? ''))
    this.element.replaceChildren(this.#chosen, h('option', { value: '' }, this.#site.t('newSession')), ...options)
    this.element.value = title || isKnown ? sessionId : ''
    this.element.title = this.element.selectedOptions[0]?.text ?? ''
  }
}
