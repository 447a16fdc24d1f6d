import { clamp } from '../core/payload.ts'
import { stripAnsi } from './readers.ts'

interface GitStatusEntry {
  /** From the root of the repository. */
  path: string
  /** The old path of a rename or copy. */
  orig?: string
  /** Git's letters for the index and for the working tree: "." for no change, "?" on both sides for an untracked file. */
  x: string
  y: string
  kind: 'untracked' | 'changed' | 'renamed' | 'unmerged'
  submodule?: true
}

export interface GitBranchStatus {
  /** Null when HEAD is detached. */
  head: string | null
  /** Null before the first commit. */
  oid: string | null
  upstream: string | null
  ahead: number
  behind: number
}

/** A line of the git view. */
export interface GitChange {
  /** From the open folder. */
  path: string
  status: string
  orig?: string
  /** A repository of its own, of which this one holds no more than the commit. */
  submodule?: true
}

export interface GitChanges {
  staged: GitChange[]
  unstaged: GitChange[]
  conflicts: GitChange[]
}

export interface GitCommit {
  sha: string
  short: string
  author: string
  /** In seconds; 0 when git gives none. */
  time: number
  subject: string
}

export interface GitLocalBranch {
  name: string
  upstream: string | null
  current: boolean
  /** When its last commit was made, in seconds; 0 when git gives none. */
  time: number
}

export interface GitRepo {
  /** The root of the working tree, as git writes it. */
  toplevel: string
  /** Where the open folder lies in it, ending with "/"; empty at the root. */
  prefix: string
}

export type GitState =
  | { available: false }
  | { available: true; repo: null }
  | {
      available: true
      repo: GitRepo
      branch: GitBranchStatus
      groups: GitChanges
      remotes: string[]
      /** A merge waits for its commit, be there anything left to change or not. */
      merging: boolean
    }

// Command lines

const GIT_BASE_ARGS: readonly string[] = [
  '--literal-pathspecs',
  ...['core.quotepath=false', 'core.fsmonitor=false', 'color.ui=false', 'core.pager=cat', 'diff.external='].flatMap(
    (setting) => ['-c', setting],
  ),
]

function readOnly(...args: string[]): string[] {
  return ['--no-optional-locks', ...GIT_BASE_ARGS, ...args]
}

function writing(...args: string[]): string[] {
  return [...GIT_BASE_ARGS, ...args]
}

function files(paths: readonly string[]): string[] {
  if (paths.length === 0 || paths.includes('')) throw new Error('chemins invalides')
  return ['--', ...paths]
}

function sound(name: string | undefined): string {
  if (!name) throw new Error('nom invalide')
  return name
}

const MAX_COMMITS = 200

/** The variable that tells a pull its options of merging. */
export const MERGE_OPTIONS = 'KIVO_MERGE_OPTIONS'

function mergeOptionsOf(branch: string): string {
  return `branch.${sound(validBranch(branch))}.mergeOptions`
}

