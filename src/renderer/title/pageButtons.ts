import type { TitleButton } from '../../shared/windows/titleBar.ts'
import { byId } from '../common/page.ts'
import { icon } from './icons.ts'

const MAX_SHOWN_BADGE = 99

/** The buttons that the site's page declared. Buttons that don't fit are hidden, beginning with the first. */
export class PageButtons {
  readonly #row = byId('actions', HTMLElement)
  readonly #click: (id: string, button: HTMLElement) => void
  #drawn = ''

  constructor(click: (id: string, button: HTMLElement) => void) {
    this.#click = click
    const observer = new ResizeObserver(() => this.#fit())
    observer.observe(this.#row)
    // Labels appear and disappear with the window's width, even when the row itself stays as wide as it was.
    observer.observe(document.documentElement)
  }

  draw(buttons: readonly TitleButton[]): void {
    const list = JSON.stringify(buttons)
    if (list === this.#drawn) return
    this.#drawn = list
    this.#row.replaceChildren(...buttons.map((button) => this.#make(button)))
    this.#fit()
  }

  #make({ id, label, icon: drawing, text, pressed, disabled, badge, menu }: TitleButton): HTMLButtonElement {
    const button = document.createElement('button')
    button.type = 'button'
    button.append(icon(drawing))
    button.title = badge === 0 ? label : `${label} (${badge})`
    button.ariaLabel = button.title
    button.ariaPressed = pressed === null ? null : String(pressed)
    button.ariaHasPopup = menu ? 'menu' : null
    button.disabled = disabled
    if (text) button.append(this.#part('label', label))
    if (badge > 0) button.append(this.#part('count', badge > MAX_SHOWN_BADGE ? `${MAX_SHOWN_BADGE}+` : String(badge)))
    button.addEventListener('click', () => this.#click(id, button))
    return button
  }

  /** Creates a label or a count. Screen readers skip it, because the button's name contains the same text. */
  #part(kind: 'label' | 'count', text: string): HTMLElement {
    const part = document.createElement('span')
    part.className = kind
    part.textContent = text
    part.ariaHidden = 'true'
    return part
  }

  /**
   * Hides the buttons that don't fit. The row is aligned to the right, so they overflow on the left. A hidden button
   * keeps its space, so that it can appear again.
   */
  #fit(): void {
    const left = Math.floor(this.#row.getBoundingClientRect().left)
    for (const button of this.#row.children) {
      button.classList.toggle('out', button.getBoundingClientRect().left < left)
    }
  }
}
