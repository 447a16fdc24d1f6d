import { type IconName, PANEL_ICONS } from './icons.ts'

type Child = Node | string | false | null | undefined
type Properties = Readonly<Record<string, unknown>>

/**
 * Creates an element. Functions such as `onClick` become listeners, `text` becomes the text content, and everything
 * else becomes an attribute, unless it is missing or false. No string is parsed as HTML, because many come from files,
 * git or the agent.
 */
export function makeElement<Tag extends keyof HTMLElementTagNameMap>(
  tag: Tag,
  properties: Properties = {},
  ...children: readonly Child[]
): HTMLElementTagNameMap[Tag] {
  const element = document.createElement(tag)
  setProperties(element, properties)
  append(element, children)
  return element
}

function setProperties(element: HTMLElement, properties: Properties): void {
  for (const [name, value] of Object.entries(properties)) {
    if (value === undefined || value === null || value === false) continue
    if (name.startsWith('on') && typeof value === 'function') {
      element.addEventListener(name.slice(2).toLowerCase(), value as EventListener)
    } else if (name === 'text') element.textContent = String(value)
    else element.setAttribute(name, value === true ? '' : String(value))
  }
}

function append(element: Element, children: readonly Child[]): void {
  element.append(...children.filter((child) => child !== undefined && child !== null && child !== false))
}

const SVG = 'http://www.w3.org/2000/svg'

export function makeIcon(name: IconName | (string & {}), extra = ''): SVGSVGElement {
  const icon = document.createElementNS(SVG, 'svg')
  icon.setAttribute('viewBox', '0 0 24 24')
  icon.setAttribute('aria-hidden', 'true')
  icon.setAttribute('class', `icon ${extra}`.trim())
  const path = document.createElementNS(SVG, 'path')
  path.setAttribute('d', Object.hasOwn(PANEL_ICONS, name) ? PANEL_ICONS[name as IconName] : PANEL_ICONS.file)
  icon.append(path)
  return icon
}

/** Creates a button that shows only an icon. Its title is also its accessible name. */
export function iconButton(
  icon: IconName,
  title: string,
  run: (event: MouseEvent) => void,
  properties: Properties = {},
): HTMLButtonElement {
  const onClick = (event: MouseEvent) => {
    event.stopPropagation()
    run(event)
  }
  const all = { type: 'button', class: 'icon-btn', title, 'aria-label': title, onClick, ...properties }
  return makeElement('button', all, makeIcon(icon, icon === 'more' ? 'more' : ''))
}

export function textButton(label: string, run: () => void, style = 'btn', icon?: IconName): HTMLButtonElement {
  const onClick = (event: MouseEvent) => {
    event.stopPropagation()
    run()
  }
  const text = makeElement('span', { text: label })
  return makeElement('button', { type: 'button', class: style, onClick }, icon && makeIcon(icon), text)
}