/** The arguments of every git command that the git view runs. Paths are relative to the open folder. */
export const gitArgs = {
  revParse: () => readOnly('rev-parse', '--is-inside-work-tree', '--show-toplevel', '--show-prefix'),
  status: () =>
    readOnly(
      ...['status', '--porcelain=v2', '--branch', '-z', '--untracked-files=all', '--ignore-submodules=dirty'],
      ...['--', '.'],
    ),
  /**
   * Has git store which files it found unchanged. It locks the index only after it has read the files, and without a look
   * at untracked files it lets go of it at once.
   */
  refresh: () =>
    writing(
      ...['status', '--porcelain', '--no-renames', '--untracked-files=no', '--ignore-submodules=all'],
      ...['--', '.'],
    ),
  /** Prints nothing when HEAD is detached. */
  headBranch: () => readOnly('symbolic-ref', '--quiet', 'HEAD'),
  mergeHead: () => readOnly('rev-parse', '--quiet', '--verify', 'MERGE_HEAD'),
  /** What the next commit would take, in the whole repository. A file that moved has its new name only. */
  stagedNames: () =>
    readOnly(
      ...['-c', 'diff.relative=false', 'diff', '--cached', '--name-only', '-z', '--find-renames'],
      '--ignore-submodules=dirty',
    ),
  /** The file in the last commit ("HEAD") or in the index (""). */
  blob: (rev: 'HEAD' | '', path: string) => readOnly('cat-file', 'blob', `${rev}:./${path}`),
  // Git's own short names change when a tag or a remote has the same name, and then name no branch to switch to.
  branches: () =>
    readOnly(
      'for-each-ref',
      '--format=%(refname:lstrip=2)%00%(upstream:short)%00%(HEAD)%00%(committerdate:unix)',
      'refs/heads',
    ),
  remoteBranches: () => readOnly('for-each-ref', '--format=%(refname:lstrip=2)', 'refs/remotes'),
  remotes: () => readOnly('remote'),
  log: (n: number) =>
    readOnly(
      ...['log', `-n${clamp(Math.trunc(n) || 1, 1, MAX_COMMITS)}`, '--no-show-signature'],
      ...['--format=%H%x1f%h%x1f%an%x1f%at%x1f%s%x1e', '--'],
    ),

  /** The paths come through standard input, each ended by a NUL; git takes all or none, and writes down how far it came. */
  stage: () => writing('update-index', '--verbose', '--add', '--remove', '--replace', '-z', '--stdin'),
  unstage: (paths: readonly string[]) => writing('restore', '--staged', ...files(paths)),
  /** Before the first commit. Forced, since git refuses files that were edited after staging; it leaves them on disk. */
  unstageInitial: (paths: readonly string[]) => writing('rm', '--cached', '-r', '-q', '-f', ...files(paths)),
  discard: (paths: readonly string[]) => writing('restore', '--worktree', ...files(paths)),
  /** The message comes through standard input. */
  commit: (all: boolean) => writing('commit', ...(all ? ['--all'] : []), '-F', '-'),
  pushDefault: () => readOnly('config', 'push.default'),
  /** Some people have git send every branch that the remote knows: the person was asked for this one only. */
  push: (sendsAll = false) => writing(...(sendsAll ? ['-c', 'push.default=current'] : []), 'push'),
  /** With full names: a branch called "+main" would else overwrite the remote's "main". */
  pushUpstream: (remote: string, branch: string) => {
    const ref = `refs/heads/${sound(validBranch(branch))}`
    return writing('push', '--set-upstream', sound(validRemote(remote)), `${ref}:${ref}`)
  },
  mergeOptions: (branch: string) => readOnly('config', mergeOptionsOf(branch)),
  /** Git takes options of merging from the branch's settings only; they stand in the environment, too, by that name. */
  pull: (branch: string, mergeOptions: string) => {
    const setting = mergeOptionsOf(branch)
    // "-c" ends the name of a setting at its first "=". The other form ends it at its last, but older versions lack it.
    const option = branch.includes('=')
      ? [`--config-env=${setting}=${MERGE_OPTIONS}`]
      : ['-c', `${setting}=${mergeOptions}`]
    return writing(...option, 'pull', '--ff-only', '--progress')
  },
  fetch: () => writing('fetch', '--prune', '--progress'),
  /** Where git keeps the state of a rebase, relative to the open folder. */
  rebaseFolders: () => readOnly('rev-parse', '--git-path', 'rebase-merge', '--git-path', 'rebase-apply'),
  /** A branch or tag that contains the current commit, if there is one. */
  holdingHead: () =>
    readOnly('for-each-ref', '--count=1', '--contains=HEAD', 'refs/heads', 'refs/remotes', 'refs/tags'),
  /** The files in conflict, several times each. */
  unmerged: () => readOnly('ls-files', '--unmerged', '-z'),
  /** Those of the files that still show both sides of a conflict. */
  conflictMarks: (paths: readonly string[]) =>
    readOnly(
      ...['-c', 'grep.fullName=false', 'grep', '--no-recurse-submodules', '-lzI'],
      ...['-e', '^<<<<<<< ', '-e', '^>>>>>>> ', ...files(paths)],
    ),
  switchTo: (branch: string) => writing('switch', '--no-overwrite-ignore', sound(validBranch(branch))),
  create: (branch: string) => writing('switch', '-c', sound(validBranch(branch))),
  init: () => writing('init'),
  worktreeAdd: (branch: string, folder: string) =>
    writing('worktree', 'add', '-b', sound(validBranch(branch)), sound(folder.startsWith('-') ? undefined : folder)),
}

