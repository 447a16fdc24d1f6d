import type { Text } from './texts.ts'

/** The functions and settings of the site that every page gets. */
export interface Site {
  t(key: Text): string
  go(path: string): void
  /** Reads again who is signed in, and shows it. */
  readAccount(): Promise<void>
  /** The settings for the whole site, such as its language. */
  choice(name: 'language' | 'theme'): string
  choose(name: 'language' | 'theme', value: string): void
}

type Child = Node | string

export function h<Tag extends keyof HTMLElementTagNameMap>(
  tag: Tag,
  properties: Partial<HTMLElementTagNameMap[Tag]> = {},
  ...children: Child[]
): HTMLElementTagNameMap[Tag] {
  const element = Object.assign(document.createElement(tag), properties)
  element.append(...children)
  return element
}

/** Shows a message beside an element, in place of the previous one. Without a text, it only removes the old one. */
export function sayBeside(element: HTMLElement, text = '', role: 'status' | 'alert' = 'status'): void {
  const next = element.nextElementSibling
  if (next?.classList.contains('said')) next.remove()
  if (text) element.after(h('span', { className: 'hint said', role }, text))
}

/** Makes a button that is disabled while its action runs, and that shows the error if the action fails. */
export function button(name: string, act: () => Promise<unknown>, className = ''): HTMLButtonElement {
  const element = h('button', { type: 'button', className }, name)
  element.addEventListener('click', async () => {
    sayBeside(element)
    element.disabled = true
    await act().catch((error: Error) => sayBeside(element, error.message, 'alert'))
    element.disabled = false
    if (document.activeElement === document.body) element.focus()
  })
  return element
}

/** Returns the position of an element in the page, in the form that the application expects. */
export function boundsOf(element: HTMLElement) {
  const { x, y, width, height } = element.getBoundingClientRect()
  return { x, y, width, height }
}

export function bubble(mine: boolean, text: string, who: string): HTMLElement {
  return h('article', { className: mine ? 'mine' : 'reply' }, h('h3', {}, who), h('p', {}, text))
}
