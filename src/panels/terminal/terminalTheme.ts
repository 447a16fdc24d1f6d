/*
 * Picks the terminal's palette each time it is called, so a theme switch needs another call. The
 * `dark` class on the root element chooses between two fixed palettes, and the background is
 * looked up separately so that it follows the panel's own colour.
 */
import type { ITheme } from '@xterm/xterm'
import { probeColor } from '../common/theme.ts'

const DARK = {
  foreground: '#F2F3FF',
  cursor: '#B9BEFF',
  selectionBackground: '#6061FD66',
  scrollbarSliderBackground: 'rgba(255, 255, 255, 0.14)',
  scrollbarSliderHoverBackground: 'rgba(255, 255, 255, 0.26)',
  scrollbarSliderActiveBackground: 'rgba(255, 255, 255, 0.26)',
  black: '#0C0F25',
  brightBlack: '#7A81AE',
  red: '#FF6B70',
  brightRed: '#FF8A8E',
  green: '#3DD68C',
  brightGreen: '#6EE7B0',
  yellow: '#F5B451',
  brightYellow: '#FFD08A',
  blue: '#8F93FF',
  brightBlue: '#B9BEFF',
  magenta: '#C9B8FF',
  brightMagenta: '#DCD0FF',
  cyan: '#5FD4E8',
  brightCyan: '#8BE6F4',
  white: '#B3B9DD',
  brightWhite: '#F2F3FF',
} satisfies ITheme

/**
 * Bright white is as dark as the foreground here, so text that a program prints in that colour
 * stays readable on a light panel.
 */
const LIGHT = {
  foreground: '#171B36',
  cursor: '#3D3AFC',
  selectionBackground: '#DFDFFF',
  scrollbarSliderBackground: 'rgba(0, 0, 0, 0.16)',
  scrollbarSliderHoverBackground: 'rgba(0, 0, 0, 0.3)',
  scrollbarSliderActiveBackground: 'rgba(0, 0, 0, 0.3)',
  black: '#171B36',
  brightBlack: '#545979',
  red: '#C4262D',
  brightRed: '#D63A40',
  green: '#047857',
  brightGreen: '#12935D',
  yellow: '#8F5A07',
  brightYellow: '#B5740B',
  blue: '#3D3AFC',
  brightBlue: '#5653FF',
  magenta: '#6D4AE6',
  brightMagenta: '#7C5CF5',
  cyan: '#0E7490',
  brightCyan: '#0891B2',
  white: '#6B6F90',
  brightWhite: '#171B36',
} satisfies ITheme

/** Returns the emulator's colours for the page's current theme. */
export function terminalTheme(): ITheme {
  const dark = document.documentElement.classList.contains('dark')
  const background = probeColor('--panel-bg', dark ? '#11142D' : '#FAF9FC')
  // `cursorAccent` colours the character under a block cursor, so that letter looks cut out of the
  // cursor.
  return { ...(dark ? DARK : LIGHT), background, cursorAccent: background }
}