/** Windows takes 32,767 characters in all. */
const MAX_PATHS_LENGTH = 24_000

/** The paths in the same order, in lists that each fit a command line. */
export function pathRuns(paths: readonly string[]): string[][] {
  const runs: string[][] = []
  let room = 0
  for (const path of paths) {
    // A space before it, and quotes around it.
    const length = path.length + 3
    room -= length
    const last = runs.at(-1)
    if (last && room >= 0) {
      last.push(path)
    } else {
      runs.push([path])
      room = MAX_PATHS_LENGTH - length
    }
  }
  return runs
}

/** Those of the paths that git says it staged: it writes a line for each, in the order in which it got them. */
export function stagedPaths(output: string, paths: readonly string[]): string[] {
  let at = 0
  return paths.filter((path) => {
    const line = `add '${path}'\n`
    if (!output.startsWith(line, at)) return false
    at += line.length
    return true
  })
}

/** The changes at these paths, or below them. */
export function changesAt(changes: readonly GitChange[], paths: readonly string[]): GitChange[] {
  // Git ends the name of a repository inside this one with "/".
  const chosen = new Set(paths.map((path) => path.replace(/\/$/, '')))
  return changes.filter(({ path }) => {
    for (let end = path.length; end > 0; end = path.lastIndexOf('/', end - 1)) {
      if (chosen.has(path.slice(0, end))) return true
    }
    return false
  })
}

const MAX_TOLD_FILES = 3

/** The first of these files by name, and how many more there are. */
export function toldFiles(paths: readonly string[]): string {
  const more = paths.length - MAX_TOLD_FILES
  const names = paths.slice(0, MAX_TOLD_FILES).map((path) => `« ${path} »`)
  return `${names.join(', ')}${more > 0 ? ` et ${more} de plus` : ''}`
}

/** Tells which files stayed out of the index. */
export function notStaged(paths: readonly string[]): string {
  return `Git n’a pas pu indexer ${toldFiles(paths)}.`
}

// Names

