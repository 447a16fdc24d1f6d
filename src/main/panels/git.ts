import { constants } from 'node:fs/promises'
import { basename, dirname, join, resolve } from 'node:path'
import { setTimeout } from 'node:timers/promises'
import { PanelError } from '../../shared/panels/contract.ts'
import {
  changesAt,
  commitRefusal,
  type GitBranchStatus,
  type GitCommit,
  type GitFailure,
  type GitLocalBranch,
  type GitRepo,
  type GitState,
  gitArgs,
  gitErrorMessage,
  groupChanges,
  MERGE_OPTIONS,
  notStaged,
  parseBranches,
  parseLog,
  parseRevParse,
  parseStatus,
  pathRuns,
  pushRefusal,
  stagedPaths,
  switchFailure,
  toldFiles,
  validBranch,
  WOULD_OVERWRITE,
  worktreeDirName,
} from '../../shared/panels/git.ts'
import { childEnv } from '../core/childEnv.ts'
import type { Environment } from '../core/findPrograms.ts'
import { findGit } from '../core/git.ts'
import { access, lstat, readdir } from '../core/personFiles.ts'
import { runProgram, TIMED_OUT } from '../core/runProgram.ts'
import { steadyNow } from '../core/steadyClock.ts'

// Running git

export interface GitRunOptions {
  cwd?: string
  /** `gitEnv()` when absent. */
  env?: NodeJS.ProcessEnv
  timeoutMs?: number
  /** True when each output of git restarts the timeout. */
  untilSilent?: boolean
  /** The maximum size of each output stream, in bytes. */
  maxBuffer?: number
  /** The text for git's standard input. */
  input?: string
}

export interface GitRunResult {
  /** Null when git did not start, was stopped at a limit, or was ended by a signal. */
  code: number | null
  stdout: Buffer
  stderr: string
  /** True when git was stopped at its timeout. */
  late?: true
}

const DEFAULT_TIMEOUT_MS = 30_000
const MAX_OUTPUT_BYTES = 32 * 1024 * 1024

/** Runs git and waits until it exits. Never rejects. */
export async function runGit(
  executable: string,
  args: readonly string[],
  {
    cwd,
    env = gitEnv(),
    timeoutMs = DEFAULT_TIMEOUT_MS,
    untilSilent,
    maxBuffer = MAX_OUTPUT_BYTES,
    input,
  }: GitRunOptions = {},
): Promise<GitRunResult> {
  const { code, stdout, stderr, error } = await runProgram(executable, args, {
    cwd,
    env,
    timeoutMs,
    untilSilent,
    maxBytes: maxBuffer,
    input,
  })
  return { code, stdout, stderr: stderr.toString(), ...(error === TIMED_OUT && { late: true }) }
}

/** The variables that would make git work in another repository. */
const OTHER_REPOSITORY =
  /^GIT_(?:DIR|WORK_TREE|COMMON_DIR|INDEX_FILE|OBJECT_DIRECTORY|ALTERNATE_OBJECT_DIRECTORIES|CEILING_DIRECTORIES)$/is

/** Returns an environment in which git never prompts, opens no editor and reports errors in English. */
export function gitEnv(source: Environment = process.env): NodeJS.ProcessEnv {
  return {
    ...Object.fromEntries(Object.entries(childEnv(source)).filter(([name]) => !OTHER_REPOSITORY.test(name))),
    GIT_TERMINAL_PROMPT: '0',
    GIT_PAGER: 'cat',
    GIT_EDITOR: ':',
    GIT_SEQUENCE_EDITOR: ':',
    GIT_MERGE_AUTOEDIT: 'no',
    LANGUAGE: 'C',
    LC_MESSAGES: 'C',
  }
}

// The git view's operations

const REPO_MS = 10_000
const PROBE_TIMEOUT_MS = 10_000
const READ_TIMEOUT_MS = 15_000
const STATUS_TIMEOUT_MS = 5 * 60_000
/**
 * The timeout of commands that read or write many files, run hooks or use the network. It is long because a switch that
 * is stopped halfway leaves files of one branch in another.
 */
const LONG_TIMEOUT_MS = 60 * 60_000
/**
 * The timeout of commands that wait for a server. Each output restarts it, because a server reports its progress even
 * on a slow connection.
 */
