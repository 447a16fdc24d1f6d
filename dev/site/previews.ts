/*
 * Lets the person open web previews from an address field and gives each one a card with its
 * tools. The card holds an empty place, and the application draws the page over it, so the class
 * has to send that place's bounds again whenever the layout may have changed. A map from preview
 * id to card elements links the two sides: opening fills it once the application has returned an
 * id, incoming events look their card up in it, and closing empties it again.
 */
import type { PreviewEvent } from '../../src/shared/previews/preview.ts'
import type { CodeApi, PictureFile, PreviewApi } from '../../src/shared/site/kivoAI.ts'
import { boundsOf, button, h, type Site, sayBeside } from './elements.ts'

export interface PreviewUses {
  /** Adds the description of the element that the person picked to their message. */
  add(text: string): void
}

const DEVICES = ['desktop', 'tablet', 'phone'] as const

/** Parses what the person typed: a port, the address of a server on this computer, or a file of the folder. */
function targetOf(text: string, folderId: string): object {
  if (/^\d+$/.test(text)) return { url: `http://localhost:${text}/` }
  if (/^http:/i.test(text)) return { url: text }
  if (/^(?:localhost|127\.0\.0\.1|\[::1\])(?:[:/]|$)/i.test(text)) return { url: `http://${text}` }
  return { folderId, path: text }
}

/** One preview: its tools, and the element over which the application places its view. */
interface Shown {
  readonly id: string
  readonly card: HTMLElement
  readonly place: HTMLElement
  readonly name: HTMLElement
  readonly news: HTMLElement
}

/** Live previews of what is built in the folder, beside the conversation. */
export class Previews {
  readonly element: HTMLElement
  readonly key: HTMLButtonElement
  readonly #site: Site
  readonly #previews: PreviewApi
  readonly #connId: string
  readonly #folderId: string
  readonly #uses: PreviewUses
  readonly #list = h('div', { className: 'preview-list' })
  readonly #address: HTMLInputElement
  readonly #shown = new Map<string, Shown>()
  readonly #cleanups: (() => void)[] = []