const MAX_BRANCH_LENGTH = 200
const NOT_IN_BRANCH = /[\0- \x7f~^:?*[\\]|\.\.|@\{|\/\/|^[-/]|(?:[/.]|\.lock)$|(?:^|\/)\.|^(?:@|HEAD)$/

/** The trimmed name, if git can call a branch so and cannot take it for anything else. */
export function validBranch(name: unknown): string | undefined {
  if (typeof name !== 'string') return undefined
  const branch = name.trim()
  return branch === '' || branch.length > MAX_BRANCH_LENGTH || NOT_IN_BRANCH.test(branch) ? undefined : branch
}

export function validRemote(name: unknown): string | undefined {
  return typeof name === 'string' && /^\w[\w.-]{0,99}$/.test(name) ? name : undefined
}

/** The branch of a new worktree: the one wanted, or one named after the time when none is. */
export function worktreeBranchName(wanted: unknown, now: Date): string | undefined {
  if (typeof wanted === 'string' && wanted.trim() !== '') return validBranch(wanted.trim().replace(/\s+/g, '-'))
  const two = (value: number) => String(value).padStart(2, '0')
  const date = `${now.getFullYear()}${two(now.getMonth() + 1)}${two(now.getDate())}`
  return `kivo/session-${date}-${two(now.getHours())}${two(now.getMinutes())}`
}

/** The folder of a new worktree, beside the repository's. */
export function worktreeDirName(repoFolder: string, branch: string): string {
  const slug = branch
    .replace(/^kivo\//, '')
    .replace(/[^\p{L}\p{M}\p{N}_.-]+/gu, '-')
    .replace(/^-+|-+$/g, '')
    .slice(0, 60)
  const base = repoFolder.replace(/[^\p{L}\p{M}\p{N}_. -]+/gu, '-').trim()
  return `${base || 'projet'}-${slug || 'session'}`
}

// What git prints

/** The first n - 1 fields of a record, and the path behind them, which may hold spaces. */
function splitFields(record: string, n: number): string[] | undefined {
  const fields: string[] = []
  let start = 0
  while (fields.length < n - 1) {
    const end = record.indexOf(' ', start)
    if (end < 0) return undefined
    fields.push(record.slice(start, end))
    start = end + 1
  }
  if (start === record.length) return undefined
  fields.push(record.slice(start))
  return fields
}

/** The kinds of records with a state, by their first character, with the number of fields including the path. */
const RECORDS: Readonly<Record<string, { kind: GitStatusEntry['kind']; fields: number }>> = {
  1: { kind: 'changed', fields: 9 },
  2: { kind: 'renamed', fields: 10 },
  u: { kind: 'unmerged', fields: 11 },
}

export function parseStatus(output: string): { branch: GitBranchStatus; entries: GitStatusEntry[] } {
  const branch: GitBranchStatus = { head: null, oid: null, upstream: null, ahead: 0, behind: 0 }
  const entries: GitStatusEntry[] = []
  const records = output.split('\0').filter((record) => record !== '')
  for (let at = 0; at < records.length; at++) {
    const record = records[at] ?? ''
    if (record.startsWith('# ')) {
      readHeader(branch, record)
      continue
    }
    const type = record.charAt(0)
    if (type === '?') {
      const path = record.slice(2)
      if (path) entries.push({ path, x: '?', y: '?', kind: 'untracked' })
      continue
    }
    const known = RECORDS[type]
    if (!known) continue
    // The old path is a record of its own: left standing, it would be read as the next entry.
    const orig = known.kind === 'renamed' ? records[++at] : undefined
    const fields = splitFields(record, known.fields)
    const path = fields?.at(-1)
    if (!path) continue
    const letters = fields?.[1] ?? ''
    entries.push({
      path,
      x: letters.charAt(0),
      y: letters.charAt(1),
      kind: known.kind,
      ...(orig ? { orig } : {}),
      ...(fields?.[2]?.startsWith('S') && { submodule: true }),
    })
  }
  return { branch, entries }
}

function readHeader(branch: GitBranchStatus, record: string): void {
  const [, key, ...words] = record.split(' ')
  const value = words.join(' ')
  if (key === 'branch.oid') branch.oid = value === '(initial)' ? null : value
  if (key === 'branch.head') branch.head = value === '(detached)' ? null : value
  if (key === 'branch.upstream') branch.upstream = value || null
  const counts = key === 'branch.ab' && /^\+(\d+) -(\d+)$/.exec(value)
  if (counts) {
    branch.ahead = Number(counts[1])
    branch.behind = Number(counts[2])
  }
}

/** The changes of the open folder, which lies at the prefix in the repository. */
export function groupChanges(entries: readonly GitStatusEntry[], prefix: string): GitChanges {
  const start = prefix === '' || prefix.endsWith('/') ? prefix : `${prefix}/`
  const inFolder = (path = '') =>
    path.length > start.length && path.startsWith(start) ? path.slice(start.length) : undefined
  const changes: GitChanges = { staged: [], unstaged: [], conflicts: [] }
  for (const { path: full, orig: fullOrig, x, y, kind, submodule } of entries) {
    const path = inFolder(full)
    if (path === undefined) continue
    if (kind === 'unmerged') {
      changes.conflicts.push({ path, status: 'U' })
    } else if (kind === 'untracked') {
      changes.unstaged.push({ path, status: '?' })
    } else {
      const orig = inFolder(fullOrig)
      const kept = submodule ? { submodule } : {}
      if (x !== '.') changes.staged.push({ path, status: x, ...(orig === undefined ? {} : { orig }), ...kept })
      if (y !== '.') changes.unstaged.push({ path, status: y, ...kept })
    }
  }
  const { compare } = new Intl.Collator()
  for (const list of Object.values(changes)) list.sort((a: GitChange, b: GitChange) => compare(a.path, b.path))
  return changes
}

export function parseLog(output: string): GitCommit[] {
  return output
    .split('\x1e')
    .map((record) => {
      const [sha = '', short = '', author = '', time = '', subject = ''] = record.replace(/^\n+/, '').split('\x1f')
      return { sha, short, author, time: Number(time) || 0, subject: subject.trim() }
    })
    .filter(({ sha }) => /^[0-9a-f]{7,64}$/.test(sha))
}

/** The local branches: the current one, then the newest first. */
export function parseBranches(output: string): GitLocalBranch[] {
  return output
    .split('\n')
    .map((line) => {
      const [name = '', upstream = '', mark = '', time = ''] = line.split('\0')
      return { name, upstream: upstream || null, current: mark === '*', time: Number(time) || 0 }
    })
    .filter(({ name }) => name !== '')
    .sort((a, b) => Number(b.current) - Number(a.current) || b.time - a.time)
}

/** The repository of the open folder, if that lies in a working tree. */
export function parseRevParse(output: string): GitRepo | undefined {
  // Spaces at the ends of the two paths belong to the folders' names.
  const [inside, toplevel, prefix = ''] = output.split(/\r?\n/)
  return inside?.trim() === 'true' && toplevel !== undefined ? { toplevel, prefix } : undefined
}

// What git complains about

export const WOULD_OVERWRITE =
  'Des modifications locales seraient écrasées : validez-les ou mettez-les de côté d’abord.'

/** Git's English words, and what the person reads. The first that fits counts. */
const MESSAGES: readonly (readonly [RegExp, string])[] = [
  [
    /dubious ownership/i,
    'Git refuse ce dépôt, qui appartient à un autre compte : s’il est sûr, ajoutez-le à safe.directory dans un terminal.',
  ],
  [
    /failed to sign|signingkey|load public key/i,
    'Git n’a pas pu signer ce commit : vérifiez votre clé de signature dans un terminal.',
  ],
  [
    /No space left on device|Out of diskspace|quota exceeded/i,
    'Le disque est plein : faites de la place, puis réessayez.',
  ],
  [
    /insufficient permission for adding an object/i,
    'Git ne peut pas écrire dans ce dépôt : vérifiez les droits de son dossier .git.',
  ],
  [
    /index\.lock': File exists/i,
    'Un autre programme travaille dans ce dépôt : réessayez, ou supprimez .git/index.lock s’il n’y en a plus.',
  ],
  [
    /upstream branch of your current branch does not match/i,
    'La branche distante porte un autre nom : choisissez dans un terminal laquelle recevra vos commits.',
  ],
  [
    /already (?:checked out|used by worktree) at/i,
    'Cette branche est ouverte dans un autre worktree : continuez là-bas, ou choisissez-en une autre.',
  ],
  [
    /matched multiple .*remote tracking branches/i,
    'Plusieurs dépôts distants ont une branche de ce nom : choisissez dans un terminal (git switch --track).',
  ],
  [/unmerged files|unresolved conflict/i, 'Des conflits restent ouverts : réglez-les, puis marquez-les comme résolus.'],
  [/while merging|not concluded your merge/i, 'Une fusion est en cours : terminez-la par un commit.'],
  [
    /cannot switch branch while/i,
    'Une opération de Git est en cours (un rebasage, par exemple) : terminez-la d’abord dans un terminal.',
  ],
  [
    /Please tell me who you are|empty ident|user\.email/i,
    'Git ne connaît pas votre nom ni votre adresse : réglez user.name et user.email dans un terminal.',
  ],
  [/nothing (?:added )?to commit|no changes added to commit/i, 'Rien à valider.'],
  [
    /Not possible to fast-forward|diverging branches/i,
    'La branche distante a avancé autrement : fusionnez ou rebasez dans un terminal.',
  ],
  [
    /has no upstream branch|no upstream configured|no tracking information/i,
    'Cette branche n’a pas de branche distante.',
  ],
  [
    /Authentication failed|could not read Username|Permission denied \([\w,-]+\)|Host key verification failed|returned error: 403|terminal prompts disabled/i,
    'Git n’a pas pu s’identifier auprès du dépôt distant : connectez-vous dans un terminal.',
  ],
  [
    /Could not resolve host|unable to access|Connection (?:timed out|refused)|Network is unreachable|Could not read from remote/i,
    'Le dépôt distant est injoignable.',
  ],
  [/would be overwritten|Your local changes to the following files/i, WOULD_OVERWRITE],
  [/already exists/i, 'Ce nom existe déjà.'],
  [
    // "Remote rejected" is a refusal of the server itself, which no fetch would change.
    /(?<!remote )rejected|non-fast-forward|fetch first/i,
    'Le dépôt distant a des commits que vous n’avez pas : récupérez-les d’abord.',
  ],
  // With a path behind it, the folder belongs to a repository that is no longer there: then git's own words say more.
  [/not a git repository(?!: )/i, 'Ce dossier n’est pas un dépôt Git.'],
]

const MAX_GIT_LINE = 300

/** How git ends what it says of a push that failed, whatever the reason. */
const PUSH_FAILED = /^error: failed to push some refs.*$/gim
/** What the server wrote. Its words are not git's: "rejected" may come from the name of a test. */
const SERVER_LINE = /^remote: ?(.*)$/gm

/** One French message for what git wrote when it failed. */
export function gitErrorMessage(written = ''): string {
  const output = written.replace(PUSH_FAILED, '').replace(SERVER_LINE, '')
  const known = MESSAGES.find(([pattern]) => pattern.test(output))
  if (known) return known[1]
  const lines = output
    .split('\n')
    .map((text) => text.trim())
    .filter((text) => text !== '' && !/^hint:/i.test(text))
  // Advice may follow the reason: "remove the file manually", without a word on which, would be all that is read.
  const line = lines.findLast((text) => /^fatal: /i.test(text)) ?? lines.at(-1)
  return line ? `Git : ${line.replace(/^(?:fatal|error): /i, '').slice(0, MAX_GIT_LINE)}` : 'Git a échoué.'
}

/** What happened, with the last lines that the script or the server wrote: that is where the reason stands. */
function withReason(what: string, words: string): string {
  const [last, ...others] = stripAnsi(words)
    .split(/[\r\n]+/)
    .flatMap((line) => line.trim() || [])
    .reverse()
  if (last === undefined) return `${what}.`
  let reason = last.slice(0, MAX_GIT_LINE)
  for (const line of others) {
    const isTooLong = line.length + reason.length > MAX_GIT_LINE
    reason = `${isTooLong ? '…' : line} · ${reason}`
    if (isTooLong) break
  }
  return `${what} : ${reason}`
}

const HOOK_REFUSED = 'Un script du dépôt (hook) a refusé l’opération'

interface GitFailure {
  readonly code: number | null
  readonly stdout: string
  readonly stderr: string
}

/** Why there is no commit. */
export function commitRefusal({ code, stdout, stderr }: GitFailure): string {
  // That there is nothing to commit is not an error to git: it says so at the end of its ordinary output.
  if (code === 1 && stdout.trim() !== '') return gitErrorMessage(stdout.trim().split('\n').at(-1))
  const isOwn = code !== 1 || /^(?:Aborting commit|error: Error building trees)/m.test(stderr)
  if (!isOwn) return withReason(HOOK_REFUSED, stderr)
  // Hooks that agreed may have written much before git failed by itself.
  const start = stderr.search(/^(?:fatal: |error: |(?:Author|Committer) identity unknown|Aborting commit)/m)
  return gitErrorMessage(stderr.slice(Math.max(0, start)))
}

/** Why a push did not arrive. */
export function pushRefusal({ code, stdout, stderr }: GitFailure): string {
  const [line, byServer, reason = ''] = /^ ! \[(remote )?rejected\] .* \((.*)\)$/m.exec(stderr) ?? []
  if (line !== undefined && byServer === undefined) return gitErrorMessage(line)
  if (line !== undefined) {
    const words = [...stderr.matchAll(SERVER_LINE)].map(([, said]) => said).join('\n')
    const isHook = reason.includes('hook')
    if (isHook) return withReason(HOOK_REFUSED, words)
    return withReason('Le dépôt distant a refusé l’opération', words.trim() === '' ? reason : words)
  }
  const isOwn = code !== 1 || /^(?:fatal: |error: src refspec )/m.test(stderr)
  return isOwn ? gitErrorMessage(stderr) : withReason(HOOK_REFUSED, `${stdout}\n${stderr.replace(PUSH_FAILED, '')}`)
}

/** Why a switch ended with an error. The hook that runs after it can't undo it. */
export function switchFailure(stderr: string): string {
  const hook = /^Switched to .*$/m.exec(stderr)
  if (!hook) return gitErrorMessage(stderr)
  const words = stderr.slice(hook.index + hook[0].length)
  return withReason('La branche a changé, mais un script du dépôt (hook) a échoué', words)
}