const SERVER_LIMIT = { timeoutMs: 10 * 60_000, untilSilent: true }
const MAX_WORKTREE_FOLDERS = 49

const NO_GIT = 'Git n’est pas installé sur cet ordinateur.'
const NO_REPO = 'Ce dossier n’est pas un dépôt Git.'
const NO_IGNORE_FILE = 'Git ne peut pas lire ce dossier : « .gitignore » y est un tube nommé, pas un fichier.'
const TOO_LATE = 'Git n’a pas fini à temps et a été arrêté : recommencez dans un terminal.'
const NO_FILE_CHOSEN = 'Aucun fichier choisi.'
const DETACHED = 'Aucune branche : la tête est détachée.'

/** Matches git's error when there is no repository. After any other error there is one, but git refuses to read it. */
const NO_REPO_THERE = /not a git repository \(or any|must be run in a work tree/

/**
 * Matches git's error when one file stopped the staging. Git also names a file when it can't write into the repository:
 * `CANNOT_STORE` matches that error.
 */
const FILE_REFUSED = /^fatal: (?:Unable to process path|.*: clean filter '|.* would be replaced by )/m
const CANNOT_STORE = /failed to insert into database/

/** Matches git's error when another git process has locked the index. Git changed nothing, so a retry is safe. */
const INDEX_HELD = /index\.lock': File exists/
const HELD_PAUSES_MS = [100, 300, 900]

function checkedBranch(name: unknown): string {
  const branch = validBranch(name)
  if (branch === undefined) throw new PanelError('Nom de branche invalide.')
  return branch
}

function lines(output: string): string[] {
  return output.split(/\r?\n/).filter((line) => line !== '')
}

/** Returns true when anything exists at a path, even a dangling link. */
function isTaken(path: string): Promise<boolean> {
  return lstat(path).then(
    () => true,
    () => false,
  )
}

/** Runs git in one project folder. The person must trust the folder before any call, because git runs its hooks. */
export class GitService {
  readonly #root: string
  readonly #bin: () => string | undefined
  #repo: { answer: Promise<GitRepo | undefined>; at: number } | undefined
  /**
   * The refresh of git's index before the first status. Without it, git reads every file of a copied folder for each
   * status. It runs only once, because the watcher reports it as a change, and the views then read the status again.
   */
  #refresh: Promise<unknown> | undefined

  constructor(root: string, bin: () => string | undefined = findGit) {
    this.#root = root
    this.#bin = bin
  }

  git(): string {
    const file = this.#bin()
    if (file === undefined) throw new PanelError(NO_GIT)
    return file
  }

  async run(args: readonly string[], options: GitRunOptions = {}): Promise<GitRunResult> {
    const run = () => runGit(this.git(), args, { ...options, cwd: this.#root })
    let result = await run()
    for (const pause of HELD_PAUSES_MS) {
      if (result.code === 0 || !INDEX_HELD.test(result.stderr)) break
      await setTimeout(pause)
      result = await run()
    }
    return result
  }

  /** Returns git's output. Throws a `PanelError` if git fails, with the message that `refusal` returns. */
  async ok(
    args: readonly string[],
    options: GitRunOptions = {},
    refusal: (failure: GitFailure) => string = ({ stderr }) => gitErrorMessage(stderr),
  ): Promise<string> {
    const { code, stdout, stderr, late } = await this.run(args, options)
    const output = stdout.toString()
    if (code !== 0) throw new PanelError(late ? TOO_LATE : refusal({ code, stdout: output, stderr }))
    return output
  }

  /** Returns git's output, or an empty string if git fails. */
  async #read(args: readonly string[], timeoutMs = DEFAULT_TIMEOUT_MS): Promise<string> {
    const { code, stdout } = await this.run(args, { timeoutMs })
    return code === 0 ? stdout.toString() : ''
  }

  // Reading

  /**
   * Returns the repository that contains the folder. The result is cached for a short time; `fresh` ignores the cache.
   */
  async repo(fresh = false): Promise<GitRepo | undefined> {
    // This throws if git is missing. That result is never cached, because the person may install git at any time.
    this.git()
    const known = this.#repo
    if (!fresh && known && steadyNow() - known.at < REPO_MS) return known.answer
    const answer = this.#findRepo()
    this.#repo = { answer, at: steadyNow() }
    // Errors are not cached, because the person may fix the cause in a terminal.
    answer.catch(() => {
      if (this.#repo?.answer === answer) this.#repo = undefined
    })
    return answer
  }

  /** Clears the cached result of `repo`, because the folder may have become another repository or none. */
  forgetRepo(): void {
    this.#repo = undefined
  }

  async #findRepo(): Promise<GitRepo | undefined> {
    const { code, stdout, stderr, late } = await this.run(gitArgs.revParse(), { timeoutMs: PROBE_TIMEOUT_MS })
    if (code === 0) return parseRevParse(stdout.toString())
    if (late) throw new PanelError(TOO_LATE)
    if (code === null || NO_REPO_THERE.test(stderr)) return undefined
    throw new PanelError(gitErrorMessage(stderr))
  }

  /**
   * Returns the state that the git view shows. Throws if there is a repository that git refuses to read, because "no
   * repository" would be wrong.
   */
  async state(): Promise<GitState> {
    if (this.#bin() === undefined) return { available: false }
    if (!(await this.repo())) return { available: true, repo: null }
    const [changes, remotes, merging] = await Promise.all([this.changes(), this.remotes(), this.#isMerging()])
    return changes ? { available: true, ...changes, remotes, merging } : { available: true, repo: null }
  }

  async #isMerging(): Promise<boolean> {
    return (await this.#read(gitArgs.mergeHead(), PROBE_TIMEOUT_MS)) !== ''
  }

  /**
   * Returns the branch and the changed files, or undefined without a repository. It reads less than `state`, because
   * the views call it after every change of a file.
   */
  async changes() {
    const repo = await this.repo()
    if (!repo) return undefined
    // If `.gitignore` is a named pipe, git would block until a program writes into it.
    for (const folder of new Set([repo.toplevel, this.#root])) {
      const file = await lstat(join(folder, '.gitignore')).catch(() => undefined)
      if (file?.isFIFO()) throw new PanelError(NO_IGNORE_FILE)
    }
    this.#refresh ??= this.run(gitArgs.refresh(), { timeoutMs: LONG_TIMEOUT_MS }).catch(() => {})
    await this.#refresh
    const { branch, entries } = parseStatus(await this.ok(gitArgs.status(), { timeoutMs: STATUS_TIMEOUT_MS }))
    return { repo, branch, groups: groupChanges(entries, repo.prefix) }
  }

  async #inRepo(): Promise<Extract<GitState, { repo: GitRepo }>> {
    const state = await this.state()
    if (!state.available) throw new PanelError(NO_GIT)
    if (!state.repo) throw new PanelError(NO_REPO)
    return state
  }

  async remotes(): Promise<string[]> {
    return lines(await this.#read(gitArgs.remotes(), PROBE_TIMEOUT_MS))
  }

  /** Returns a file from the last commit ("HEAD") or from the index (""), or undefined if it isn't there. */
  async blob(rev: 'HEAD' | '', path: string): Promise<Buffer | undefined> {
    const { code, stdout } = await this.run(gitArgs.blob(rev, path), { timeoutMs: READ_TIMEOUT_MS })
    return code === 0 ? stdout : undefined
  }

  async log(n = 30): Promise<GitCommit[]> {
    return parseLog(await this.#read(gitArgs.log(n), READ_TIMEOUT_MS))
  }

  async branches(): Promise<{ local: GitLocalBranch[]; remote: string[] }> {
    const [local, remote] = await Promise.all([this.#read(gitArgs.branches()), this.#read(gitArgs.remoteBranches())])
    return { local: parseBranches(local), remote: lines(remote).filter((name) => !name.endsWith('/HEAD')) }
  }

  // Changing. Paths are relative to the folder and come from the page as git listed them. They need no other check,
  // because these methods change only files that git still lists, and every name that git lists is allowed.

  /** Returns the files that still contain conflict markers. When such a file is staged, a commit takes it as it is. */
  async openConflicts(paths: readonly string[]): Promise<string[]> {
    const unmerged = (await this.#read(gitArgs.unmerged()))
      .split('\0')
      .map((line) => line.slice(line.indexOf('\t') + 1))
    const chosen = new Set(paths)
    const conflicts = [...new Set(unmerged)].filter((path) => chosen.has(path))
    const found: string[] = []
    for (const run of pathRuns(conflicts)) found.push(...(await this.#read(gitArgs.conflictMarks(run))).split('\0'))
    return found.filter((path) => path !== '')
  }

  /** Stages all files that git accepts, then throws a `PanelError` that names the others. */
  async stage(paths: readonly string[]): Promise<void> {
    const left = await this.#stage(paths, true)
    if (left.length > 0) throw new PanelError(notStaged(left))
  }

  /**
   * Stages the files and returns those that git rejected. One rejected file doesn't keep git from staging the others.
   */
  async #stage(paths: readonly string[], settlesConflicts: boolean): Promise<string[]> {
    const toStage = async (chosen: readonly string[]) => {
      const { unstaged, conflicts } = (await this.#inRepo()).groups
      return changesAt([...unstaged, ...(settlesConflicts ? conflicts : [])], chosen).map(({ path }) => path)
    }
    if (paths.length === 0) throw new PanelError(NO_FILE_CHOSEN)
    let rest = (await toStage(paths)).map((path) => path.replace(/\/$/, ''))
    // U+FFFD replaces bytes that aren't UTF-8. Git would find no file of that name and stage a deletion.
    const left = rest.filter((path) => path.includes('\ufffd'))
    const began = steadyNow()
    for (let done = false; !done; ) {
      const input = rest.map((path) => `${path}\0`).join('')
      const { code, stdout, stderr } = await this.run(gitArgs.stage(), { input, timeoutMs: LONG_TIMEOUT_MS })
      done = code === 0
      const goesOn = FILE_REFUSED.test(stderr) && !CANNOT_STORE.test(stderr) && steadyNow() - began < LONG_TIMEOUT_MS
      if (!done && !goesOn) throw new PanelError(gitErrorMessage(stderr))
      const taken = new Set(stagedPaths(stdout.toString(), rest))
      // Git stops at the first file that it rejects and then stages none. The rejected file follows the last one in
      // git's output.
      const bad = rest[rest.findLastIndex((path) => taken.has(path)) + 1]
      const refused = rest.filter((path) => !taken.has(path))
      const out = new Set(done ? refused : [bad, ...(await unreadable(this.#root, refused))])
      left.push(...rest.filter((path) => out.has(path)))
      rest = rest.filter((path) => !out.has(path))
    }
    // Only files that git still lists as unstaged are reported. The others were deleted or staged together with another
    // path, such as the files of a folder that a link has replaced.
    return left.length === 0 ? [] : toStage(left)
  }

  async unstage(paths: readonly string[]): Promise<void> {
    if (paths.length === 0) throw new PanelError(NO_FILE_CHOSEN)
    const { branch, groups } = await this.#inRepo()
    const chosen = changesAt(groups.staged, paths).map(({ path }) => path)
    // Git needs seconds for thousands of names, but only a moment for the whole folder. That would also clear the
    // conflicts, so it is only done when there are none.
    const all = chosen.length === groups.staged.length && groups.conflicts.length === 0
    if (chosen.length > 0) await this.#unstage(all ? ['.'] : chosen, branch)
  }

  async #unstage(paths: readonly string[], { oid }: GitBranchStatus): Promise<void> {
    await this.#forFiles(oid === null ? gitArgs.unstageInitial : gitArgs.unstage, paths)
  }

  /** Restores files to their content in the index. Throws without any change if that would delete something else. */
  async discard(paths: readonly string[]): Promise<void> {
    if (paths.length === 0) throw new PanelError(NO_FILE_CHOSEN)
    const { branch, groups } = await this.#inRepo()
    const chosen = new Set(paths)
    const changes = groups.unstaged.filter(({ path, status }) => chosen.has(path) && status !== '?')
    const changed = (letters: string) =>
      changes.filter(({ status }) => letters.includes(status)).map(({ path }) => path)
    if (await isPlaceTaken(this.#root, changed('DT'))) throw new PanelError(WOULD_OVERWRITE)
    // A file that is only marked to be added has no content in the index: git would empty it. It is unmarked instead.
    const marked = changed('ARC')
    if (marked.length > 0) await this.#unstage(marked, branch)
    const edited = changes.flatMap(({ path, status }) => ('ARC'.includes(status) ? [] : path))
    if (edited.length > 0) await this.#forFiles(gitArgs.discard, edited)
  }

  async #forFiles(build: (paths: readonly string[]) => string[], paths: readonly string[]): Promise<void> {
    for (const run of pathRuns(paths)) await this.ok(build(run), { timeoutMs: LONG_TIMEOUT_MS })
  }

  /**
   * Stages the given files and commits. If git rejects some of them, the others are committed before this throws. `all`
   * adds every tracked file of this folder. Git's own `--all` would also commit files outside of it and open conflicts.
   */
  async commit(message: string, all = false, paths: readonly string[] = []): Promise<void> {
    const text = message.replace(/\r\n?/g, '\n').trim()
    if (text === '') throw new PanelError('Écrivez un message de commit.')
    await this.#refuseUnseen()
    const tracked = all ? (await this.#inRepo()).groups.unstaged.filter(({ status }) => status !== '?') : []
    const chosen = [...paths, ...tracked.map(({ path }) => path)]
    const left = chosen.length > 0 ? await this.#stage(chosen, false) : []
    const { code, stdout, stderr, late } = await this.run(gitArgs.commit(), {
      input: `${text}\n`,
      timeoutMs: LONG_TIMEOUT_MS,
    })
    const refusal = late ? TOO_LATE : commitRefusal({ code, stdout: stdout.toString(), stderr })
    const outcome = code === 0 ? 'Le commit est fait.' : refusal
    if (left.length > 0) throw new PanelError(`${outcome} ${notStaged(left)}`)
    if (code !== 0) throw new PanelError(outcome)
  }

  /**
   * Throws if files outside this folder are staged: the commit would include them, but the git view doesn't show them.
   */
  async #refuseUnseen(): Promise<void> {
    const { prefix = '' } = (await this.repo()) ?? {}
    // Git can't commit only a part of a merge, and a merge starts only when nothing else is staged.
    if (prefix === '' || (await this.#isMerging())) return
    const staged = (await this.ok(gitArgs.stagedNames())).split('\0')
    const unseen = staged.filter((path) => path !== '' && !path.startsWith(prefix))
    if (unseen.length === 0) return
    throw new PanelError(
      `Le commit prendrait aussi ${toldFiles(unseen)}, hors de ce dossier : désindexez d’abord ces fichiers, ou validez depuis le dossier du dépôt.`,
    )
  }

  /** Pushes the branch to its upstream. A branch without an upstream is published under its own name. */
  async push(): Promise<void> {
    const { branch, remotes } = await this.#inRepo()
    if (branch.head === null) throw new PanelError(DETACHED)
    const remote = remotes.includes('origin') ? 'origin' : remotes[0]
    if (branch.upstream === null && remote === undefined) {
      throw new PanelError('Aucun dépôt distant : ajoutez-en un dans un terminal (git remote add).')
    }
    const publishes = branch.upstream === null
    const pushesAll = !publishes && (await this.#read(gitArgs.pushDefault())).trim() === 'matching'
    const args = publishes ? gitArgs.pushUpstream(remote ?? '', branch.head) : gitArgs.push(pushesAll)
    await this.ok(args, SERVER_LIMIT, pushRefusal)
  }

  /** Fast-forwards the branch to its upstream. Throws if the branch has commits that the upstream doesn't have. */
  async pull(): Promise<void> {
    const { head } = (await this.#inRepo()).branch
    if (head === null) throw new PanelError(DETACHED)
    // By default, git overwrites ignored files, such as `.env`.
    const options = `${(await this.#read(gitArgs.mergeOptions(head))).trim()} --no-overwrite-ignore`
    const env = { ...gitEnv(), [MERGE_OPTIONS]: options }
    await this.ok(gitArgs.pull(head, options), { env, ...SERVER_LIMIT })
  }

  async fetch(): Promise<void> {
    await this.ok(gitArgs.fetch(), SERVER_LIMIT)
  }

  async switchTo(name: unknown): Promise<void> {
    const branch = checkedBranch(name)
    await this.#refuseLosingCommits()
    await this.ok(gitArgs.switchTo(branch), { timeoutMs: LONG_TIMEOUT_MS }, switchFailure)
  }

  /** Throws if HEAD is detached and its commits are on no branch. Git would only warn, and later delete them. */
  async #refuseLosingCommits(): Promise<void> {
    if ((await this.#read(gitArgs.headBranch())) !== '') return
    if ((await this.ok(gitArgs.holdingHead(), { timeoutMs: LONG_TIMEOUT_MS })) !== '') return
    if ((await this.run(gitArgs.isFetched())).code === 0) return
    // During a rebase git itself refuses to switch, and the person can't create a branch as the message below suggests.
    const folders = lines(await this.ok(gitArgs.rebaseFolders()))
    if ((await Promise.all(folders.map((folder) => isTaken(resolve(this.#root, folder))))).includes(true)) return
    throw new PanelError('Vos derniers commits ne sont sur aucune branche : créez d’abord une branche pour les garder.')
  }

  /** Creates a branch at HEAD, switches to it, and returns its name. */
  async createBranch(name: unknown): Promise<string> {
    const branch = checkedBranch(name)
    await this.ok(gitArgs.create(branch), { timeoutMs: LONG_TIMEOUT_MS }, switchFailure)
    return branch
  }

  async init(): Promise<void> {
    await this.ok(gitArgs.init())
    // In a folder of another user, git creates the repository but refuses to read it. This reports that error.
    await this.repo(true)
  }

  /** Creates a worktree next to the repository. `folder` is the place in it that corresponds to the open folder. */
  async addWorktree(name: unknown): Promise<{ worktree: string; folder: string; branch: string }> {
    const branch = checkedBranch(name)
    const repo = await this.repo(true)
    if (!repo) throw new PanelError(NO_REPO)
    const state = await this.state()
    if (state.available && state.repo && state.branch.oid === null) {
      throw new PanelError('Faites un premier commit avant de créer un worktree.')
    }
    const worktree = await freeFolder(resolve(repo.toplevel), branch)
    const args = gitArgs.worktreeAdd(branch, worktree)
    const { code, stdout, stderr, late } = await this.run(args, { timeoutMs: LONG_TIMEOUT_MS })
    // When git prints this line, the worktree is complete. Only a hook can fail after it.
    const isMade = code === 0 || /^HEAD is now at /m.test(stdout.toString())
    if (!isMade) throw new PanelError(late ? TOO_LATE : gitErrorMessage(stderr))
    const folder = join(worktree, ...repo.prefix.split('/'))
    return { worktree, folder: (await isTaken(folder)) ? folder : worktree, branch }
  }
}

/**
 * Returns true when something else has replaced one of these files or their folders. To restore the files, git would
 * delete it, even if it is a whole repository.
 */
async function isPlaceTaken(root: string, files: readonly string[]): Promise<boolean> {
  const look = (path: string) => lstat(join(root, path)).catch(() => undefined)
  const folders = new Set<string>()
  for (const file of files) {
    for (let end = file.lastIndexOf('/'); end > 0; end = file.lastIndexOf('/', end - 1)) folders.add(file.slice(0, end))
  }
  for (const folder of folders) if ((await look(folder))?.isDirectory() === false) return true
  for (const file of files) {
    if ((await look(file))?.isDirectory() && (await holdsFiles(join(root, file)))) return true
  }
  return false
}

/** Returns the files that the application has no permission to read. */
async function unreadable(root: string, files: readonly string[]): Promise<string[]> {
  const closed = await Promise.all(
    files.map((file) =>
      access(join(root, file), constants.R_OK).then(
        () => false,
        ({ code }: NodeJS.ErrnoException) => code === 'EACCES',
      ),
    ),
  )
  return files.filter((_, at) => closed[at])
}

async function holdsFiles(folder: string): Promise<boolean> {
  for (const entry of await readdir(folder, { withFileTypes: true })) {
    if (!entry.isDirectory() || (await holdsFiles(join(folder, entry.name)))) return true
  }
  return false
}

async function freeFolder(repoRoot: string, branch: string): Promise<string> {
  const folder = join(dirname(repoRoot), worktreeDirName(basename(repoRoot), branch))
  for (let number = 1; number <= MAX_WORKTREE_FOLDERS; number++) {
    const path = number === 1 ? folder : `${folder}-${number}`
    if (!(await isTaken(path))) return path
  }
  throw new PanelError('Aucun nom de dossier libre à côté du dépôt.')
}
