import type { JsonRecord } from '../core/json.ts'
import type { ConfirmClass } from './contract.ts'
import type { Rect } from './readers.ts'

/** A view that appeared, moved or was uncovered takes no click for so long: it was meant for what lay there before. */
export const PANEL_ARM_MS = 700
/** For so long after that, what changes something is confirmed. */
const PANEL_SETTLE_MS = 700
/** Who pressed a key so recently is typing. */
export const FOCUS_TYPING_MS = 500
/** The terminal's tabs, above the part where it is typed. */
const TERMINAL_BAR_PX = 32

/** Everything else runs after a plain click. */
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

/** One confirmation holds for one operation with exactly these arguments. */
export function confirmKey(op: string, { confirmed: _, ...args }: JsonRecord): string {
  try {
    return `${op}:${JSON.stringify(args)}`
  } catch {
    return `${op}:?`
  }
}

export interface GestureFacts {
  readonly now: number
  /** The last click, tap or key press in the view. */
  readonly inputAt: number | null
  readonly windowMs: number
  /** When the view last appeared, moved or was uncovered. */
  readonly shownAt: number
  /** When an operation last used an input of the view. */
  readonly usedAt: number
  /** The last input that came too soon after `shownAt`. */
  readonly droppedAt: number | null
  readonly confirm: ConfirmClass | undefined
  readonly confirmed: boolean
  /** When this very operation was last put to the person. */
  readonly askedAt: number | null
  readonly keyAt: number | null
  readonly clickAt: number
  /** When the page last moved the keyboard into the view. */
  readonly pageFocusAt: number
}

export type GestureVerdict = 'none' | 'arming' | 'used' | 'confirm' | 'ok'

/** Whether the person's last input in a view can carry an operation. */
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

/** Whether a press lies below the terminal's tabs. */
export function inTerminalArea(y: unknown, zoom: number): boolean {
  return typeof y === 'number' && Number.isFinite(y) && y >= TERMINAL_BAR_PX * validZoom(zoom)
}

export function validZoom(zoom: number): number {
  return Number.isFinite(zoom) && zoom > 0 ? zoom : 1
}

export function sameRect(a: Rect | null, b: Rect | null): boolean {
  return a !== null && b !== null && a.x === b.x && a.y === b.y && a.width === b.width && a.height === b.height
}
