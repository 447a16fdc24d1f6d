import type { JsonRecord } from '../core/json.ts'
import type { ConfirmClass } from './contract.ts'
import type { Rect } from './readers.ts'

/** How long a view ignores clicks after it appeared or moved: they may be meant for what was there before. */
export const PANEL_ARM_MS = 700
/** How long after its arming time a view still asks for a confirmation of some operations. */
export const PANEL_SETTLE_MS = 700
/** How long after a key press the person counts as typing. */
export const FOCUS_TYPING_MS = 500
/** The height of the tab bar above the terminal's text area. */
const TERMINAL_BAR_PX = 32

/** The operations that may need a confirmation. All others run after a plain click. */
export const CONFIRM_OPS: Readonly<Partial<Record<string, ConfirmClass>>> = {
  gitCommit: 'state',
  gitPull: 'state',
  gitFetch: 'state',
  gitSwitch: 'state',
  gitInit: 'state',
  gitWorktree: 'state',
  revert: 'state',
  revertHunk: 'state',
  gitPush: 'always',
  trash: 'always',
  gitDiscard: 'always',
  replace: 'always',
}

/** Returns the key of a confirmation. It is valid for one operation with exactly these arguments. */
export function confirmKey(op: string, { confirmed: _, ...args }: JsonRecord): string {
  try {
    return `${op}:${JSON.stringify(args)}`
  } catch {
    return `${op}:?`
  }
}

export interface GestureFacts {
  readonly now: number
  /** When the person last clicked, tapped or pressed a key in the view. */
  readonly inputAt: number | null
  readonly windowMs: number
  /** When the view last appeared, moved or was uncovered. */
  readonly shownAt: number
  /** When an operation last used an input in the view. */
  readonly usedAt: number
  /** When an input was last ignored because it came too soon after `shownAt`. */
  readonly droppedAt: number | null
  readonly confirm: ConfirmClass | undefined
  readonly confirmed: boolean
  /** When the person was last asked to confirm this operation with these arguments. */
  readonly askedAt: number | null
  readonly keyAt: number | null
  readonly clickAt: number
  /** When the site's page last moved the focus into the view. */
  readonly pageFocusAt: number
}

export type GestureVerdict = 'none' | 'arming' | 'used' | 'confirm' | 'ok'

/** Decides whether the person's last input in a view allows an operation. */
export function gestureVerdict(facts: GestureFacts): GestureVerdict {
  const { now, inputAt, shownAt, confirm, askedAt } = facts
  if (inputAt === null || now - inputAt > facts.windowMs) return 'none'
  if (inputAt < shownAt + PANEL_ARM_MS) return 'arming'
  if (inputAt <= facts.usedAt) return 'used'
  if (!confirm) return 'ok'
  if (facts.confirmed) {
    const answers = askedAt !== null && shownAt <= askedAt && inputAt >= askedAt + PANEL_ARM_MS
    return answers ? 'ok' : 'confirm'
  }
  return confirm === 'always' || mayBeMeantElsewhere(facts, inputAt) ? 'confirm' : 'ok'
}

function mayBeMeantElsewhere({ shownAt, droppedAt, pageFocusAt, clickAt, keyAt }: GestureFacts, inputAt: number) {
  if (inputAt < shownAt + PANEL_ARM_MS + PANEL_SETTLE_MS) return true
  if (droppedAt !== null && droppedAt >= shownAt) return true
  return pageFocusAt > clickAt && keyAt !== null && keyAt >= inputAt
}

/** Returns true when a press is below the terminal's tab bar. */
export function inTerminalArea(y: unknown, zoom: number): boolean {
  return typeof y === 'number' && Number.isFinite(y) && y >= TERMINAL_BAR_PX * validZoom(zoom)
}

export function validZoom(zoom: number): number {
  return Number.isFinite(zoom) && zoom > 0 ? zoom : 1
}

export function sameRect(a: Rect | null, b: Rect | null): boolean {
  return a !== null && b !== null && a.x === b.x && a.y === b.y && a.width === b.width && a.height === b.height
}
