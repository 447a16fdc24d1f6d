import { clamp } from '../core/payload.ts'
import { stripAnsi } from './readers.ts'

interface GitStatusEntry {
  /** Relative to the root of the repository. */
  path: string
  /** The old path of a rename or copy. */
  orig?: string
  /** Git's letters for the index and for the working tree: "." for no change, "?" in both for an untracked file. */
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

/** One changed file in the git view. */
export interface GitChange {
  /** Relative to the open folder. */
  path: string
  status: string
  orig?: string
  /** The path is a nested repository, of which this repository stores only the commit. */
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
  /** In seconds; 0 when git gives no time. */
  time: number
  subject: string
}

export interface GitLocalBranch {
  name: string
  upstream: string | null
  current: boolean
  /** When its last commit was made, in seconds; 0 when git gives no time. */
  time: number
}

export interface GitRepo {
  /** The root of the working tree, as git writes it. */
  toplevel: string
  /** The path of the open folder in the repository, ending with "/"; empty at the root. */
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
      /** True while a merge waits for its commit, even when no changes are left. */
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

/** The environment variable from which `git pull` reads its merge options. */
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
   * Makes git refresh its index, so that the next status is faster. Git locks the index only after it has read the
   * files, and releases it immediately because it doesn't look for untracked files.
   */
  refresh: () =>
    writing(
      ...['status', '--porcelain', '--no-renames', '--untracked-files=no', '--ignore-submodules=all'],
      ...['--', '.'],
    ),
  /** Prints nothing when HEAD is detached. */
  headBranch: () => readOnly('symbolic-ref', '--quiet', 'HEAD'),
  mergeHead: () => readOnly('rev-parse', '--quiet', '--verify', 'MERGE_HEAD'),
  /**
   * Prints the files that the next commit would include, in the whole repository. A renamed file has only its new name.
   */
  stagedNames: () =>
    readOnly(
      ...['-c', 'diff.relative=false', 'diff', '--cached', '--name-only', '-z', '--find-renames'],
      '--ignore-submodules=dirty',
    ),
  /** Prints a file as it is in the last commit ("HEAD") or in the index (""). */
  blob: (rev: 'HEAD' | '', path: string) => readOnly('cat-file', 'blob', `${rev}:./${path}`),
  // Git's own short names change when a tag or a remote has the same name, and git can't switch to such a name.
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

