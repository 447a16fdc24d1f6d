import { isRecord } from '../core/json.ts'
import { latinKey } from '../core/latinKey.ts'
import { clamp, toNumber } from '../core/payload.ts'

/**
 * The content that a page may add to the title strip, and the clicks that are sent back to it. People trust the strip
 * as a part of the application, so a page's texts are cleaned and cut, and may not imitate the application's messages.
 */

const MAX_TITLE_BUTTONS = 6
const MAX_TITLE_TEXT = 120
const MAX_LABEL_TEXT = 60
const MAX_HINT_TEXT = 24
const MAX_WRITTEN_BUTTONS = 2
const MAX_WRITTEN_TEXT = 24
const BUTTON_ID = /^[a-z][a-z0-9-]{0,31}$/

const TITLE_ICONS = [
  'globe',
  'files',
  'more',
  'layout',
  'panel-left',
  'panel-right',
  'panel-bottom',
  'terminal',
  'map',
  'activity',
  'folder',
  'editor',
  'share',
  'plus',
] as const
export type TitleIcon = (typeof TITLE_ICONS)[number]

/** The kinds of clicks that are sent to the page, except those on its own buttons. */
const PAGE_KINDS = ['sidebar', 'create', 'search', 'chat', 'code'] as const
export type PageKind = (typeof PAGE_KINDS)[number]

const MAX_ENTRIES_READ = 12
/** Much more than is ever shown. It limits the work for a huge text. */
const MAX_TEXT_READ = 4096
const MAX_BADGE = 999
const MAX_ANCHOR_X = 20_000
const MAX_ANCHOR_WIDTH = 2000

export interface TitleButton {
  id: string
  label: string
  icon: TitleIcon
  /** True when the label is shown next to the icon. */
  text: boolean
  /** Null when the button is not a toggle. */
  pressed: boolean | null
  disabled: boolean
  badge: number
  menu: boolean
}

export interface TitleControl {
  label: string
  hint: string
}

export interface PageTitleBar {
  title: string
  subtitle: string
  surface: 'chat' | 'code' | null
  sidebar: { open: boolean } | null
  create: TitleControl | null
  search: TitleControl | null
  actions: TitleButton[]
  /** True while a dialog of the page is open. The page's part of the strip is dimmed then. */
  modal?: true
}

export interface TitleAnchor {
  x: number
  width: number
}

export type TitleClick =
  | { kind: 'back' | 'forward' | 'stopRecording' | 'stopRemote' }
  | { kind: 'kivo' | PageKind; anchor: TitleAnchor | null }
  | { kind: 'action'; id: string; anchor: TitleAnchor | null }

/** A click as it is sent to the page. Positions are in the page's own pixels. */
export type TitleAction =
  { type: PageKind; anchor?: TitleAnchor } | { type: 'action'; id: string; anchor?: TitleAnchor }

const keys = (texts: readonly string[]) => texts.map(latinKey)

/** Words that belong to the application. A page's visible button text, label or hint may not contain them. */
const APP_WORDS = keys([
  'kivo',
  'desktop',
  'autoris',
  'authoriz',
  'permission',
  'approv',
  'mise a jour',
  'mettre a jour',
  'update',
  'redemarr',
  'restart',
])

const STATE_VERBS = keys([
  'travaille',
  'attend',
  'demande',
  'a besoin',
  'is working',
  'is waiting',
  'is asking',
  'waits',
  'asks',
  'needs',
])

const STATE_PHRASES = keys([
  'votre autorisation',
  'your permission',
  'your approval',
  'your authorization',
  'redemarrer pour mettre a jour',
  'mise a jour prete',
  'restart to update',
  'update ready',
  'update is ready',
])

/** Matches phrases such as "Kivo travaille", with at most two words in between. */
const KIVO_STATE = new RegExp(`(?:^| )${latinKey('kivo')}(?: [^ ]+){0,2} (?:${STATE_VERBS.join('|')})(?: |$)`)

function imitatesApp(text: string): boolean {
  const key = latinKey(text)
  return APP_WORDS.some((word) => key.includes(word))
}

/** Returns true when a title reports a state or a request of the agent. Merely naming the agent is allowed. */
function speaksAsApp(text: string): boolean {
  const key = latinKey(text)
  return KIVO_STATE.test(key) || STATE_PHRASES.some((phrase) => ` ${key} `.includes(` ${phrase} `))
}

const isReadable = (text: string) => /[\p{L}\p{N}]/u.test(text)

/** Matches control, format, private-use and lone surrogate characters, line separators, and invisible letters. */
const BLANK = /[\p{Cc}\p{Cf}\p{Co}\p{Cs}\u2028\u2029\u115f\u1160\u2800\u3164\uffa0\u{1d159}]/gu

/** Returns one plain line of at most `max` characters, without hidden characters or stacked accents. */
export function cleanBarText(value: unknown, max: number): string {
  if (typeof value !== 'string') return ''
  const text = value
    .slice(0, MAX_TEXT_READ)
    .replace(BLANK, ' ')
    .replace(/(^|\s)\p{M}+/gu, '$1')
    .replace(/(\p{M}{3})\p{M}+/gu, '$1')
    .replace(/\s+/g, ' ')
    .trim()
  const characters = [...text]
  if (characters.length <= max) return text
  return `${characters
    .slice(0, max - 1)
    .join('')
    .trimEnd()}…`
}

