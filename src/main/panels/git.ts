import { constants } from 'node:fs/promises'
import { basename, dirname, join, resolve } from 'node:path'
import { setTimeout } from 'node:timers/promises'
import { PanelError } from '../../shared/panels/contract.ts'
import {
  changesAt,
  commitRefusal,
  type GitBranchStatus,
  type GitCommit,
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
import { runProgram } from '../core/runProgram.ts'
import { steadyNow } from '../core/steadyClock.ts'

// Running git

export interface GitRunOptions {
  cwd?: string
  /** `gitEnv()` when absent. */
  env?: NodeJS.ProcessEnv
  timeoutMs?: number
  /** The time counts from git's last output. */
  untilSilent?: boolean
  /** How many bytes it may write to each of its streams. */
  maxBuffer?: number
  /** Written to its standard input. */
  input?: string
}

export interface GitRunResult {
  /** Null when git did not start, was stopped at a limit, or ended by a signal. */
  code: number | null
  stdout: Buffer
  stderr: string
  /** It was stopped at its time limit. */
  late?: true
}

const DEFAULT_TIMEOUT_MS = 30_000
const MAX_OUTPUT_BYTES = 32 * 1024 * 1024

/** Runs git to its end. Never rejects. */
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
  const began = steadyNow()
  const { code, stdout, stderr } = await runProgram(executable, args, {
    cwd,
    env,
    timeoutMs,
    untilSilent,
    maxBytes: maxBuffer,
    input,
  })
  const late = code === null && steadyNow() - began >= timeoutMs
  return { code, stdout, stderr: stderr.toString(), ...(late && { late }) }
}

/** These name another repository than the one that git shall work in. */
const OTHER_REPOSITORY =
  /^GIT_(?:DIR|WORK_TREE|COMMON_DIR|INDEX_FILE|OBJECT_DIRECTORY|ALTERNATE_OBJECT_DIRECTORIES|CEILING_DIRECTORIES)$/is

/** The environment in which git asks nobody, opens no editor, and complains in English. */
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
 * For every command that reads or writes many files, runs hooks or uses the network. A switch that is stopped half way
 * leaves files of one branch in another.
 */
const LONG_TIMEOUT_MS = 60 * 60_000
/** A server that is still there tells how far it is, however slow the line. */
const SERVER_LIMIT = { timeoutMs: 10 * 60_000, untilSilent: true }
/** After a status that took longer, git refreshes its index. */
const SLOW_STATUS_MS = 1000
const MAX_WORKTREE_FOLDERS = 49

const NO_GIT = 'Git n’est pas installé sur cet ordinateur.'
const NO_REPO = 'Ce dossier n’est pas un dépôt Git.'
const NO_IGNORE_FILE = 'Git ne peut pas lire ce dossier : « .gitignore » y est un tube nommé, pas un fichier.'
const TOO_LATE = 'Git n’a pas fini à temps et a été arrêté : recommencez dans un terminal.'
const NO_FILE_CHOSEN = 'Aucun fichier choisi.'
const DETACHED = 'Aucune branche : la tête est détachée.'

