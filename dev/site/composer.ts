import { h, type Site, sayBeside } from './elements.ts'

/** What was written and not sent yet, by the place that it was written for: the person may look at another page meanwhile. */
const drafts = new Map<string, string>()

/** Takes a message, or answers false when it is too long. One that has waited is sent while the person may do other things. */
type OnSend = (text: string, hasWaited: boolean) => boolean

/** Where the person writes. */
export class Composer {
  readonly element: HTMLElement
  readonly #site: Site
  readonly #place: string
  readonly #onSend: OnSend
  readonly #field: HTMLTextAreaElement
  readonly #send: HTMLButtonElement
  #stop: HTMLElement | undefined
  #held = false
  /** What stands in the field goes as soon as it can. */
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

  /** Puts something beside what the person has written so far. */
  add(text: string): void {
    const { value } = this.#field
    this.write(value === '' ? `${text} ` : `${value.trimEnd()} ${text} `)
    this.focus()
  }

  focus(): void {
    this.#field.focus()
  }

  /** From now on a message waits for `release`; meanwhile `stop` stands in place of the button that sends. */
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

  /** The keyboard must not go with the button that had it. */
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
    // The page may be made anew while the message is taken.
    this.write('')
    if (this.#onSend(text, hasWaited)) return
    this.write(text)
    sayBeside(this.element, this.#site.t('tooLong'), 'alert')
  }
}
