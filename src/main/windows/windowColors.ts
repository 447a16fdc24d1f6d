import { nativeTheme } from 'electron'

import { colorsFromSite, type Palette } from '../../shared/windows/palette.ts'
import type { WindowState } from './windowState.ts'

/** What a window is painted with now: the site decides, or the system as long as the site has said nothing. */
export function paletteOf({ siteTheme }: Pick<WindowState, 'siteTheme'>): Palette {
  return colorsFromSite(siteTheme, nativeTheme.shouldUseDarkColors)
}
