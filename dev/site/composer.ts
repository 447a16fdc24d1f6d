import { h, type Site, sayBeside } from './elements.ts'

/** The unsent text of each composer, because the person may look at another page before they send it. */
const drafts = new Map<string, string>()

/**
 * Sends a message, or returns false if it is too long. `hasWaited` is true if the message was held back, so the person
 * may be doing something else.
 */
type OnSend = (text: string, hasWaited: boolean) => boolean

/** The field in which the person writes, with its button. */
export class Composer {
  readonly element: HTMLElement
  readonly #site: Site
  readonly #place: string
  readonly #onSend: OnSend
  readonly #field: HTMLTextAreaElement
  readonly #send: HTMLButtonElement
  #stop: HTMLElement | undefined
  #held = false
  /** True when the text in the field must be sent as soon as possible. */
  #isNext = false

  constructor(site: Site, place: string, onSend: OnSend) {
    this.#site = site
    this.#place = place
    this.#onSend = onSend
    const name = site.t('message')
    const value = drafts.get(place) ?? ''
    this.#field = h('textarea', { rows: 1, placeholder: name, ariaLabel: name, autofocus: true, value })
    this.#field.addEventListener('input', () => {
      drafts.set(place, this.#field.value)
      this.#isNext = false
      sayBeside(this.element)
    })
    this.#field.addEventListener('keydown', (event) => {
      if (event.key !== 'Enter' || event.shiftKey || event.isComposing) return
      event.preventDefault()
      this.#submit()
    })
    this.#send = h('button', { className: 'primary', type: 'button', onclick: () => this.#submit() }, site.t('send'))
    this.element = h('div', { className: 'composer' }, this.#field, this.#send)
  }

  write(text: string): void {
    this.#field.value = text
    drafts.set(this.#place, text)
  }

  /** Adds a text after what the person has written. */
  add(text: string): void {
    const { value } = this.#field
    this.write(value === '' ? `${text} ` : `${value.trimEnd()} ${text} `)
    this.focus()
  }

  focus(): void {
    this.#field.focus()
  }

  /** True while the agent works on a message. */
  get isBusy(): boolean {
    return this.#stop !== undefined
  }

  /** Holds messages back until `release`. Until then, `stop` replaces the send button. */
  hold(stop?: HTMLElement): void {
    this.#held = true
    if (!stop) return
    stop.addEventListener('click', () => {
      this.#isNext = false
      sayBeside(this.element)
    })
    this.#swap(this.#send, stop)
    this.#stop = stop
  }

  release(): void {
    this.#held = false
    if (this.#stop) this.#swap(this.#stop, this.#send)
    this.#stop = undefined
    if (this.#isNext) this.#submit(true)
  }

  /** Replaces a button. If the old one had the focus, the field gets it. */
  #swap(old: HTMLElement, next: HTMLElement): void {
    const hadKeyboard = old === document.activeElement
    old.replaceWith(next)
    if (hadKeyboard) this.focus()
  }

  #submit(hasWaited = false): void {
    const text = this.#field.value.trim()
    if (!text) return
    this.#isNext = this.#held
    sayBeside(this.element, this.#held ? this.#site.t('sentNext') : '')
    if (this.#held) return
    // Sending may draw the page again, and the field must be empty then.
    this.write('')
    if (this.#onSend(text, hasWaited)) return
    this.write(text)
    sayBeside(this.element, this.#site.t('tooLong'), 'alert')
  }
}
