/*
 * Maps each git request of a panel to a row whose `run` works on the connection's git service, and
 * derives the file letters and the pull request verdict from git's state. Most rows that change
 * the repository are built by `command` or `order`, which schedule a refresh of the views once the
 * work ends. Discarding, pulling and switching branches also run inside a `reviews` callback.
 * `gitLetters` and `gitState` both pass the branch and the changed groups to
 * `connections.gitEvent`.
 */
import { clamp } from '../../shared/core/payload.ts'
import { PanelError } from '../../shared/panels/contract.ts'
import { type GitState, toldFiles, worktreeBranchName } from '../../shared/panels/git.ts'
import { PR_REFUSED, type PrVerdict, prAvailability } from '../../shared/panels/pr.ts'
import { cleanMultiline, readList } from '../../shared/panels/readers.ts'
import { steadyNow } from '../core/steadyClock.ts'
import { pageText } from './host.ts'
import type { OperationCall, OperationRow, OperationTable } from './operations.ts'

/** Returns the letter of each changed file's git state, and reports the number of changes to the page. */
export async function gitLetters({ connections, conn }: OperationCall): Promise<Record<string, string>> {
  // A failure of git gives an empty record, and the page is then told nothing.
  const changes = await conn.git.changes().catch(() => undefined)
  if (!changes) return {}
  const { branch, groups } = changes
  connections.gitEvent(conn, branch.head ?? '', groups)
  const letters = new Map<string, string>()
  // The order of the three loops sets the priority, because a later `set` replaces an earlier one.
  // A file with status A in the index and M in the working tree ends as M, and a conflict ends as
  // `!` whatever came before.
  for (const { path, status } of groups.staged) letters.set(path, status)
  for (const { path, status } of groups.unstaged) letters.set(path, status === '?' ? 'U' : status)
  for (const { path } of groups.conflicts) letters.set(path, '!')
  return Object.fromEntries(letters)
}

/** Checks whether the agent can prepare a pull request. `state` is undefined when the folder is not trusted. */
function prOf({ host, conn }: OperationCall, state: GitState | undefined): PrVerdict {
  // Keeps the state only when git is available and the folder is a repository. An undefined state
  // therefore gives `trusted: false`, git `missing` and 0 remotes.
  const repo = state?.available && state.repo ? state : undefined
  const { live, version } = host.deps.agents.cliOf(conn.owner, conn.connId)
  return prAvailability({
    trusted: state !== undefined,
    git: repo ? 'repo' : state?.available ? 'no_repo' : 'missing',
    remotes: repo?.remotes.length ?? 0,
    live,
    cliVersion: version ?? undefined,
    pageAccepts: host.accepts.get(conn.owner)?.has('command') === true,
  })
}

const MAX_MESSAGE = 20_000

/**
 * Reads a list of paths without checking them, because the git service only changes files that git lists. The list has
 * no maximum length: if it were cut, a click would commit only a part of the chosen files.
 */
function pathsOf(value: unknown): string[] {
  // The filter drops empty and non-string entries, which is what makes the cast below valid.
  const paths = readList(value, Number.POSITIVE_INFINITY).filter((path) => typeof path === 'string' && path !== '')
  return paths as string[]
}

/**
 * Refuses an empty choice before git is called. A list whose entries were all dropped by `pathsOf`
 * counts as empty.
 */
function chosenPaths({ args }: OperationCall): string[] {
  const paths = pathsOf(args.paths)
  if (paths.length === 0) throw new PanelError('Aucun fichier choisi.')
  return paths
}

/** Returns the row of an operation that changes the repository. Even if it fails, the views read git's state again. */
function command<Result>(
  run: (call: OperationCall) => Promise<Result>,
  rest: Partial<OperationRow<Result>> = {},
): OperationRow<Result> {
  return {
    kinds: ['git'],
    trusted: true,
    gesture: true,
    run: async (call) => {
      try {
        // The `await` matters: without it, `finally` would run while git is still working, and the
        // 400 ms delay of `scheduleGit` could end before the change is made.
        return await run(call)
      } finally {
        call.host.scheduleGit(call.conn)
      }
    },
    ...rest,
  }
}

/** Returns the row of an operation that changes the repository and has no result. */
const order = (run: (call: OperationCall) => Promise<void>) => command((call) => run(call).then(() => null))

/**
 * Splits the chosen paths: git restores the tracked ones in one call, and the untracked ones go to
 * the trash one by one. With paths a and b and untracked b and c, a is discarded, b is trashed and
 * c is ignored, because it wasn't chosen.
 */
async function discard(call: OperationCall): Promise<void> {
  const { conn, reviews, args } = call
  const paths = chosenPaths(call)
  const untracked = new Set(pathsOf(args.untracked))
  const tracked = paths.filter((path) => !untracked.has(path))
  const trashed = paths.filter((path) => untracked.has(path))
  const left: string[] = []
  let reason = ''
  await reviews.byPerson(conn, paths, async () => {
    // The two marks surround git's write. If `git.discard` rejects, the second mark and the whole
    // trash loop are skipped.
    for (const path of tracked) conn.ws.changes.markOwnWrite(path)
    if (tracked.length > 0) await conn.git.discard(tracked)
    for (const path of tracked) conn.ws.changes.markWritten(path)
    for (const path of trashed) {
      try {
        await conn.ws.trash(path)
      } catch (error) {
        // A file that can't be moved to the trash doesn't stop the others.
        if (!(error instanceof PanelError)) throw error
        // Keeps the first message only; later failures just add their path to the list.
        reason ||= error.message
        left.push(path)
      }
    }
  })
  // Thrown after the callback has finished, so the failure is reported once every path has been
  // tried.
  if (left.length > 0) throw new PanelError(`${reason} Laissé en place : ${toldFiles(left)}.`)
}