  /** Reads the paths from standard input, each ended by NUL. Git stages all or none, and prints each handled path. */
  stage: () => writing('update-index', '--verbose', '--add', '--remove', '--replace', '-z', '--stdin'),
  unstage: (paths: readonly string[]) => writing('restore', '--staged', ...files(paths)),
  /** Unstages before the first commit. Files that were edited after staging need `-f`. All files stay on the disk. */
  unstageInitial: (paths: readonly string[]) => writing('rm', '--cached', '-r', '-q', '-f', ...files(paths)),
  discard: (paths: readonly string[]) => writing('restore', '--worktree', ...files(paths)),
  /** Reads the message from standard input. */
  commit: () => writing('commit', '-F', '-'),
  pushDefault: () => readOnly('config', 'push.default'),
  /** With `sendsAll`, git is configured to push several branches. The person agreed to push only the current one. */
  push: (sendsAll = false) => writing(...(sendsAll ? ['-c', 'push.default=current'] : []), 'push', '--progress'),
  /** Uses full ref names, because a branch called "+main" would otherwise overwrite the remote's "main". */
  pushUpstream: (remote: string, branch: string) => {
    const ref = `refs/heads/${sound(validBranch(branch))}`
    return writing('push', '--progress', '--set-upstream', sound(validRemote(remote)), `${ref}:${ref}`)
  },
  mergeOptions: (branch: string) => readOnly('config', mergeOptionsOf(branch)),
  /** Git reads merge options only from the branch's configuration. The caller must also set them as `MERGE_OPTIONS`. */
  pull: (branch: string, mergeOptions: string) => {
    const setting = mergeOptionsOf(branch)
    // `-c` ends a setting's name at the first "=", `--config-env` at the last one. Older versions of git lack
    // `--config-env`.
    const option = branch.includes('=')
      ? [`--config-env=${setting}=${MERGE_OPTIONS}`]
      : ['-c', `${setting}=${mergeOptions}`]
    return writing(...option, 'pull', '--ff-only', '--progress')
  },
  fetch: () => writing('fetch', '--prune', '--progress'),
  /** Prints where git keeps the state of a rebase, relative to the open folder. */
  rebaseFolders: () => readOnly('rev-parse', '--git-path', 'rebase-merge', '--git-path', 'rebase-apply'),
  /** Prints a branch or tag that contains the current commit, if there is one. */
  holdingHead: () =>
    readOnly('for-each-ref', '--count=1', '--contains=HEAD', 'refs/heads', 'refs/remotes', 'refs/tags'),
  /** Succeeds if the current commit came with the last fetch. */
  isFetched: () => readOnly('merge-base', '--is-ancestor', 'HEAD', 'FETCH_HEAD'),
  /** Prints the files in conflict, each of them several times. */
  unmerged: () => readOnly('ls-files', '--unmerged', '-z'),
  /** Prints the files that still have conflict markers. */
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

/** The longest list of paths on one command line. Windows allows 32,767 characters for the whole line. */
const MAX_PATHS_LENGTH = 24_000

/** Splits the paths into lists that each fit on a command line, in the same order. */
export function pathRuns(paths: readonly string[]): string[][] {
  const runs: string[][] = []
  let room = 0
  for (const path of paths) {
    // A space before the path and two quotes around it.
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

/** Returns the paths that git reports as staged. Git prints one line for each, in the order in which it got them. */
export function stagedPaths(output: string, paths: readonly string[]): string[] {
  let at = 0
  return paths.filter((path) => {
    const line = `add '${path}'\n`
    if (!output.startsWith(line, at)) return false
    at += line.length
    return true
  })
}

/** Returns the changes at or below these paths. */
export function changesAt(changes: readonly GitChange[], paths: readonly string[]): GitChange[] {
  // The path of an untracked nested repository ends with "/" in git's output.
  const chosen = new Set(paths.map((path) => path.replace(/\/$/, '')))
  return changes.filter(({ path }) => {
    for (let end = path.length; end > 0; end = path.lastIndexOf('/', end - 1)) {
      if (chosen.has(path.slice(0, end))) return true
    }
    return false
  })
}

const MAX_TOLD_FILES = 3

/** Returns the first files by name, and the number of the others. */
export function toldFiles(paths: readonly string[]): string {
  const more = paths.length - MAX_TOLD_FILES
  const names = paths.slice(0, MAX_TOLD_FILES).map((path) => `« ${path} »`)
  return `${names.join(', ')}${more > 0 ? ` et ${more} de plus` : ''}`
}

/** Returns the message that names the files that git could not stage. */
export function notStaged(paths: readonly string[]): string {
  return `Git n’a pas pu indexer ${toldFiles(paths)}.`
}

// Names

const MAX_BRANCH_LENGTH = 200
const NOT_IN_BRANCH = /[\0- \x7f~^:?*[\\]|\.\.|@\{|\/\/|^[-/]|(?:[/.]|\.lock)$|(?:^|\/)\.|^(?:@|HEAD)$/

/** Returns the trimmed name if git accepts it as a branch and can't mistake it for an option or another revision. */
export function validBranch(name: unknown): string | undefined {
  if (typeof name !== 'string') return undefined
  const branch = name.trim()
  return branch === '' || branch.length > MAX_BRANCH_LENGTH || NOT_IN_BRANCH.test(branch) ? undefined : branch
}

export function validRemote(name: unknown): string | undefined {
  return typeof name === 'string' && /^\w[\w.-]{0,99}$/.test(name) ? name : undefined
}

/** Returns the branch for a new worktree: the requested one, or one named after the current time. */
export function worktreeBranchName(wanted: unknown, now: Date): string | undefined {
  if (typeof wanted === 'string' && wanted.trim() !== '') return validBranch(wanted.trim().replace(/\s+/g, '-'))
  const two = (value: number) => String(value).padStart(2, '0')
  const date = `${now.getFullYear()}${two(now.getMonth() + 1)}${two(now.getDate())}`
  return `kivo/session-${date}-${two(now.getHours())}${two(now.getMinutes())}`
}

/** Returns the name of a new worktree's folder, which is created beside the repository. */
export function worktreeDirName(repoFolder: string, branch: string): string {
  const slug = branch
    .replace(/^kivo\//, '')
    .replace(/[^\w.-]+/g, '-')
    .replace(/^-+|-+$/g, '')
    .slice(0, 60)
  const base = repoFolder.replace(/[^\w. -]+/g, '-').trim()
  return `${base || 'projet'}-${slug || 'session'}`
}

// Git's output

/** Returns the first n - 1 fields of a record and the rest, which is a path and may contain spaces. */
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

/** The kinds of status records by their first character, with the number of fields including the path. */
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
    // The old path follows as a record of its own. If it isn't skipped, it is read as the next entry.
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

/** Groups the changes inside the open folder. `prefix` is the folder's path in the repository. */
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

/** Returns the local branches: the current one first, then by their last commit, newest first. */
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

/** Returns the repository of the open folder, or undefined when the folder is in no working tree. */
export function parseRevParse(output: string): GitRepo | undefined {
  // The paths are not trimmed, because a folder's name may begin or end with a space.
  const [inside, toplevel, prefix = ''] = output.split(/\r?\n/)
  return inside?.trim() === 'true' && toplevel !== undefined ? { toplevel, prefix } : undefined
}

// Error messages

export const WOULD_OVERWRITE =
  'Des modifications locales seraient écrasées : validez-les ou mettez-les de côté d’abord.'

/** French messages for git's errors. The first pattern that matches counts. */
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
    // "Remote rejected" is a refusal by the server, which a fetch would not resolve.
    /(?<!remote )rejected|non-fast-forward|fetch first/i,
    'Le dépôt distant a des commits que vous n’avez pas : récupérez-les d’abord.',
  ],
  // When a path follows, the folder belongs to a repository that was removed. Git's own message says more then.
  [/not a git repository(?!: )/i, 'Ce dossier n’est pas un dépôt Git.'],
]

const MAX_GIT_LINE = 300
const HOOK_REFUSED = 'Un script du dépôt (hook) a refusé l’opération'

/** The last line of git's output when a push fails, whatever the reason. */
const PUSH_FAILED = /^error: failed to push some refs.*$/gim
/**
 * A line that the server wrote. It is ignored when git's errors are matched, because a server may use the same words.
 */
const SERVER_LINE = /^remote: ?(.*)$/gm
/** A line about its progress that git writes on the server while it receives a push. */
const SERVER_PROGRESS = /^(?:Resolving deltas|Unpacking objects|Checking connectivity): .*$/gm

/** Returns one French message for git's error output. */
export function gitErrorMessage(written = ''): string {
  const output = written.replace(PUSH_FAILED, '').replace(SERVER_LINE, '')
  const known = MESSAGES.find(([pattern]) => pattern.test(output))
  if (known) return known[1]
  // Git ends a line about its progress with "\r", and its error may follow directly.
  const lines = output
    .split(/[\r\n]+/)
    .map((text) => text.trim())
    .filter((text) => text !== '' && !/^hint:/i.test(text))
  if (lines.some((text) => /\bhook\b/i.test(text) && /fail|declined/i.test(text))) return `${HOOK_REFUSED}.`
  // Hints may follow the reason: "remove the file manually" alone would not say which file.
  const line = lines.findLast((text) => /^fatal: /i.test(text)) ?? lines.at(-1)
  return line ? `Git : ${line.replace(/^(?:fatal|error): /i, '').slice(0, MAX_GIT_LINE)}` : 'Git a échoué.'
}

/** Returns the message with the last lines that the hook or the server wrote, because they contain the reason. */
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

export interface GitFailure {
  readonly code: number | null
  readonly stdout: string
  readonly stderr: string
}

/** Returns the message for a commit that failed. */
export function commitRefusal({ code, stdout, stderr }: GitFailure): string {
  // "Nothing to commit" is not an error for git: it is the last line of its normal output.
  if (code === 1 && stdout.trim() !== '') return gitErrorMessage(stdout.trim().split('\n').at(-1))
  const isOwn = code !== 1 || /^(?:Aborting commit|error: Error building trees)/m.test(stderr)
  if (!isOwn) return withReason(HOOK_REFUSED, stderr)
  // Hooks that succeeded may have written output before git's own error.
  const start = stderr.search(/^(?:fatal: |error: |(?:Author|Committer) identity unknown|Aborting commit)/m)
  return gitErrorMessage(stderr.slice(Math.max(0, start)))
}

/** Returns the message for a push that failed. */
export function pushRefusal({ code, stdout, stderr }: GitFailure): string {
  const [line, byServer, reason = ''] = /^ ! \[(remote )?rejected\] .* \((.*)\)$/m.exec(stderr) ?? []
  if (line !== undefined && byServer === undefined) return gitErrorMessage(line)
  if (line !== undefined) {
    const told = [...stderr.matchAll(SERVER_LINE)].map(([, said]) => said)
    const words = told.join('\n').replace(SERVER_PROGRESS, '')
    const isHook = reason.includes('hook')
    if (isHook) return withReason(HOOK_REFUSED, words)
    return withReason('Le dépôt distant a refusé l’opération', words.trim() === '' ? reason : words)
  }
  const isOwn = code !== 1 || /^(?:fatal: |error: src refspec )/m.test(stderr)
  return isOwn ? gitErrorMessage(stderr) : withReason(HOOK_REFUSED, `${stdout}\n${stderr.replace(PUSH_FAILED, '')}`)
}

/** Returns the message for a switch that failed. A hook that fails after the switch doesn't undo it. */
export function switchFailure({ stderr }: GitFailure): string {
  const hook = /^Switched to .*$/m.exec(stderr)
  if (!hook) return gitErrorMessage(stderr)
  const words = stderr.slice(hook.index + hook[0].length)
  return withReason('La branche a changé, mais un script du dépôt (hook) a échoué', words)
}
