import { EventEmitter } from 'node:events'
import { existsSync, readFileSync, writeFileSync } from 'node:fs'
import { homedir } from 'node:os'
import { join } from 'node:path'
import type { Rect } from './desk/model.ts'

export interface SystemDisplay {
  id: number
  bounds: Rect
  /** The scale factor. */
  scale: number
}

/**
 * Reads the displays, which are side by side from left to right. In `ELECTRON_RUNTIME_DISPLAYS=1440x900,1280x800@2`,
 * the second one has the scale factor 2.
 */
function readDisplays(text: string): SystemDisplay[] {
  let x = 0
  return text.split(',').map((size, place) => {
    const [, width = '1440', height = '900', scale = '1'] = /^(\d+)x(\d+)(?:@([\d.]+))?$/.exec(size) ?? []
    const bounds = { x, y: 0, width: Number(width), height: Number(height) }
    x += bounds.width
    return { id: place + 1, bounds, scale: Number(scale) }
  })
}

const asked = process.env.ELECTRON_RUNTIME_DISPLAYS
export const displays = readDisplays(asked ?? '')

/** The smallest size of the screen. The application's windows would not fit on a smaller one, such as a phone's. */
const SMALLEST = { width: 800, height: 560 }

/**
 * Gives the screen the size that the person has room for, unless the environment sets the displays. Returns true when
 * the size has changed.
 */
export function resizeScreen(width: number, height: number): boolean {
  const [display] = displays
  if (asked || !display) return false
  const { bounds } = display
  const wide = Math.max(SMALLEST.width, Math.round(width))
  const high = Math.max(SMALLEST.height, Math.round(height))
  if (bounds.width === wide && bounds.height === high) return false
  display.bounds = { ...bounds, width: wide, height: high }
  return true
}

/** Returns the display that contains a point, or the nearest one. */
export function displayAt(x: number, y: number): SystemDisplay {
  const distance = ({ bounds }: SystemDisplay) =>
    Math.max(bounds.x - x, x - bounds.x - bounds.width + 1, 0) +
    Math.max(bounds.y - y, y - bounds.y - bounds.height + 1, 0)
  return displays.reduce((best, display) => (distance(display) < distance(best) ? display : best))
}

/** The system numbers the windows of all programs together. This application's windows start here. */
const OWN_WINDOWS = 100_000

/** Returns the id of a window as a source for screen sharing. */
export function sourceIdOf(window: number): string {
  return `window:${OWN_WINDOWS + window}:${window < 0 ? 0 : 1}`
}

/** The state of the surrounding system. The person's browser sets the colours, and tests can change everything. */
class System extends EventEmitter {
  online = true
  dark = process.env.ELECTRON_RUNTIME_DARK === '1'

  /** Changes the state and notifies the application. */
  set(change: { online?: boolean; dark?: boolean }): void {
    Object.assign(this, change)
    setImmediate(() => this.emit('changed'))
  }
}

export const system = new System()

/** The last position of the person's pointer on the desk, and its shape. */
export const pointer = { x: 0, y: 0, cursor: 'default' }

/** Returns true when the application runs as if it were installed, which `ELECTRON_FORCE_IS_PACKAGED` sets. */
export function isPackaged(): boolean {
  return process.env.ELECTRON_FORCE_IS_PACKAGED === 'true'
}

/** Returns true when programs can show their own windows. */
export function hasDisplay(): boolean {
  return process.platform !== 'linux' || Boolean(process.env.DISPLAY || process.env.WAYLAND_DISPLAY)
}

/** Returns the folder in which the person's programs store their settings. */
export function configFolder(): string {
  return process.env.XDG_CONFIG_HOME || join(homedir(), '.config')
}

const languagesFile = () => join(configFolder(), 'kivo-runtime-languages')

function namedLanguages(): string[] {
  const { LANGUAGE, LC_ALL, LC_MESSAGES, LANG } = process.env
  const names = [...(LANGUAGE ?? '').split(':'), LC_ALL ?? '', LC_MESSAGES ?? '', LANG ?? '']
  const languages = names
    .map((name) => name.replace(/[.@].*$/, '').replace('_', '-'))
    .filter((name) => /^[a-z]{2}/.test(name))
  return [...new Set(languages)]
}

/**
 * Returns the person's languages in their order, such as `fr-FR`. They come from the environment, or else from the
 * person's browser.
 */
export function systemLanguages(): string[] {
  const named = namedLanguages()
  if (named.length > 0) return named
  return existsSync(languagesFile()) ? readFileSync(languagesFile(), 'utf8').split(',') : ['fr-FR']
}

/**
 * Stores the languages of the person's browser, such as `en-GB,en;q=0.9`. The application uses them from its next start
 * on, because a running one would mix two languages.
 */
export function hearLanguages(accepted = ''): void {
  const languages = accepted.split(',').map((name) => name.replace(/;.*/, '').trim())
  if (namedLanguages().length > 0 || !/^[a-z]{2}/.test(languages[0] ?? '')) return
  if (languages[0] === systemLanguages()[0]) return
  try {
    writeFileSync(languagesFile(), languages.join())
  } catch {
    // The folder can't be written. The application itself reports that in its page, so the page must still open.
  }
}
