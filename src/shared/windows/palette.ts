import type { SiteTheme } from '../site/siteReaders.ts'

/** The colours of everything that the application draws itself, as CSS values. */
export interface Palette {
  readonly dark: boolean
  /** The background of windows, views and pages. */
  readonly background: string
  /** The colour of the site's sidebar. The title strip and the frame of the application's pages use it too. */
  readonly side: string
  /** The colour of texts and of the symbols on the window's caption buttons. */
  readonly text: string
  readonly muted: string
  readonly hover: string
  readonly accent: string
}

const SITE_LIGHT_BG = '#faf9fc'
const SITE_DARK_BG = '#11142d'
const SITE_LIGHT_SIDE = '#f3f3fa'
const SITE_DARK_SIDE = '#0c0f25'

export const LIGHT: Palette = Object.freeze({
  dark: false,
  background: SITE_LIGHT_BG,
  side: SITE_LIGHT_SIDE,
  text: '#171b36',
  muted: '#545979',
  hover: 'rgba(23, 27, 54, 0.07)',
  accent: '#3d3afc',
})

export const DARK: Palette = Object.freeze({
  dark: true,
  background: SITE_DARK_BG,
  side: SITE_DARK_SIDE,
  text: '#f2f3ff',
  muted: '#b3b9dd',
  hover: 'rgba(185, 190, 255, 0.10)',
  accent: '#3d3afc',
})

const LIGHT_FROM_LUMA = 140

/** Returns true when a colour of the form `#rrggbb` is dark, or undefined for any other text. */
export function isDarkColor(color: string): boolean | undefined {
  const digits = /^#([0-9a-f]{6})$/i.exec(color)?.[1]
  if (!digits) return undefined
  const part = (from: number) => Number.parseInt(digits.slice(from, from + 2), 16)
  return 0.299 * part(0) + 0.587 * part(2) + 0.114 * part(4) < LIGHT_FROM_LUMA
}

/** Returns the background of a panel that is drawn as a card and must stand out from the page behind it. */
export function cardSurface(palette: Palette): string {
  if (!palette.dark) return '#ffffff'
  if (palette.background === SITE_DARK_BG) return '#181c3b'
  return palette.background === '#000000' ? '#0e1022' : palette.background
}

/** Returns the palette that matches the site's theme, or the system's theme until the site has reported one. */
export function colorsFromSite(theme: SiteTheme | null | undefined, systemDark: boolean): Palette {
  if (!theme) return systemDark ? DARK : LIGHT
  const colorDark = theme.color === null ? undefined : isDarkColor(theme.color)
  const dark = theme.mode === 'other' ? (colorDark ?? systemDark) : theme.mode === 'dark'
  const base = dark ? DARK : LIGHT
  // A colour that contradicts the mode would make the text unreadable. The site's default colour keeps its own `side`
  // colour.
  if (theme.color === null || colorDark !== dark || theme.color === base.background) return base
  return { ...base, background: theme.color, side: theme.color }
}
