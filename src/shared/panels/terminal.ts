/** How many running shells one agent connection may have; also how many tabs a terminal panel holds. */
export const MAX_TERMINALS_PER_CONN = 8

/** The panel tells so often what it has drawn, in characters. */
export const DRAWN_STEP = 100_000

export interface TerminalInfo {
  readonly id: string
  readonly title: string
  readonly exited: boolean
  readonly exitCode: number | null
}

/** A terminal for a view that is built anew. */
export interface ListedTerminal extends TerminalInfo {
  /** Its latest output, which was written for this size. */
  readonly replay: string
  readonly cols: number
  readonly rows: number
}

export interface TerminalList {
  readonly available: boolean
  /** Why there is none; empty when there is. */
  readonly message: string
  readonly trusted: boolean
  readonly terminals: readonly ListedTerminal[]
}