/** How git says that there is no repository. Whatever else it says of one, there is one that it refuses. */
const NO_REPO_THERE = /not a git repository \(or any|must be run in a work tree/

/** Git gave up staging because of one file. When it cannot write into the repository, it names a file as well. */
const FILE_REFUSED = /^fatal: (?:Unable to process path|.*: clean filter '|.* would be replaced by )/m
const CANNOT_STORE = /failed to insert into database/

/** Another program's git holds the index for a moment; nothing was done yet. */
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

/** Whether anything is there, a link to nowhere included. */
function isTaken(path: string): Promise<boolean> {
  return lstat(path).then(
    () => true,
    () => false,
  )
}

/** Git in one project folder. Whoever calls it has made sure that the person trusts the folder: git runs its hooks. */
export class GitService {
  readonly #root: string
  readonly #bin: () => string | undefined
  #repo: { answer: Promise<GitRepo | undefined>; at: number } | undefined
  /** In a copied folder git reads every file at each status, until it may store that they are unchanged. */
  #isStale = true
  #refresh: Promise<unknown> | undefined

  constructor(root: string, bin: () => string | undefined = findGit) {
    this.#root = root
    this.#bin = bin
  }

  get installed(): boolean {
    return this.#bin() !== undefined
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

  /** What git printed; a refusal when it failed. */
  async ok(args: readonly string[], options: GitRunOptions = {}): Promise<string> {
    const { code, stdout, stderr, late } = await this.run(args, options)
    if (code !== 0) throw new PanelError(late ? TOO_LATE : gitErrorMessage(stderr))
    return stdout.toString()
  }

  /** What git printed; nothing when it failed. */
  async #read(args: readonly string[], timeoutMs = DEFAULT_TIMEOUT_MS): Promise<string> {
    const { code, stdout } = await this.run(args, { timeoutMs })
    return code === 0 ? stdout.toString() : ''
  }

  // Reading

  /** The repository that the folder lies in; `fresh` when a few seconds ago is not good enough. */
  async repo(fresh = false): Promise<GitRepo | undefined> {
    // Before anything is kept: git may be installed a moment from now.
    this.git()
    const known = this.#repo
    if (!fresh && known && steadyNow() - known.at < REPO_MS) return known.answer
    const answer = this.#findRepo()
    this.#repo = { answer, at: steadyNow() }
    // The person may settle in a terminal what git complains about.
    answer.catch(() => {
      if (this.#repo?.answer === answer) this.#repo = undefined
    })
    return answer
  }

  async #findRepo(): Promise<GitRepo | undefined> {
    const { code, stdout, stderr, late } = await this.run(gitArgs.revParse(), { timeoutMs: PROBE_TIMEOUT_MS })
    if (code === 0) return parseRevParse(stdout.toString())
    if (late) throw new PanelError(TOO_LATE)
    if (code === null || NO_REPO_THERE.test(stderr)) return undefined
    throw new PanelError(gitErrorMessage(stderr))
  }

  /** Refused when there is a repository that git won't read: that is not the same as none. */
  async state(): Promise<GitState> {
    if (!this.installed) return { available: false }
    if (!(await this.repo())) return { available: true, repo: null }
    const [changes, remotes, merging] = await Promise.all([this.changes(), this.remotes(), this.#isMerging()])
    return changes ? { available: true, ...changes, remotes, merging } : { available: true, repo: null }
  }

  async #isMerging(): Promise<boolean> {
    return (await this.#read(gitArgs.mergeHead(), PROBE_TIMEOUT_MS)) !== ''
  }

  /** Only what differs from the last commit, for those who ask at every change of a file. Nothing without a repository. */
  async changes() {
    const repo = await this.repo()
    if (!repo) return undefined
    // Git would wait until something writes into the pipe.
    for (const folder of new Set([repo.toplevel, this.#root])) {
      const file = await lstat(join(folder, '.gitignore')).catch(() => undefined)
      if (file?.isFIFO()) throw new PanelError(NO_IGNORE_FILE)
    }
    const refreshes = this.#isStale
    if (refreshes) await this.#refreshIndex()
    const began = steadyNow()
    const { branch, entries } = parseStatus(await this.ok(gitArgs.status(), { timeoutMs: STATUS_TIMEOUT_MS }))
    // Where even a fresh index is slow, every second status does without.
    if (!refreshes) this.#isStale = steadyNow() - began > SLOW_STATUS_MS
    return { repo, branch, groups: groupChanges(entries, repo.prefix) }
  }

  /** Once for all views that look at the same time. */
  #refreshIndex(): Promise<unknown> {
    this.#refresh ??= this.run(gitArgs.refresh(), { timeoutMs: LONG_TIMEOUT_MS }).finally(() => {
      this.#isStale = false
      this.#refresh = undefined
    })
    return this.#refresh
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

  /** The file in the last commit ("HEAD") or in the index (""), if it is there. */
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

  // Changing. Paths are relative to the folder. They are taken unchecked, as git showed them: whatever it does not show
  // there is left alone, and no name that it shows is refused.

  /** Those of the files in conflict that still show both sides. Once such a file is staged, a commit takes it as it is. */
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

  /** Stages what git can take of these files, then refuses with the names of the others. */
  async stage(paths: readonly string[]): Promise<void> {
    const left = await this.#stage(paths, true)
    if (left.length > 0) throw new PanelError(notStaged(left))
  }

  /** Answers the files that git could not take: one that it cannot read, say, holds up no other. */
  async #stage(paths: readonly string[], settlesConflicts: boolean): Promise<string[]> {
    const toStage = async (chosen: readonly string[]) => {
      const { unstaged, conflicts } = (await this.#inRepo()).groups
      return changesAt([...unstaged, ...(settlesConflicts ? conflicts : [])], chosen).map(({ path }) => path)
    }
    if (paths.length === 0) throw new PanelError(NO_FILE_CHOSEN)
    let rest = (await toStage(paths)).map((path) => path.replace(/\/$/, ''))
    // With this character in place of bytes that are no text, a name leads nowhere: git takes that for a deletion.
    const left = rest.filter((path) => path.includes('\ufffd'))
    const began = steadyNow()
    for (let done = false; !done; ) {
      const input = rest.map((path) => `${path}\0`).join('')
      const { code, stdout, stderr } = await this.run(gitArgs.stage(), { input, timeoutMs: LONG_TIMEOUT_MS })
      done = code === 0
      const goesOn = FILE_REFUSED.test(stderr) && !CANNOT_STORE.test(stderr) && steadyNow() - began < LONG_TIMEOUT_MS
      if (!done && !goesOn) throw new PanelError(gitErrorMessage(stderr))
      const taken = new Set(stagedPaths(stdout.toString(), rest))
      // One file makes git give up, and then it has staged none: the one behind the last that it took.
      const bad = rest[rest.findLastIndex((path) => taken.has(path)) + 1]
      const refused = rest.filter((path) => !taken.has(path))
      const out = new Set(done ? refused : [bad, ...(await unreadable(this.#root, refused))])
      left.push(...rest.filter((path) => out.has(path)))
      rest = rest.filter((path) => !out.has(path))
    }
    // Some of them are gone, or went with others, such as the files of a folder whose place a link took.
    return left.length === 0 ? [] : toStage(left)
  }

  async unstage(paths: readonly string[]): Promise<void> {
    if (paths.length === 0) throw new PanelError(NO_FILE_CHOSEN)
    const { branch, groups } = await this.#inRepo()
    const chosen = changesAt(groups.staged, paths).map(({ path }) => path)
    // Git takes seconds for thousands of names, and a moment for the folder. That would settle conflicts, though.
    const all = chosen.length === groups.staged.length && groups.conflicts.length === 0
    if (chosen.length > 0) await this.#unstage(all ? ['.'] : chosen, branch)
  }

  async #unstage(paths: readonly string[], { oid }: GitBranchStatus): Promise<void> {
    await this.#forFiles(oid === null ? gitArgs.unstageInitial : gitArgs.unstage, paths)
  }

  /** Gives the working copies back what the index holds. Nothing else is lost for it, or nothing happens. */
  async discard(paths: readonly string[]): Promise<void> {
    if (paths.length === 0) throw new PanelError(NO_FILE_CHOSEN)
    const { branch, groups } = await this.#inRepo()
    const chosen = new Set(paths)
    const changes = groups.unstaged.filter(({ path, status }) => chosen.has(path) && status !== '?')
    const changed = (letters: string) =>
      changes.filter(({ status }) => letters.includes(status)).map(({ path }) => path)
    if (await isPlaceTaken(this.#root, changed('DT'))) throw new PanelError(WOULD_OVERWRITE)
    // Of a file that is only marked as one to add, the index holds nothing: git would empty it. It stays, unmarked.
    const marked = changed('ARC')
    if (marked.length > 0) await this.#unstage(marked, branch)
    const edited = changes.flatMap(({ path, status }) => ('ARC'.includes(status) ? [] : path))
    if (edited.length > 0) await this.#forFiles(gitArgs.discard, edited)
  }

  async #forFiles(build: (paths: readonly string[]) => string[], paths: readonly string[]): Promise<void> {
    for (const run of pathRuns(paths)) await this.ok(build(run), { timeoutMs: LONG_TIMEOUT_MS })
  }

  /** Stages these files first, if any. Those that git cannot take are told once the others are committed. */
  async commit(message: string, all = false, paths: readonly string[] = []): Promise<void> {
    const text = message.replace(/\r\n?/g, '\n').trim()
    if (text === '') throw new PanelError('Écrivez un message de commit.')
    await this.#refuseUnseen()
    const left = paths.length > 0 ? await this.#stage(paths, false) : []
    const { code, stdout, stderr, late } = await this.run(gitArgs.commit(all), {
      input: `${text}\n`,
      timeoutMs: LONG_TIMEOUT_MS,
    })
    const refusal = late ? TOO_LATE : commitRefusal({ code, stdout: stdout.toString(), stderr })
    const outcome = code === 0 ? 'Le commit est fait.' : refusal
    if (left.length > 0) throw new PanelError(`${outcome} ${notStaged(left)}`)
    if (code !== 0) throw new PanelError(outcome)
  }

  /** A commit takes all that is staged: in a folder of the repository, also what the person does not see there. */
  async #refuseUnseen(): Promise<void> {
    const { prefix = '' } = (await this.repo()) ?? {}
    // What a merge brings can't be committed by halves, and it began with nothing else staged.
    if (prefix === '' || (await this.#isMerging())) return
    const staged = (await this.ok(gitArgs.stagedNames())).split('\0')
    const unseen = staged.filter((path) => path !== '' && !path.startsWith(prefix))
    if (unseen.length === 0) return
    throw new PanelError(
      `Le commit prendrait aussi ${toldFiles(unseen)}, hors de ce dossier : désindexez d’abord ces fichiers, ou validez depuis le dossier du dépôt.`,
    )
  }

  /** Sends the branch to its upstream; one without an upstream is published under its own name. */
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
    const { code, stdout, stderr, late } = await this.run(args, { timeoutMs: LONG_TIMEOUT_MS })
    if (code !== 0) throw new PanelError(late ? TOO_LATE : pushRefusal({ code, stdout: stdout.toString(), stderr }))
  }

  /** Takes the upstream's commits when none of the person's own stand against them. */
  async pull(): Promise<void> {
    const { head } = (await this.#inRepo()).branch
    if (head === null) throw new PanelError(DETACHED)
    // By itself git overwrites files that it ignores, such as an `.env`.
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
    await this.#switch(gitArgs.switchTo(branch))
  }

  async #switch(args: readonly string[]): Promise<void> {
    const { code, stderr, late } = await this.run(args, { timeoutMs: LONG_TIMEOUT_MS })
    if (code !== 0) throw new PanelError(late ? TOO_LATE : switchFailure(stderr))
  }

  /** On leaving a detached HEAD, git gives up commits that are on no branch, and says so in a warning only. */
  async #refuseLosingCommits(): Promise<void> {
    if ((await this.#read(gitArgs.headBranch())) !== '') return
    if ((await this.ok(gitArgs.holdingHead(), { timeoutMs: LONG_TIMEOUT_MS })) !== '') return
    // During a rebase git itself refuses, and a branch can't be created either.
    const folders = lines(await this.ok(gitArgs.rebaseFolders()))
    if ((await Promise.all(folders.map((folder) => isTaken(resolve(this.#root, folder))))).includes(true)) return
    throw new PanelError('Vos derniers commits ne sont sur aucune branche : créez d’abord une branche pour les garder.')
  }

  /** Creates the branch where HEAD is, switches to it, and answers the name it got. */
  async createBranch(name: unknown): Promise<string> {
    const branch = checkedBranch(name)
    await this.#switch(gitArgs.create(branch))
    return branch
  }

  async init(): Promise<void> {
    await this.ok(gitArgs.init())
    // Where the disk says that the folder is another person's, git makes a repository and then refuses to read it.
    await this.repo(true)
  }

  /** Creates a worktree beside the repository. `folder` is the place in it that corresponds to the open folder. */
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
    // After this line only a hook can fail, and the worktree stays.
    const isMade = code === 0 || /^HEAD is now at /m.test(stdout.toString())
    if (!isMade) throw new PanelError(late ? TOO_LATE : gitErrorMessage(stderr))
    const folder = join(worktree, ...repo.prefix.split('/'))
    return { worktree, folder: (await isTaken(folder)) ? folder : worktree, branch }
  }
}

/**
 * Whether something else stands where these files were, or their folders: git would delete it to put them back, be it
 * a whole repository.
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

/** Those of the files that the system lets nobody read in the person's name. */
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
