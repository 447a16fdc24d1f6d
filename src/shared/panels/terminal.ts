/** How many running shells one connection may have, and how many tabs a terminal panel. */
export const MAX_TERMINALS_PER_CONN = 8

/** After how many drawn characters the panel reports its progress to the host. */
export const DRAWN_STEP = 100_000

export interface TerminalInfo {
  readonly id: string
  readonly title: string
  readonly exited: boolean
  readonly exitCode: number | null
}

/** A terminal that a new view shows again. */
export interface ListedTerminal extends TerminalInfo {
  /** The latest output, which was written for a terminal of this size. */
  readonly replay: string
  readonly cols: number
  readonly rows: number
}

export interface TerminalList {
  readonly available: boolean
  /** Why terminals are not available; empty when they are. */
  readonly message: string
  readonly trusted: boolean
  readonly terminals: readonly ListedTerminal[]
}
