import { CONN_ID } from '../agent/codeBridge.ts'
import { isRecord } from '../core/json.ts'
import { CONTROL_CHARS, clamp, readMembers, toNumber } from '../core/payload.ts'
import { type KeyPress, shortcutLetter } from '../windows/keys.ts'
import { PAGE_ACCEPTS, PANEL_KINDS, type PageAccepts, type PanelKind } from './contract.ts'
import type { PanelShortcut } from './events.ts'

export interface Rect {
  readonly x: number
  readonly y: number
  readonly width: number
  readonly height: number
}

export interface MountRequest {
  readonly connId: string
  readonly kind: PanelKind
  readonly bounds: Rect
  readonly radius: number
  /** Missing when the page sent none; then its earlier declaration stays valid. */
  readonly accepts?: readonly PageAccepts[]
}

export interface OpenFileOptions {
  readonly line?: number
  readonly diff?: 'agent' | 'git'
}

const PANEL_ID = /^p_[a-f0-9]{24}$/
const FARTHEST = 100_000
const MAX_PANEL_RADIUS = 24
const MAX_ACCEPTS = 16
const MAX_PATH_TEXT = 4096
const MAX_LINE = 10_000_000
const MAX_COMMIT_MESSAGE = 10_000
const MAX_TERMINAL_TEXT = 20_000

export function readRect(value: unknown): Rect | undefined {
  const members = readMembers(value)
  const [x, y, width, height] = ['x', 'y', 'width', 'height'].map((name) => toNumber(members?.[name]))
  if (x === undefined || y === undefined || width === undefined || height === undefined) return undefined
  if (![x, y, width, height].every(Number.isFinite)) return undefined
  return {
    x: clamp(x, -FARTHEST, FARTHEST),
    y: clamp(y, -FARTHEST, FARTHEST),
    width: clamp(width, 0, FARTHEST),
    height: clamp(height, 0, FARTHEST),
  }
}

/** Returns the radius of the view's corners in pixels of the page; 0 when the view is not in a card. */
export function readRadius(bounds: unknown): number {
  const radius = readMembers(bounds)?.radius
  return typeof radius === 'number' && Number.isFinite(radius) ? clamp(Math.round(radius), 0, MAX_PANEL_RADIUS) : 0
}

export function readMount(value: unknown): MountRequest | undefined {
  const members = readMembers(value)
  const connId = readConnId(members?.connId)
  const kind = PANEL_KINDS.find((one) => one === members?.kind)
  const bounds = readRect(members?.bounds)
  if (!connId || !kind || !bounds) return undefined
  const accepts = readAccepts(members?.accepts)
  return { connId, kind, bounds, radius: readRadius(members?.bounds), ...(accepts && { accepts }) }
}

function readAccepts(value: unknown): readonly PageAccepts[] | undefined {
  if (!Array.isArray(value)) return undefined
  const names = value.slice(0, MAX_ACCEPTS)
  return [...new Set(names.filter((name): name is PageAccepts => PAGE_ACCEPTS.includes(name)))]
}

function textLike(pattern: RegExp) {
  return (value: unknown) => (typeof value === 'string' && pattern.test(value) ? value : undefined)
}

export const readConnId = textLike(CONN_ID)
export const readPanelId = textLike(PANEL_ID)

/** Returns a path that a page sent, if its text is acceptable. The workspace checks whether it is inside the folder. */
export function readPathText(value: unknown): string | undefined {
  const fits = typeof value === 'string' && value !== '' && value.length <= MAX_PATH_TEXT
  return fits && !/[\0-\x1f\x7f]/.test(value) ? value : undefined
}

export function readOpenFileOptions(value: unknown): OpenFileOptions {
  const members = readMembers(value)
  const line = toNumber(members?.line)
  const diff = members?.diff
  return {
    ...(Number.isInteger(line) && line >= 1 && line <= MAX_LINE && { line }),
    ...((diff === 'agent' || diff === 'git') && { diff }),
  }
}

