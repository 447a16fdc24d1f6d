import { lstat, readdir } from 'node:fs/promises'
import { basename, dirname, join, resolve } from 'node:path'
import { PanelError } from '../../shared/panels/contract.ts'
import {
  type GitCommit,
  type GitLocalBranch,
  type GitRepo,
  type GitState,
  gitArgs,
  gitErrorMessage,
  groupChanges,
  parseBranches,
  parseLog,
  parseRevParse,
  parseStatus,
  pathRuns,
  validBranch,
  WOULD_OVERWRITE,
  worktreeDirName,
} from '../../shared/panels/git.ts'
import { childEnv } from '../core/childEnv.ts'
import type { Environment } from '../core/findPrograms.ts'
import { findGit } from '../core/git.ts'
import { runProgram } from '../core/runProgram.ts'

// Running git

export interface GitRunOptions {
  cwd?: string
  /** `gitEnv()` when absent. */
  env?: NodeJS.ProcessEnv
  timeoutMs?: number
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
}

const DEFAULT_TIMEOUT_MS = 30_000
const MAX_OUTPUT_BYTES = 32 * 1024 * 1024

/** Runs git to its end. Never rejects. */
export async function runGit(
  executable: string,
  args: readonly string[],
  { cwd, env = gitEnv(), timeoutMs = DEFAULT_TIMEOUT_MS, maxBuffer = MAX_OUTPUT_BYTES, input }: GitRunOptions = {},
): Promise<GitRunResult> {
  const { code, stdout, stderr } = await runProgram(executable, args, {
    cwd,
    env,
    timeoutMs,
    maxBytes: maxBuffer,
    input,
  })
  return { code, stdout, stderr: stderr.toString() }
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
/** Hooks run during a commit. */
const COMMIT_TIMEOUT_MS = 120_000
const REMOTE_TIMEOUT_MS = 180_000
const WORKTREE_TIMEOUT_MS = 180_000
const MAX_WORKTREE_FOLDERS = 49

const NO_REPO = 'Ce dossier n’est pas un dépôt Git.'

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

  constructor(root: string, bin: () => string | undefined = findGit) {
    this.#root = root
    this.#bin = bin
  }

  git(): string {
    const file = this.#bin()
    if (file === undefined) throw new PanelError('Git n’est pas installé sur cet ordinateur.')
    return file
  }

  async run(args: readonly string[], options: GitRunOptions = {}): Promise<GitRunResult> {
    return runGit(this.git(), args, { ...options, cwd: this.#root })
  }

  /** What git printed; a refusal when it failed. */
  async ok(args: readonly string[], options: GitRunOptions = {}): Promise<string> {
    const { code, stdout, stderr } = await this.run(args, options)
    if (code !== 0) throw new PanelError(gitErrorMessage(stderr))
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
    if (!fresh && known && Date.now() - known.at < REPO_MS) return known.answer
    const answer = this.#read(gitArgs.revParse(), PROBE_TIMEOUT_MS).then(parseRevParse)
    this.#repo = { answer, at: Date.now() }
    return answer
  }

  async state(): Promise<GitState> {
    if (this.#bin() === undefined) return { available: false }
    const repo = await this.repo()
    if (!repo) return { available: true, repo: null }
    const [status, remotes] = await Promise.all([this.ok(gitArgs.status()), this.remotes()])
    const { branch, entries } = parseStatus(status)
    return { available: true, repo, branch, groups: groupChanges(entries, repo.prefix), remotes }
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

  // Changing. Paths are relative to the folder, and checked by whoever received them.

  async stage(paths: readonly string[]): Promise<void> {
    await this.#forFiles(gitArgs.stage, paths)
  }

  async unstage(paths: readonly string[]): Promise<void> {
    const state = await this.state()
    const beforeFirstCommit = state.available && state.repo !== null && state.branch.oid === null
    await this.#forFiles(beforeFirstCommit ? gitArgs.unstageInitial : gitArgs.unstage, paths)
  }

  /** Gives the working copies back what the index holds. Nothing else is lost for it, or nothing happens. */
  async discard(paths: readonly string[]): Promise<void> {
    const state = await this.state()
    const chosen = new Set(paths)
    const changes = (state.available && state.repo ? state.groups.unstaged : []).filter(({ path }) => chosen.has(path))
    const changed = (letters: string) =>
      changes.filter(({ status }) => letters.includes(status)).map(({ path }) => path)
    if (await isPlaceTaken(this.#root, changed('DT'))) throw new PanelError(WOULD_OVERWRITE)
    // Of a file that is only marked as one to add, the index holds nothing: git would empty it. It stays, unmarked.
    const marked = changed('ARC')
    if (marked.length > 0) await this.unstage(marked)
    for (const path of marked) chosen.delete(path)
    if (chosen.size > 0 || marked.length === 0) await this.#forFiles(gitArgs.discard, [...chosen])
  }

  async #forFiles(build: (paths: readonly string[]) => string[], paths: readonly string[]): Promise<void> {
    if (paths.length === 0) throw new PanelError('Aucun fichier choisi.')
    for (const run of pathRuns(paths)) await this.ok(build(run))
  }

  async commit(message: string, all = false): Promise<void> {
    const text = message.replace(/\r\n?/g, '\n').trim()
    if (text === '') throw new PanelError('Écrivez un message de commit.')
    const { code, stdout, stderr } = await this.run(gitArgs.commit(all), {
      input: `${text}\n`,
      timeoutMs: COMMIT_TIMEOUT_MS,
    })
    // That there is nothing to commit is not an error to git: it says so in its ordinary output.
    if (code !== 0) throw new PanelError(gitErrorMessage(`${stdout}\n${stderr}`))
  }

  /** Sends the branch to its upstream; one without an upstream is published under its own name. */
  async push(): Promise<void> {
    const state = await this.state()
    if (!state.available || !state.repo) throw new PanelError(NO_REPO)
    const { branch, remotes } = state
    if (branch.head === null) throw new PanelError('Aucune branche : la tête est détachée.')
    const remote = remotes.includes('origin') ? 'origin' : remotes[0]
    if (branch.upstream === null && remote === undefined) {
      throw new PanelError('Aucun dépôt distant : ajoutez-en un dans un terminal (git remote add).')
    }
    const args = branch.upstream === null ? gitArgs.pushUpstream(remote ?? '', branch.head) : gitArgs.push()
    await this.ok(args, { timeoutMs: REMOTE_TIMEOUT_MS })
  }

  async pull(): Promise<void> {
    await this.ok(gitArgs.pull(), { timeoutMs: REMOTE_TIMEOUT_MS })
  }

  async fetch(): Promise<void> {
    await this.ok(gitArgs.fetch(), { timeoutMs: REMOTE_TIMEOUT_MS })
  }

  async switchTo(name: unknown): Promise<void> {
    await this.ok(gitArgs.switchTo(checkedBranch(name)))
  }

  /** Creates the branch where HEAD is, switches to it, and answers the name it got. */
  async createBranch(name: unknown): Promise<string> {
    const branch = checkedBranch(name)
    await this.ok(gitArgs.create(branch))
    return branch
  }

  async init(): Promise<void> {
    await this.ok(gitArgs.init())
    this.#repo = undefined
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
    await this.ok(gitArgs.worktreeAdd(branch, worktree), { timeoutMs: WORKTREE_TIMEOUT_MS })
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
