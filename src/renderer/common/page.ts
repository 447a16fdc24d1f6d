import type { KivoaiShell } from '../../shared/windows/localPage.ts'
import { colorsFromSite, type Palette } from '../../shared/windows/palette.ts'

/** What every page of the application starts with. */

/** The page's one way to the application; none when the page was opened outside of it. */
export function shellApi(): KivoaiShell | undefined {
  const { kivoaiShell } = globalThis as { kivoaiShell?: unknown }
  return typeof kivoaiShell === 'object' && kivoaiShell !== null ? (kivoaiShell as KivoaiShell) : undefined
}

/** The colours that `common/look.css` and the pages draw with. */
export function applyColors(colors: Palette): void {
  const { classList, style } = document.documentElement
  classList.toggle('dark', colors.dark)
  style.setProperty('--background', colors.background)
  style.setProperty('--chrome', colors.side || colors.background)
  style.setProperty('--text', colors.text)
  style.setProperty('--muted', colors.muted)
  style.setProperty('--hover', colors.hover)
  style.setProperty('--accent', colors.accent)
}

/**
 * The colours until the first state, which may differ from the system's. The background is left out: the window already
 * painted the right one, and a page that painted another would flash.
 */
export function applySystemTheme(dark = matchMedia('(prefers-color-scheme: dark)').matches): void {
  const colors = colorsFromSite(null, dark)
  applyColors(shellApi() ? { ...colors, background: 'transparent', side: 'transparent' } : colors)
}

/** An element of the page's own document. That it is missing is a fault of the build. */
export function byId<Kind extends Element>(id: string, kind: abstract new () => Kind): Kind {
  const found = document.getElementById(id)
  if (!(found instanceof kind)) throw new Error(`#${id} introuvable`)
  return found
}

const RIGHT_TO_LEFT = /([\u0590-\u08FF\uFB1D-\uFDFF\uFE70-\uFEFE\u{10800}-\u{10FFF}\u{1E800}-\u{1EFFF}]+)/u

/**
 * A path or a command, its parts in the order in which they act. Two Hebrew or Arabic names in a row would otherwise
 * change places: a folder would be read as the file in it.
 */
export function inOrder(text: string): (Node | string)[] {
  return text.split(RIGHT_TO_LEFT).map((part, at) => {
    if (at % 2 === 0) return part
    const word = document.createElement('bdi')
    word.textContent = part
    return word
  })
}

/** Leaves an unchanged text alone: a screen reader would read it out again at every state. */
export function setText(element: Element, text: string): void {
  if (element.textContent !== text) element.textContent = text
}
