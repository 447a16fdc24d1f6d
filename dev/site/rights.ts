import type { AgentLink } from './agentLink.ts'
import type { AgentMessage } from './bridge.ts'
import { h, type Site } from './elements.ts'

const LEVELS = ['off', 'detect', 'secrets', 'redact', 'strict'] as const

/**
 * The agent's permissions in a session, and its settings for the whole folder. Shows only what the agent reports, so a
 * change shows when the agent has accepted it.
 */
export class Rights {
  readonly modes: HTMLSelectElement
  readonly folder: HTMLElement
  readonly #site: Site
  readonly #link: AgentLink
  readonly #note: (text: string) => void
  readonly #keep = h('input', { type: 'checkbox' })
  readonly #blur: HTMLSelectElement
  #sessionId = ''
  #mode = ''

  constructor(site: Site, link: AgentLink, note: (text: string) => void) {
    this.#site = site
    this.#link = link
    this.#note = note
    this.modes = h('select', { ariaLabel: site.t('mode') })
    this.modes.addEventListener('change', () => {
      const change = { sessionId: this.#sessionId, configId: 'permission_mode', value: this.modes.value }
      // The old mode stays until the agent has accepted the new one.
      this.modes.value = this.#mode
      this.#ask('session/set_config_option', change).then((answer) => this.#showModes(answer?.configOptions))
    })
    this.#keep.addEventListener('change', () => {
      const keep = this.#keep.checked
      this.#keep.checked = !keep
      this.#ask('_kivo/permission/keep', { sessionId: this.#sessionId, keep })
    })
    const levels = LEVELS.map((value) => h('option', { value }, site.t(`blur.${value}`)))
    this.#blur = h('select', {}, ...levels)
    this.#blur.addEventListener('change', () => this.#ask('_kivo/blur/folder', { level: this.#blur.value }))
    const keep = h('label', { className: 'setting' }, site.t('keepMode'), this.#keep)
    this.folder = h('div', {}, keep, h('label', { className: 'setting' }, 'Kivo Blur', this.#blur))
  }

  /** Shows the permissions of the session that the person has opened. */
  enter(sessionId: string, options: AgentMessage['result']): void {
    this.#sessionId = sessionId
    this.#showModes(options)
    void this.#read()
  }

  #showModes(options: AgentMessage['result']): void {
    const mode = options?.find((option: { id: string }) => option.id === 'permission_mode')
    if (mode) {
      const choices = mode.options.map(({ value }: { value: 'ask' }) =>
        h('option', { value }, this.#site.t(`mode.${value}`)),
      )
      this.modes.replaceChildren(...choices)
      this.#mode = mode.currentValue
    }
    this.modes.hidden = !this.#mode
    this.modes.value = this.#mode
  }

  /** Requests a change, reports a refusal to the person, and shows the resulting state. */
  async #ask(method: string, params: object): Promise<AgentMessage['result']> {
    const answer = await this.#link.ask(method, params).catch(({ message }: Error) => this.#note(message))
    void this.#read()
    return answer
  }

  async #read(): Promise<void> {
    const ask = (method: string, params: object) => this.#link.ask(method, params).catch(() => undefined)
    const [permission, blur] = await Promise.all([
      ask('_kivo/permission/status', { sessionId: this.#sessionId }),
      ask('_kivo/blur/status', {}),
    ])
    this.folder.hidden = !permission || !blur
    this.#keep.checked = permission?.keep === true
    this.#blur.value = blur?.level ?? ''
  }
}
