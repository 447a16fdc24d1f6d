/** Returns an element of the desk's own page, which must exist. */
export function byId(id: string): HTMLElement {
  const element = document.getElementById(id)
  if (!element) throw new Error(`#${id} is missing`)
  return element
}

export function make<Tag extends keyof HTMLElementTagNameMap>(
  tag: Tag,
  className = '',
  text = '',
): HTMLElementTagNameMap[Tag] {
  const element = document.createElement(tag)
  element.className = className
  element.textContent = text
  return element
}

export function button(className: string, text: string, onClick: () => void): HTMLButtonElement {
  const element = make('button', className, text)
  element.type = 'button'
  element.addEventListener('click', onClick)
  return element
}

export interface Place {
  left: number
  top: number
  width: number
  height: number
}

export function put(element: HTMLElement, place: Partial<Place>): void {
  for (const [side, pixels] of Object.entries(place)) element.style.setProperty(side, `${pixels}px`)
}

/** Redraws a part only when its content has changed, so that a click in progress still hits its button. */
export function redraw(layer: HTMLElement, shows: unknown, draw: () => HTMLElement[]): void {
  const key = JSON.stringify(shows)
  if (layer.dataset.shows === key) return
  layer.dataset.shows = key
  layer.replaceChildren(...draw())
}