export const gitOperations = {
  gitState: {
    kinds: ['git'],
    // This row has no `trusted` flag and tests `call.trusted` itself, so an untrusted folder still
    // gets an answer, without git being asked.
    run: async (call) => {
      if (!call.trusted) return { available: false, untrusted: true, pr: prOf(call, undefined) }
      const state = await call.conn.git.state()
      if (state.available && state.repo) call.connections.gitEvent(call.conn, state.branch.head ?? '', state.groups)
      return { ...state, pr: prOf(call, state) }
    },
  },
  gitLog: {
    kinds: ['git'],
    trusted: true,
    // The fraction is cut before the limits apply: 2.9 gives 2, 0 gives 1 and 5000 gives 1000. A
    // value that isn't a number leaves the choice to `git.log`.
    run: ({ conn, args }) => conn.git.log(typeof args.n === 'number' ? clamp(Math.trunc(args.n), 1, 1000) : undefined),
  },
  gitBranches: { kinds: ['git'], trusted: true, run: ({ conn }) => conn.git.branches() },
  gitDiff: {
    kinds: ['git', 'explorer'],
    trusted: true,
    run: ({ connections, conn, args }) => {
      const path = conn.ws.rel(args.path)
      connections.openInEditor(conn, { path, diff: 'git', ...(args.staged === true && { staged: true }) })
      return null
    },
  },
  gitStage: command(async (call) => {
    const { git } = call.conn
    const paths = chosenPaths(call)
    // Must come before `stage`, because staging a conflicted file marks it as resolved in git. The
    // files are staged anyway, and the result tells the caller which ones were still open.
    const openConflicts = await git.openConflicts(paths)
    await git.stage(paths)
    return openConflicts.length > 0 ? { openConflicts } : null
  }),
  gitUnstage: order((call) => call.conn.git.unstage(chosenPaths(call))),
  gitDiscard: order(discard),
  gitCommit: {
    kinds: ['git'],
    trusted: true,
    // Not built by `command`, because this row takes the gesture itself after checking the
    // message. It therefore needs its own `finally` to schedule the refresh.
    run: async ({ host, conn, args, takeGesture }) => {
      const message = cleanMultiline(args.message, MAX_MESSAGE)
      // The message is checked first, so that an empty one doesn't use up the person's click.
      if (message.trim() === '') throw new PanelError('Écrivez un message de commit.')
      takeGesture()
      try {
        // Uses `pathsOf` rather than `chosenPaths`, so an empty list is accepted here.
        await conn.git.commit(message, args.all === true, pathsOf(args.stagePaths))
      } finally {
        host.scheduleGit(conn)
      }
      return null
    },
  },
  gitPush: order(({ conn }) => conn.git.push()),
  gitPull: order(({ conn, reviews }) => reviews.gitByPerson(conn, () => conn.git.pull())),
  gitFetch: order(({ conn }) => conn.git.fetch()),
  gitSwitch: order(({ conn, reviews, args }) => reviews.gitByPerson(conn, () => conn.git.switchTo(args.name))),
  gitCreateBranch: command(({ conn, args }) => conn.git.createBranch(args.name)),
  gitInit: order(({ conn }) => conn.git.init()),
  gitWorktree: command(async ({ host, conn, args }) => {
    const name = worktreeBranchName(args.branch, new Date())
    if (name === undefined) throw new PanelError('Nom de branche invalide.')
    // Git creates the worktree first. If that rejects, no folder is trusted or added and the page
    // gets no event.
    const { worktree, folder, branch } = await conn.git.addWorktree(name)
    host.deps.trustWorktree(worktree)
    const { folderId, label } = host.deps.folderChanges.addFolder(folder, conn.owner)
    // The page gets texts cut to 256 characters with hidden characters made visible, while the
    // caller gets the label and branch unchanged.
    host.toPage(conn, { type: 'worktree', folderId, label: pageText(label), branch: pageText(branch) })
    return { label, branch }
  }),
  requestCommitMessage: {
    kinds: ['git'],
    trusted: true,
    gesture: true,
    run: ({ host, conn }) => {
      // A time other than 0 marks the request as pending. The row returns without waiting for a
      // message.
      conn.commitRequestAt = steadyNow()
      host.toPage(conn, { type: 'commit-message-requested' })
      return null
    },
  },
  requestPr: {
    kinds: ['git'],
    trusted: true,
    gesture: true,
    run: async (call) => {
      // Reads git's state again, so the verdict fits the repository at the time of the click and
      // not what the view last showed. The verdict also requires a page that accepts `command`,
      // because `toPage` gives no error when it drops an event.
      const verdict = prOf(call, await call.conn.git.state())
      if (!verdict.ok) throw new PanelError(PR_REFUSED[verdict.reason])
      call.host.toPage(call.conn, { type: 'command', command: 'pr' })
      return { sent: true }
    },
  },
} satisfies OperationTable
