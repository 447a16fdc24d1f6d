import { EventEmitter } from 'node:events'
import { existsSync, readFileSync, writeFileSync } from 'node:fs'
import { homedir } from 'node:os'
import { join } from 'node:path'
import type { Rect } from './desk/model.ts'

export interface SystemDisplay {
  id: number
  bounds: Rect
  /** Pixels for each point. */
  scale: number
}

/** Side by side, from left to right: `ELECTRON_RUNTIME_DISPLAYS=1440x900,1280x800@2` has a second one that is finer. */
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

/** Smaller ones are for phones: no window would fit. */
const SMALLEST = { width: 800, height: 560 }

/** The screen is as large as the person has room for, unless displays were asked for. Says whether that is new. */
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

/** The display that a point lies on, or the one closest to it. */
export function displayAt(x: number, y: number): SystemDisplay {
  const distance = ({ bounds }: SystemDisplay) =>
    Math.max(bounds.x - x, x - bounds.x - bounds.width + 1, 0) +
    Math.max(bounds.y - y, y - bounds.y - bounds.height + 1, 0)
  return displays.reduce((best, display) => (distance(display) < distance(best) ? display : best))
}

/** A system numbers the windows of all programs in one row. */
const OWN_WINDOWS = 100_000

/** The name of a window in the lists of what can be shown to others. */
export function sourceIdOf(window: number): string {
  return `window:${OWN_WINDOWS + window}:${window < 0 ? 0 : 1}`
}

/** What the surrounding system decides. A person's desk keeps it as it is; tests change it while the application runs. */
class System extends EventEmitter {
  online = true
  dark = process.env.ELECTRON_RUNTIME_DARK === '1'

  /** The network comes or goes, or the person chooses other colours. */
  set(change: { online?: boolean; dark?: boolean }): void {
    Object.assign(this, change)
    setImmediate(() => this.emit('changed'))
  }
}

export const system = new System()

/** Where the person's pointer last was on the desk. */
export const pointer = { x: 0, y: 0, cursor: 'default' }

/** `ELECTRON_FORCE_IS_PACKAGED` lets an application run as if it were installed. */
export function isPackaged(): boolean {
  return process.env.ELECTRON_FORCE_IS_PACKAGED === 'true'
}

/** Whether programs can show windows of their own. */
export function hasDisplay(): boolean {
  return process.platform !== 'linux' || Boolean(process.env.DISPLAY || process.env.WAYLAND_DISPLAY)
}

/** The folder in which the programs of the person keep their settings. */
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

/** The person's languages in their order, such as `fr-FR`: what the environment names, or else their browser did. */
export function systemLanguages(): string[] {
  const named = namedLanguages()
  if (named.length > 0) return named
  return existsSync(languagesFile()) ? readFileSync(languagesFile(), 'utf8').split(',') : ['fr-FR']
}

/**
 * The person's browser says `en-GB,en;q=0.9`. As on a system whose language was changed, applications follow when they
 * start the next time: one that runs would speak two languages.
 */
export function hearLanguages(accepted = ''): void {
  const languages = accepted.split(',').map((name) => name.replace(/;.*/, '').trim())
  if (namedLanguages().length > 0 || !/^[a-z]{2}/.test(languages[0] ?? '')) return
  if (languages[0] === systemLanguages()[0]) return
  try {
    writeFileSync(languagesFile(), languages.join())
  } catch {
    // A folder that can't be written to is something that the page has to show.
  }
}
