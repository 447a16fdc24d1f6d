import type { Listing, ReadResult, WriteResult } from './contract.ts'
import type { PanelInit } from './events.ts'
import type { GitCommit, GitLocalBranch, GitState } from './git.ts'
import type { ReviewHunk } from './hunks.ts'
import type { PrVerdict } from './pr.ts'
import type { OpenFileOptions } from './readers.ts'
import type { ReplaceFile, ReplaceOutcome, SearchQuery } from './search.ts'
import type { TerminalInfo, TerminalList } from './terminal.ts'
import type { TextEncoding } from './text.ts'

interface Operation<Args extends object, Result> {
  readonly args: Args
  readonly result: Result
}

// biome-ignore lint/complexity/noBannedTypes: an operation without arguments takes the empty record
type Nothing = {}
type Path = { readonly path: string }
type Paths = { readonly paths: readonly string[] }

/** An earlier version of a file, to compare with the current one. */
export type EarlierVersion =
  | { readonly available: false }
  | { readonly available: true; readonly exists: boolean; readonly text: string; readonly binary: boolean }

export type GitAnswer =
  | { readonly available: false; readonly untrusted: true; readonly pr: PrVerdict }
  | (GitState & { readonly pr: PrVerdict })

export interface Decorations {
  /** The files that the agent changed. */
  readonly agent: readonly string[]
  /** The letter of each changed file. */
  readonly git: Readonly<Record<string, string>>
}

export type ShownHunk = Omit<ReviewHunk, 'added' | 'removed'>

/** The agent's changes to a file as hunks, if they can be shown hunk by hunk. */
export type ShownReview =
  | { readonly available: false }
  | { readonly available: true; readonly stamp: string | null; readonly hunks: readonly ShownHunk[] }

interface HunkChoice {
  readonly id: string
  readonly stamp: string | null
}

/** Every operation that a panel page can request, with its arguments and its result. */
interface PanelOperations {
  init: Operation<Nothing, PanelInit>
  requestTrust: Operation<Nothing, { readonly trusted: boolean }>
  ready: Operation<Nothing, null>
  setState: Operation<{ readonly state: unknown }, null>
  focusEditor: Operation<Nothing, null>
  emit: Operation<
    | { readonly type: 'ask'; readonly path: string; readonly startLine?: number; readonly endLine?: number }
    | { readonly type: 'terminal-output'; readonly text: string },
    null
  >
  clipboardWrite: Operation<{ readonly text: string }, null>
  clipboardRead: Operation<Nothing, string>
  openExternal: Operation<{ readonly url: string }, null>
  reveal: Operation<Partial<Path>, null>
  open: Operation<Path & OpenFileOptions, null>
  revealInTree: Operation<Path, null>
  copyPath: Operation<Path & { readonly absolute?: boolean }, null>

  searchIn: Operation<Path, null>
  list: Operation<{ readonly dir?: string; readonly showIgnored?: boolean }, Listing>
  decorations: Operation<Nothing, Decorations>
  createFile: Operation<Path, string>
  createDir: Operation<Path, string>
  rename: Operation<Path & { readonly name: string }, string>
  trash: Operation<Path, null>

  read: Operation<Path, ReadResult>
  stamp: Operation<Path, string | null>
  write: Operation<
    Path & {
      readonly text: string
      readonly encoding: TextEncoding
      /** The fingerprint of the content that the page last read; null for a new file. */
      readonly expected: string | null
      readonly force?: boolean
    },
    WriteResult
  >

  baseline: Operation<Path & { readonly source: 'agent' | 'index' | 'head' }, EarlierVersion>

  keep: Operation<Path, null>
  revert: Operation<Path, { readonly deleted: boolean; readonly trashed: boolean }>
  reviewHunks: Operation<Path, ShownReview>
  /** `stamp` identifies the content that the view showed. If the file has changed since then, the host refuses. */
  keepHunk: Operation<Path & HunkChoice, { readonly remaining: number }>
  revertHunk: Operation<
    Path & HunkChoice,
    { readonly remaining: number; readonly deleted: boolean; readonly trashed?: boolean }
  >

  search: Operation<{ readonly query: SearchQuery }, { readonly searchId: string }>
  cancelSearch: Operation<Nothing, null>
  replace: Operation<{ readonly query: SearchQuery; readonly files: readonly ReplaceFile[] }, ReplaceOutcome>

  gitState: Operation<Nothing, GitAnswer>
  gitLog: Operation<{ readonly n?: number }, readonly GitCommit[]>
  gitBranches: Operation<Nothing, { readonly local: readonly GitLocalBranch[]; readonly remote: readonly string[] }>
  gitDiff: Operation<Path & { readonly staged?: boolean }, null>
  /** Returns the files that were staged with conflict markers, if there are any. */
  gitStage: Operation<Paths, { readonly openConflicts: readonly string[] } | null>
  gitUnstage: Operation<Paths, null>
  /** Untracked files go to the trash. */
  gitDiscard: Operation<Paths & { readonly untracked: readonly string[] }, null>
  gitCommit: Operation<
    { readonly message: string; readonly all: boolean; readonly stagePaths?: readonly string[] },
    null
  >
  gitPush: Operation<Nothing, null>
  gitPull: Operation<Nothing, null>
  gitFetch: Operation<Nothing, null>
  gitSwitch: Operation<{ readonly name: string }, null>
  gitCreateBranch: Operation<{ readonly name: string }, string>
  gitInit: Operation<Nothing, null>
  /** An empty `branch` gets a generated name. */
  gitWorktree: Operation<{ readonly branch: string }, { readonly label: string; readonly branch: string }>
  requestCommitMessage: Operation<Nothing, null>
  requestPr: Operation<Nothing, { readonly sent: true }>

  termList: Operation<Nothing, TerminalList>
  termCreate: Operation<{ readonly cols: number; readonly rows: number }, TerminalInfo>
  termResize: Operation<{ readonly id: string; readonly cols: number; readonly rows: number }, null>
  termClose: Operation<{ readonly id: string }, null>
  /** Reports how many more characters of a terminal's output the page has drawn. */
  termDrawn: Operation<{ readonly id: string; readonly length: number }, null>
}

export type PanelOperation = keyof PanelOperations
export type OperationArgs<Op extends PanelOperation> = PanelOperations[Op]['args']
export type OperationResult<Op extends PanelOperation> = PanelOperations[Op]['result']