function readTitle(value: unknown): string {
  const text = cleanBarText(value, MAX_TITLE_TEXT)
  return speaksAsApp(text) ? '' : text
}

function readButton(value: unknown): TitleButton | undefined {
  if (!isRecord(value) || typeof value.id !== 'string' || !BUTTON_ID.test(value.id)) return undefined
  const label = cleanBarText(value.label, MAX_LABEL_TEXT)
  const icon = TITLE_ICONS.find((name) => name === value.icon)
  if (!isReadable(label) || !icon) return undefined
  const badge = toNumber(value.badge)
  return {
    id: value.id,
    label,
    icon,
    text: value.text === true && [...label].length <= MAX_WRITTEN_TEXT && !imitatesApp(label),
    pressed: typeof value.pressed === 'boolean' ? value.pressed : null,
    disabled: value.disabled === true,
    badge: Number.isFinite(badge) ? clamp(Math.trunc(badge), 0, MAX_BADGE) : 0,
    menu: value.menu === true,
  }
}

function readButtons(value: unknown): TitleButton[] {
  const buttons: TitleButton[] = []
  for (const entry of Array.isArray(value) ? value.slice(0, MAX_ENTRIES_READ) : []) {
    const button = readButton(entry)
    if (!button || buttons.some(({ id }) => id === button.id)) continue
    if (buttons.filter(({ text }) => text).length >= MAX_WRITTEN_BUTTONS) button.text = false
    buttons.push(button)
    if (buttons.length === MAX_TITLE_BUTTONS) break
  }
  return buttons
}

function readControl(value: unknown, defaultLabel: string): TitleControl | null {
  if (value === true) return { label: defaultLabel, hint: '' }
  if (!isRecord(value)) return null
  const worded = (text: string) => (isReadable(text) && !imitatesApp(text) ? text : '')
  return {
    label: worded(cleanBarText(value.label, MAX_LABEL_TEXT)) || defaultLabel,
    hint: worded(cleanBarText(value.hint, MAX_HINT_TEXT)),
  }
}

/**
 * Validates what a page adds to the title strip. Invalid parts are dropped or replaced. Returns null only for a value
 * that is no record.
 */
export function readPageTitleBar(value: unknown, defaults: { create: string; search: string }): PageTitleBar | null {
  if (!isRecord(value)) return null
  return {
    title: readTitle(value.title),
    subtitle: readTitle(value.subtitle),
    surface: value.surface === 'chat' || value.surface === 'code' ? value.surface : null,
    sidebar: isRecord(value.sidebar) ? { open: value.sidebar.open === true } : null,
    create: readControl(value.create, defaults.create),
    search: readControl(value.search, defaults.search),
    actions: readButtons(value.actions),
    ...(value.modal === true ? { modal: true } : {}),
  }
}

export function samePageBar(a: PageTitleBar | null, b: PageTitleBar | null): boolean {
  return JSON.stringify(a) === JSON.stringify(b)
}

function readAnchor(value: unknown): TitleAnchor | null {
  if (!isRecord(value)) return null
  const [x, width] = [toNumber(value.x), toNumber(value.width)]
  if (!Number.isFinite(x) || !Number.isFinite(width)) return null
  return { x: clamp(Math.round(x), 0, MAX_ANCHOR_X), width: clamp(Math.round(width), 0, MAX_ANCHOR_WIDTH) }
}

/** Validates a click that the title strip's page reports. */
export function readTitleClick(value: unknown): TitleClick | null {
  if (!isRecord(value)) return null
  const { kind, id } = value
  switch (kind) {
    case 'back':
    case 'forward':
    case 'stopRecording':
    case 'stopRemote':
      return { kind }
    case 'kivo':
    case 'sidebar':
    case 'create':
    case 'search':
    case 'chat':
    case 'code':
      return { kind, anchor: readAnchor(value.anchor) }
    case 'action':
      return typeof id === 'string' && BUTTON_ID.test(id) ? { kind, id, anchor: readAnchor(value.anchor) } : null
    default:
      return null
  }
}

/** Returns true when the page added the clicked element. */
function isDeclared(kind: PageKind, bar: PageTitleBar): boolean {
  return (kind === 'chat' || kind === 'code' ? bar.surface : bar[kind]) !== null
}

/** Returns the event for the page after a click, or null when the clicked element isn't the page's or is disabled. */
export function titleEventFor(click: TitleClick, bar: PageTitleBar | null, zoomFactor: number): TitleAction | null {
  if (!bar || bar.modal || !('anchor' in click) || click.kind === 'kivo') return null
  const zoom = Number.isFinite(zoomFactor) && zoomFactor > 0 ? zoomFactor : 1
  const place = click.anchor
    ? { anchor: { x: Math.round(click.anchor.x / zoom), width: Math.round(click.anchor.width / zoom) } }
    : {}
  if (click.kind !== 'action') return isDeclared(click.kind, bar) ? { type: click.kind, ...place } : null
  const button = bar.actions.find(({ id }) => id === click.id)
  return button && !button.disabled ? { type: 'action', id: button.id, ...place } : null
}
