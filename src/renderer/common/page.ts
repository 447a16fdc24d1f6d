import type { KivoaiShell } from '../../shared/windows/localPage.ts'
import { colorsFromSite, type Palette } from '../../shared/windows/palette.ts'

/** The functions that all pages of the application use. */

/** Returns the page's connection to the application, or undefined when the page was opened outside of it. */
export function shellApi(): KivoaiShell | undefined {
  const { kivoaiShell } = globalThis as { kivoaiShell?: unknown }
  return typeof kivoaiShell === 'object' && kivoaiShell !== null ? (kivoaiShell as KivoaiShell) : undefined
}

/** Sets the colours that `common/look.css` and the pages use. */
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
 * Applies the system's colours until the first state arrives, which may have others. In the application the background
 * stays transparent: the window has already painted the right one, and another one would flash.
 */
export function applySystemTheme(dark = matchMedia('(prefers-color-scheme: dark)').matches): void {
  const colors = colorsFromSite(null, dark)
  applyColors(shellApi() ? { ...colors, background: 'transparent', side: 'transparent' } : colors)
}

/** Returns an element of the page's own document. Throws when it is missing, which is a fault of the build. */
export function byId<Kind extends Element>(id: string, kind: abstract new () => Kind): Kind {
  const found = document.getElementById(id)
  if (!(found instanceof kind)) throw new Error(`#${id} introuvable`)
  return found
}

const RIGHT_TO_LEFT = /([\u0590-\u08FF\uFB1D-\uFDFF\uFE70-\uFEFE\u{10800}-\u{10FFF}\u{1E800}-\u{1EFFF}]+)/u

/**
 * Returns a path or a command whose parts are displayed in their logical order. Two Hebrew or Arabic names in a row
 * would otherwise change places, and a folder would look like the file in it.
 */
export function inOrder(text: string): (Node | string)[] {
  return text.split(RIGHT_TO_LEFT).map((part, at) => {
    if (at % 2 === 0) return part
    const word = document.createElement('bdi')
    word.textContent = part
    return word
  })
}

/** Sets a text only if it has changed, because a screen reader would read the same text out again. */
export function setText(element: Element, text: string): void {
  if (element.textContent !== text) element.textContent = text
}
