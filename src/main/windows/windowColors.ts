import { nativeTheme } from 'electron'

import { colorsFromSite, type Palette } from '../../shared/windows/palette.ts'
import type { WindowState } from './windowState.ts'

/** Returns the window's colours: those of the site's theme, or of the system's while the site has reported none. */
export function paletteOf({ siteTheme }: Pick<WindowState, 'siteTheme'>): Palette {
  return colorsFromSite(siteTheme, nativeTheme.shouldUseDarkColors)
}
