/*
 * Turns named drawings into SVG elements. `icon` builds one for code that makes its own controls,
 * and `drawIcons` goes through the document once and puts icons into the controls that ask for
 * them in their markup. Both take the path from the same table, whose keys are the valid names.
 */
import type { TitleIcon } from '../../shared/windows/titleBar.ts'

/** The icons as paths in a square of 16 units. They have the colour of the text around them. */
const DRAWINGS = {
  globe:
    'M8 2a6 6 0 1 0 0 12A6 6 0 0 0 8 2ZM2.2 8h11.6M8 2c2.2 1.7 3 3.8 3 6s-.8 4.3-3 6c-2.2-1.7-3-3.8-3-6s.8-4.3 3-6Z',
  files: 'M9 2H4.5A1.5 1.5 0 0 0 3 3.5v9A1.5 1.5 0 0 0 4.5 14h7a1.5 1.5 0 0 0 1.5-1.5V6L9 2Zm0 0v4h4M8 7.8v4M6 9.8h4',
  more: 'M3.5 8h.01M8 8h.01M12.5 8h.01',
  layout: 'M3.5 2.5h9a1 1 0 0 1 1 1v9a1 1 0 0 1-1 1h-9a1 1 0 0 1-1-1v-9a1 1 0 0 1 1-1ZM8 2.5v11M8 8h5.5',
  'panel-left': 'M3.5 2.5h9a1 1 0 0 1 1 1v9a1 1 0 0 1-1 1h-9a1 1 0 0 1-1-1v-9a1 1 0 0 1 1-1ZM6.3 2.5v11',
  'panel-right': 'M3.5 2.5h9a1 1 0 0 1 1 1v9a1 1 0 0 1-1 1h-9a1 1 0 0 1-1-1v-9a1 1 0 0 1 1-1ZM9.7 2.5v11',
  'panel-bottom': 'M3.5 2.5h9a1 1 0 0 1 1 1v9a1 1 0 0 1-1 1h-9a1 1 0 0 1-1-1v-9a1 1 0 0 1 1-1ZM2.5 9.7h11',
  terminal: 'M3 4.5 6.5 8 3 11.5M8.5 12H13',
  map: 'M2.5 4 6 2.5l4 1.5 3.5-1.5V12L10 13.5 6 12l-3.5 1.5V4ZM6 2.5V12M10 4v9.5',
  activity: 'M2 8.5h2.5L6.5 3l3 10 2-4.5H14',
  folder: 'M2.5 12V4a1 1 0 0 1 1-1h3L8 4.7h4.5a1 1 0 0 1 1 1V12a1 1 0 0 1-1 1h-9a1 1 0 0 1-1-1Z',
  editor: 'M10.8 2.9a1.3 1.3 0 0 1 1.9 0l.4.4a1.3 1.3 0 0 1 0 1.9L5.8 12.5 3 13l.5-2.8 7.3-7.3ZM9.5 4.2l2.3 2.3',
  share: 'M8 10V2.5M5.2 5.2 8 2.5l2.8 2.7M3 9.5v3a1 1 0 0 0 1 1h8a1 1 0 0 0 1-1v-3',
  plus: 'M8 3v10M3 8h10',
  // The application's own controls.
  menu: 'M2.8 4.5h10.4M2.8 8h10.4M2.8 11.5h10.4',
  sidebar:
    'M3.8 3h8.4a1.8 1.8 0 0 1 1.8 1.8v6.4a1.8 1.8 0 0 1-1.8 1.8H3.8A1.8 1.8 0 0 1 2 11.2V4.8A1.8 1.8 0 0 1 3.8 3ZM6.2 3v10',
  back: 'M9.8 3.5 5.3 8l4.5 4.5',
  forward: 'M6.2 3.5 10.7 8l-4.5 4.5',
  compose:
    'M8 3H4a1.5 1.5 0 0 0-1.5 1.5V12A1.5 1.5 0 0 0 4 13.5h7.5A1.5 1.5 0 0 0 13 12V8M12.2 2.3a1 1 0 0 1 1.5 1.5L8.5 9l-2 .5.500-2 5.2-5.2Z',
  search: 'M7 2.8a4.2 4.2 0 1 0 0 8.4 4.2 4.2 0 0 0 0-8.4ZM10.2 10.2l3.3 3.3',
  stop: 'M5 5h6v6H5Z',
  update: 'M13 8a5 5 0 1 1-1.5-3.6M13 2.5v2.7h-2.7',
} as const satisfies Record<TitleIcon, string> & Record<string, string>

/**
 * Covers more than `TitleIcon`: the `satisfies` clause above demands a drawing for each
 * `TitleIcon`, so a forgotten one fails to compile, and it also admits further names such as
 * `menu`.
 */
type Drawing = keyof typeof DRAWINGS

const SVG = 'http://www.w3.org/2000/svg'

export function icon(name: Drawing): SVGElement {
  // Needs the SVG namespace, here and for the path. `createElement` would make an unknown HTML
  // element that draws nothing.
  const svg = document.createElementNS(SVG, 'svg')
  svg.setAttribute('viewBox', '0 0 16 16')
  svg.setAttribute('aria-hidden', 'true')
  svg.classList.add('icon', `icon-${name}`)
  const path = document.createElementNS(SVG, 'path')
  path.setAttribute('d', DRAWINGS[name])
  svg.append(path)
  return svg
}

/** Adds the icon to each control that names one in `data-icon`. */
export function drawIcons(): void {
  // Must run once per document, since a second run would put a second icon into each control.
  for (const element of document.querySelectorAll<HTMLElement>('[data-icon]')) {
    const name = element.dataset.icon ?? ''
    // Looks at own keys only, so that inherited names such as `toString` are refused too. An
    // unknown name stops the script that called this.
    if (!Object.hasOwn(DRAWINGS, name)) throw new Error(`Icône inconnue : ${name}`)
    element.prepend(icon(name as Drawing))
  }
}