  constructor(site: Site, { preview }: CodeApi, connId: string, folderId: string, uses: PreviewUses) {
    this.#site = site
    this.#previews = preview
    this.#connId = connId
    this.#folderId = folderId
    this.#uses = uses
    const hint = site.t('preview.hint')
    this.#address = h('input', { ariaLabel: site.t('preview.address'), placeholder: hint, autocomplete: 'off' })
    const form = h('form', {}, this.#address, h('button', {}, site.t('preview.show')))
    form.addEventListener('submit', (event) => {
      event.preventDefault()
      sayBeside(form)
      this.#open().catch((error: Error) => sayBeside(form, error.message, 'alert'))
    })
    this.element = h('section', { className: 'previews', hidden: true, ariaLabel: site.t('preview') }, form, this.#list)
    this.key = h('button', { type: 'button', ariaPressed: 'false', onclick: () => this.#toggle() }, site.t('preview'))

    // A resize observer reports changes of size, not of position. Code that adds, removes or
    // rearranges cards therefore calls `#place` itself.
    const observer = new ResizeObserver(() => this.#place())
    observer.observe(this.element)
    observer.observe(this.#list)
    this.#cleanups.push(
      () => observer.disconnect(),
      preview.onEvent((id, event) => this.#hear(id, event)),
    )
  }

  hide(): void {
    // Toggling unconditionally would open the section when it is already hidden, so repeated calls
    // must do nothing.
    if (!this.element.hidden) this.#toggle()
  }

  #toggle(): void {
    this.element.hidden = !this.element.hidden
    this.key.ariaPressed = String(!this.element.hidden)
    this.#place()
    if (!this.element.hidden) this.#address.focus()
  }

  async #open(): Promise<void> {
    const text = this.#address.value.trim()
    const card = h('article')
    const place = h('div', { className: 'preview-place' })
    // The card goes into the page before the request, because the bounds sent with it are measured
    // from `place`, and a detached element has no layout.
    this.#list.append(card)
    card.append(place)
    try {
      const target = targetOf(text, this.#folderId)
      const { previewId: id } = await this.#previews.show({ connId: this.#connId, target, bounds: boundsOf(place) })
      const name = h('strong', {}, text || '/')
      const news = h('p', { className: 'hint', role: 'status' })
      // `#hear` drops events for an id that isn't in this map, and `#place` reports positions from
      // it, so the entry is made as soon as the id is known.
      this.#shown.set(id, { id, card, place, name, news })
      const close = button('×', () => this.#close(id))
      close.ariaLabel = this.#site.t('preview.close')
      // This moves the same `place` element below the header and the news line. The bounds sent
      // with the request no longer fit then, which the `#place` call in `finally` corrects.
      card.replaceChildren(h('header', {}, name, close, ...this.#tools(id)), news, place)
      this.#address.value = ''
    } catch (error) {
      // A failed request leaves no empty card behind. The error goes on to the submit handler,
      // which shows it beside the form, and the typed address stays there for another try.
      card.remove()
      throw error
    } finally {
      this.#place()
    }
  }

  #tools(id: string): HTMLElement[] {
    const { t } = this.#site
    const previews = this.#previews
    const device = h(
      'select',
      { ariaLabel: t('preview.device') },
      ...DEVICES.map((value) => h('option', { value }, t(`preview.${value}`))),
    )
    device.addEventListener('change', () => previews.setDevice(id, device.value))
    return [
      button(t('preview.back'), () => previews.back(id)),
      button(t('preview.reload'), () => previews.reload(id)),
      device,
      button(t('preview.picture'), async () => this.#keep(await previews.capture(id))),
      button(t('preview.browser'), () => previews.openExternal(id)),
      button(t('preview.pick'), () => this.#pick(id)),
    ]
  }

  async #pick(id: string): Promise<void> {
    const picked = await this.#previews.pickElement(id)
    if (!picked) return
    const { path, text, url, width, height } = picked.element
    // With a text, the message gets `url path « text » (300 × 40)`; without one, the quoted part
    // is left out.
    this.#uses.add(`${url} ${path}${text ? ` « ${text} »` : ''} (${width} × ${height})`)
    this.#keep(picked.capture, picked.notice)
  }

  /** Shows a picture that a real site would send with the message. */
  #keep(picture: PictureFile | null, notice = ''): void {
    if (!picture) return
    const { name, type, dataBase64 } = picture
    const image = h('img', { alt: name, src: `data:${type};base64,${dataBase64}` })
    // The section holds one picture at a time, so a new one replaces the last. A null picture
    // returns earlier and leaves the last one in place.
    this.element.querySelector('figure')?.remove()
    this.element.append(h('figure', {}, image, h('figcaption', { className: 'hint' }, notice || name)))
  }

  async #close(id: string): Promise<void> {
    // The card goes after the application has hidden the preview. If that call fails, the card and
    // its entry stay, so the close button can be used again. The remaining cards may then move up,
    // hence `#place`.
    await this.#previews.hide(id)
    this.#shown.get(id)?.card.remove()
    this.#shown.delete(id)
    this.#place()
  }

  #hear(id: string, event: PreviewEvent): void {
    const shown = this.#shown.get(id)
    if (!shown) return
    if (event.type === 'loaded') shown.name.textContent = event.title || event.url
    // A finished load clears the previous message, and other events replace it with their own.
    shown.news.textContent = event.type === 'loaded' ? '' : event.message
    shown.news.title = shown.news.textContent
    this.#place()
  }

  /** Reports the position of each preview to the application. */
  #place(): void {
    for (const { id, place } of this.#shown.values()) this.#previews.setBounds(id, boundsOf(place))
  }

  /** Cleans up after the end of the connection, which has closed the previews. */
  end(): void {
    // `splice(0)` empties the list while returning its contents, so a second call runs no cleanup
    // twice.
    for (const cleanUp of this.#cleanups.splice(0)) cleanUp()
    this.element.remove()
    this.key.remove()
  }
}