/** Returns the range of lines that the person asks about, or undefined when it isn't valid. */
export function readLines(start: unknown, end: unknown): { startLine: number; endLine: number } | undefined {
  const startLine = Math.trunc(toNumber(start))
  const endLine = Math.trunc(toNumber(end))
  return startLine >= 1 && startLine <= endLine && endLine <= MAX_LINE ? { startLine, endLine } : undefined
}

/** Returns the text with LF line ends, without control characters except tabs, cut to `max` characters. */
export function cleanMultiline(value: unknown, max: number): string {
  if (typeof value !== 'string') return ''
  return value.replace(/\r\n?/g, '\n').replace(CONTROL_CHARS, '').slice(0, max)
}

const ESCAPES = new RegExp(
  [
    String.raw`\x1b\][^\x07\x1b]*(?:\x07|\x1b\\)`,
    String.raw`\x1b\[[0-?]*[ -/]*[@-~]`,
    String.raw`\x1b[@-Z\\-_]`,
    String.raw`\x9b[0-?]*[ -/]*[@-~]`,
  ].join('|'),
  'g',
)

/** Removes a terminal's escape sequences: colours, titles, cursor movements. */
export function stripAnsi(text: string): string {
  return text.replace(ESCAPES, '')
}

export function readCommitMessage(value: unknown): string | undefined {
  const text = typeof value === 'string' ? stripAnsi(value) : ''
  return cleanMultiline(text, MAX_COMMIT_MESSAGE).trim() || undefined
}

/** Returns terminal output as plain text for the Code page. It is empty when only blank lines are left. */
export function terminalTextForPage(value: unknown): string {
  if (typeof value !== 'string') return ''
  const lines = cleanMultiline(stripAnsi(value), 2 * MAX_TERMINAL_TEXT).split('\n')
  const text = lines
    .map((line) => line.trimEnd())
    .join('\n')
    .replace(/^\n+|\n+$/g, '')
  return text.length > MAX_TERMINAL_TEXT ? `${text.slice(0, MAX_TERMINAL_TEXT)}\n…` : text
}

/** Returns true for a reply that the terminal itself sends to a program. It is passed on even when nothing is typed. */
export function isTerminalReport(data: unknown): boolean {
  if (typeof data !== 'string' || data.length > 300) return false
  return (
    /^\x1b\[[?>]?[\d;]{0,32}[cnRIO]$/.test(data) ||
    /^\x1b\[\?[\d;]{0,32}\$y$/.test(data) ||
    /^\x1b\][\d;]{1,16}[^\0-\x1f\x7f]{0,256}(?:\x07|\x1b\\)$/.test(data)
  )
}

/** The physical key that opens the terminal. */
const TERMINAL_KEY_CODE = 'Backquote'

const SHIFTED: Readonly<Record<string, PanelShortcut>> = { p: 'palette', f: 'search', e: 'explorer', g: 'git' }
const PLAIN: Readonly<Record<string, PanelShortcut>> = { p: 'quick-open', b: 'toggle-sidebar', l: 'agent' }

/** Returns the action of the Code page that a key press in a panel triggers, if any. */
export function panelShortcut(press: KeyPress, platform: NodeJS.Platform): PanelShortcut | undefined {
  const { type, key, code, control, meta, alt, shift } = press
  const held = platform === 'darwin' ? meta && !control : control && !meta
  if (type !== 'keyDown' || !held || alt) return undefined
  const letter = shortcutLetter(key, code)
  if (shift) return SHIFTED[letter ?? '']
  if (key === '`' || (code === TERMINAL_KEY_CODE && letter === undefined && !/^\d$/.test(key))) return 'terminal'
  return PLAIN[letter ?? '']
}

/** Returns the first `max` entries of an array that a page sent. Anything else gives an empty list. */
export function readList(value: unknown, max: number): readonly unknown[] {
  return Array.isArray(value) ? value.slice(0, max) : []
}

export function readRecords(value: unknown, max: number) {
  return readList(value, max).filter(isRecord)
}
