import { createHash } from 'node:crypto'
import { existsSync, readdirSync, renameSync, statSync } from 'node:fs'
import { mkdir, rm, writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import { setImmediate } from 'node:timers/promises'
import { messageOf } from '../../shared/core/messageOf.ts'
import { pathRuns } from '../../shared/panels/git.ts'
import { log } from '../core/log.ts'
import { lstatSync } from '../core/personFiles.ts'
import { isThere } from './diskProbe.ts'
import { type GitRunOptions, type GitRunResult, gitEnv, runGit } from './git.ts'
import { folderKey } from './host.ts'
import {
  SHADOW_CONFIG,
  SNAPSHOT_ATTRIBUTES,
  SNAPSHOT_MAX_FILE,
  SNAPSHOT_MAX_REPO,
  snapshotExcluded,
  snapshotExcludeFile,
  snapshotKeepOut,
} from './snapshot.ts'

export interface ShadowDeps {
  /** Returns the path of the git program, if it is installed. */
  git(): string | undefined
  isTrusted?(folder: string): boolean
  /** The folder that contains one repository for each project folder. */
  readonly shadowRoot: string
  readonly maxFileBytes?: number
  readonly maxRepoBytes?: number
}

/** The recorded state of a project folder at one moment. */
export interface Snapshot {
  /** The id of git's tree. */
  readonly tree: string
  /** When the snapshot was begun. */
  readonly at: number
  /** Paths that existed but are not in the tree: big and unreadable files, and repositories inside the folder. */
  readonly leftOut: ReadonlySet<string>
}

/** The differences between the project folder and the last snapshot. */
interface Changed {
  /** Lines of a letter, a space and a path. `?` marks a new path; all others are in the last snapshot. */
  readonly lines: readonly string[]
  /** Folders that git can't read. */
  readonly closed: readonly string[]
}

/** The differences, sorted into what to record and what to leave out. */
interface Sifted {
  readonly added: readonly string[]
  /** Paths that are in the last snapshot and must not be in the next one. */
  readonly removed: readonly string[]
  /** The outermost places to leave out. */
  readonly roots: readonly string[]
  readonly leftOut: Set<string>
}

/** A file in a snapshot's tree. */
interface TreeEntry {
  readonly isLink: boolean
  /** True if the file is executable. */
  readonly runs: boolean
  readonly blob: string
  readonly size: number
}

/** The file that marks a repository as full. It accepts no more snapshots, and the next start removes it. */
const FULL_MARK = 'kivo-full'

const SHADOW_NAME = /^s2-[0-9a-f]{20}\.git$/
const OLD_SHADOW_NAME = /^[0-9a-f]{20}\.git$/
/** Is added to the name of a repository that is being removed. */
const REMOVED = '.gone'
const REMOVED_NAME = /^(?:s2-)?[0-9a-f]{20}\.git\.gone$/
const UNUSED_MS = 14 * 24 * 60 * 60_000

const LIST = { timeoutMs: 120_000, maxBuffer: 256 * 1024 * 1024 }
const ADD_TIMEOUT_MS = 120_000
const TREE_TIMEOUT_MS = 60_000
const READ_TIMEOUT_MS = 15_000
/** Git's messages when it could not add some files but added all others. */
const ADDED_OTHERS = /unable to index|failed to insert|warning:/i
const CLOSED_FOLDER = /could not open directory '(.+?)\/?': /g
const TREE = /^[0-9a-f]{40,64}$/
/** How long one slice of work may block the process. */
const SLICE_MS = 8

const asInput = (paths: readonly string[]) => paths.map((path) => `${path}\0`).join('')
const asList = (output: Buffer) => output.toString().split('\0').filter(Boolean)

/** Returns an environment in which git ignores the settings of the system and the person. */
export function shadowEnv(): NodeJS.ProcessEnv {
  return {
    ...gitEnv(),
    GIT_CONFIG_NOSYSTEM: '1',
    // Git accepts this name on Windows too.
    GIT_CONFIG_GLOBAL: '/dev/null',
    // By default, git returns its memory to the system after each file, which takes longer than all its other work.
    MALLOC_TRIM_THRESHOLD_: '268435456',
  }
}

/**
 * Removes the repositories that are full, unused for `UNUSED_MS` or in an old format. Renames them at once, so that
 * they are not used again, and deletes their files in the background.
 */
export function pruneShadowRepos(shadowRoot: string, now = Date.now()): void {
  try {
    for (const name of readdirSync(shadowRoot)) {
      const dir = join(shadowRoot, name)
      const isOurs = SHADOW_NAME.test(name)
      const isRemoved = REMOVED_NAME.test(name)
      if (!isOurs && !isRemoved && !OLD_SHADOW_NAME.test(name)) continue
      if (isOurs && !isThere(join(dir, FULL_MARK)) && now - lastUse(dir) <= UNUSED_MS) continue
      const leaving = isRemoved ? dir : `${dir}${REMOVED}`
      if (!isRemoved) renameSync(dir, leaving)
      rm(leaving, { recursive: true, force: true }).catch(() => {})
    }
  } catch {}
}

function lastUse(dir: string): number {
  const index = statSync(join(dir, 'index'), { throwIfNoEntry: false })
  return (index ?? statSync(dir)).mtimeMs
}

/**
 * Takes snapshots of a project folder and reads files from them. Each snapshot is a git tree in a private repository in
 * the application's data folder. The project's own repository is never changed, but contents that it already has are
 * read from there.
 */
export class ShadowRepo {
  readonly dir: string
  readonly #folder: string
  readonly #deps: ShadowDeps
  readonly #base: readonly string[]
  /** Resolves when the last snapshot is done. Snapshots run one after the other, because they share git's index. */
  #queue: Promise<unknown> = Promise.resolve()
  #ready: Promise<boolean> | undefined
  /** True if contents are read from the project's repository. */
  #lent = false
  #full = false
  /** True if a snapshot added contents after the size was last checked. */
  #grew = false

  constructor(folder: string, deps: ShadowDeps) {
    const name = createHash('sha256').update(folderKey(folder)).digest('hex').slice(0, 20)
    this.dir = join(deps.shadowRoot, `s2-${name}.git`)
    this.#folder = folder
    this.#deps = deps
    this.#base = ['--git-dir', this.dir, '--work-tree', folder, ...SHADOW_CONFIG]
  }

  /** Takes a snapshot after those that are pending. Resolves to null if that is impossible. */
  take(): Promise<Snapshot | null> {
    const taken = this.#queue.then(() => this.#take())
    this.#queue = taken.catch(() => null).then(() => this.#checkSize())
    return taken.catch((error) => {
      log.warn('changements de l’agent : instantané en échec', messageOf(error))
      return null
    })
  }

  async #git(args: readonly string[], options: GitRunOptions = {}): Promise<GitRunResult> {
    const git = this.#deps.git()
    if (git === undefined) return { code: null, stdout: Buffer.alloc(0), stderr: '' }
    return runGit(git, args, { env: shadowEnv(), ...options, cwd: this.#folder })
  }

  async #take(isSecondTry = false): Promise<Snapshot | null> {
    const { git, isTrusted } = this.#deps
    if (git() === undefined || isTrusted?.(this.#folder) === false) return null
    this.#ready ??= this.#prepare().catch((error) => {
      log.warn('changements de l’agent : dépôt fantôme non créé', messageOf(error))
      return false
    })
    if (!(await this.#ready) || this.#full) return null
    await this.#writeRules()
    const at = Date.now()
    // No other process uses this repository, so a lock can only come from a git that was killed.
    await rm(join(this.dir, 'index.lock'), { force: true })

    const listed = await this.#listChanged()
    const sifted = listed && (await this.#sift(listed))
    if (!sifted) return null
    const { leftOut } = sifted
    if (sifted.added.length + sifted.removed.length > 0) {
      this.#grew = true
      if (!(await this.#record(sifted))) return null
    }
    const { code, stdout, stderr } = await this.#git([...this.#base, 'write-tree'], { timeoutMs: TREE_TIMEOUT_MS })
    const tree = stdout.toString().trim()
    if (code === 0 && TREE.test(tree)) return { tree, at, leftOut }
    log.warn('changements de l’agent : arbre en échec', code, stderr.slice(0, 200))
    if (isSecondTry) return null
    // The project's repository may have been deleted with contents that the index refers to. Without an index, git
    // records all files again.
    await rm(join(this.dir, 'index'), { force: true })
    return this.#take(true)
  }

  async #prepare(): Promise<boolean> {
    const isKnown = existsSync(join(this.dir, 'HEAD'))
    if (!isKnown) {
      await mkdir(this.#deps.shadowRoot, { recursive: true })
      const init = ['-c', 'init.defaultBranch=main', 'init', '--bare', '-q', '--template=', this.dir]
      if ((await this.#git(init, { timeoutMs: 20_000 })).code !== 0) return false
    }
    // Git doesn't read unchanged files again, so files recorded without our attributes would keep wrong contents.
    if (isKnown && !existsSync(join(this.dir, 'info', 'attributes'))) await rm(join(this.dir, 'index'), { force: true })
    await mkdir(join(this.dir, 'info'), { recursive: true })
    await this.#writeRules()
    await rm(join(this.dir, 'index.lock'), { force: true })
    this.#full = existsSync(join(this.dir, FULL_MARK))
    await this.#purge()
    await this.#borrow()
    return true
  }

  async #writeRules(): Promise<void> {
    await writeFile(join(this.dir, 'info', 'exclude'), snapshotExcludeFile())
    await writeFile(join(this.dir, 'info', 'attributes'), SNAPSHOT_ATTRIBUTES)
  }

  /** Removes files that an earlier version of the application recorded and that the rules exclude. */
  async #purge(): Promise<void> {
    const { code, stdout } = await this.#git([...this.#base, 'ls-files', '-z', '--cached'], LIST)
    if (code !== 0) return
    const gone: string[] = []
    await inSlices(asList(stdout), (path) => {
      if (snapshotExcluded(path)) gone.push(path)
    })
    await this.#uncache(gone)
  }

  async #uncache(paths: readonly string[]): Promise<void> {
    if (paths.length === 0) return
    const args = [...this.#base, 'update-index', '--force-remove', '-z', '--stdin']
    await this.#git(args, { input: asInput(paths), timeoutMs: TREE_TIMEOUT_MS })
  }

  /** Makes git read contents from the project's own repository if it has them, which saves space. */
  async #borrow(): Promise<void> {
    const args = ['rev-parse', '--path-format=absolute', '--git-common-dir']
    const { code, stdout } = await this.#git(args, { timeoutMs: 10_000 })
    const objects = join(stdout.toString().trim(), 'objects')
    const file = join(this.dir, 'objects', 'info', 'alternates')
    this.#lent = code === 0 && existsSync(objects)
    if (!this.#lent) {
      await rm(file, { force: true })
      return
    }
    await mkdir(join(this.dir, 'objects', 'info'), { recursive: true })
    await writeFile(file, `${objects}\n`)
  }

  async #listChanged(): Promise<Changed | undefined> {
    const args = [...this.#base, 'ls-files', '-t', '-z', '--others', '--modified', '--exclude-standard']
    const { code, stdout, stderr } = await this.#git(args, LIST)
    if (code !== 0) {
      log.warn('changements de l’agent : liste des fichiers en échec', code)
      return undefined
    }
    const closed = [...stderr.matchAll(CLOSED_FOLDER)].map(([, folder = '']) => folder)
    return { lines: asList(stdout), closed }
  }

  /**
   * Sorts the differences into what to record and what to leave out. Returns undefined if there is too much of either.
   */
  async #sift({ lines, closed }: Changed): Promise<Sifted | undefined> {
    const { maxFileBytes = SNAPSHOT_MAX_FILE, maxRepoBytes = SNAPSHOT_MAX_REPO } = this.#deps
    const known: string[] = []
    const fresh: string[] = []
    const removed: string[] = []
    const secrets: string[] = []
    const leftOut = new Set(closed)
    let bytes = 0
    await inSlices(lines, (line) => {
      const path = line.slice(2)
      const isKnown = !line.startsWith('?')
      // For a repository inside the folder, git would record only its last commit and none of its files.
      const isRepository = path.endsWith('/')
      const isSecret = !isRepository && snapshotExcluded(path)
      const size = isRepository || isSecret ? 0 : sizeAt(join(this.#folder, path))
      const isLeftOut = isRepository || size > maxFileBytes
      if (isLeftOut) leftOut.add(path.replace(/\/$/, ''))
      else bytes += size
      if (isSecret) secrets.push(path)
      if (!isSecret && !isLeftOut) (isKnown ? known : fresh).push(path)
      else if (isKnown) removed.push(path)
    })
    const roots = snapshotKeepOut(secrets, leftOut)
    if (!roots) {
      log.warn('changements de l’agent : trop de chemins à écarter, pas d’instantané cette fois')
      return undefined
    }
    if (!this.#lent && bytes > maxRepoBytes) {
      await this.#setFull(bytes)
      return undefined
    }
    // If a folder has replaced a file, git must remove the file before it adds the folder's files.
    return { added: known.concat(fresh), removed, roots, leftOut }
  }

  async #record({ added, removed, roots, leftOut }: Sifted): Promise<boolean> {
    await this.#uncache(removed)
    const update = [...this.#base, 'update-index', '--add', '--remove', '--replace', '-z', '--stdin']
    const { code } = await this.#git(update, { input: asInput(added), timeoutMs: ADD_TIMEOUT_MS })
    if (code === 0) return true
    // `update-index` stops at the first file that it can't read. `git add` is slower but continues with the others.
    const add = [...this.#base, 'add', '-A', '--ignore-errors', '--pathspec-from-file=-', '--pathspec-file-nul']
    const specs = ['.', ...roots.map((root) => `:(exclude,literal)${root}`)]
    const result = await this.#git(add, { input: asInput(specs), timeoutMs: ADD_TIMEOUT_MS })
    if (result.code !== 0 && !(result.code !== null && ADDED_OTHERS.test(result.stderr))) {
      log.warn('changements de l’agent : instantané en échec', result.code)
      return false
    }
    for (const line of (await this.#listChanged())?.lines ?? []) leftOut.add(line.slice(2).replace(/\/$/, ''))
    return true
  }

  async #checkSize(): Promise<void> {
    if (!this.#grew) return
    this.#grew = false
    const { code, stdout } = await this.#git(['--git-dir', this.dir, 'count-objects', '-v'])
    if (code !== 0) return
    const kib = [...stdout.toString().matchAll(/^size(?:-pack)?: (\d+)$/gm)].reduce(
      (sum, [, size]) => sum + Number(size),
      0,
    )
    const { maxRepoBytes = SNAPSHOT_MAX_REPO } = this.#deps
    if (kib * 1024 > maxRepoBytes) await this.#setFull(kib * 1024)
  }

  async #setFull(bytes: number): Promise<void> {
    this.#full = true
    await writeFile(join(this.dir, FULL_MARK), '').catch(() => {})
    const size = `${Math.round(bytes / 1024 / 1024)} Mio`
    log.warn('changements de l’agent : dépôt fantôme trop gros, plus d’instantané pour ce dossier', size)
  }

  // Reading

  /** Returns the files at these paths of a tree, or undefined if the tree can't be read. */
  async entries(tree: string, paths: readonly string[]): Promise<ReadonlyMap<string, TreeEntry> | undefined> {
    const entries = new Map<string, TreeEntry>()
    for (const run of pathRuns(paths)) {
      const args = ['--git-dir', this.dir, ...SHADOW_CONFIG, 'ls-tree', '-z', '-l', '--full-tree', tree, '--', ...run]
      const env = { ...shadowEnv(), GIT_LITERAL_PATHSPECS: '1' }
      const { code, stdout } = await this.#git(args, { env, timeoutMs: READ_TIMEOUT_MS })
      if (code !== 0) return undefined
      for (const line of asList(stdout)) {
        const [, mode, kind, blob = '', size, path = ''] = /^(\d+) (\w+) (\w+) +(\S+)\t(.*)$/s.exec(line) ?? []
        if (kind === 'blob') {
          entries.set(path, { isLink: mode === '120000', runs: mode === '100755', blob, size: Number(size) })
        }
      }
    }
    return entries
  }

  /** Returns the files at these paths of a tree, and all files in those of the paths that are folders. */
  async filesAt(tree: string, paths: readonly string[]): Promise<string[]> {
    const files: string[] = []
    for (const run of pathRuns(paths)) {
      const args = ['--git-dir', this.dir, ...SHADOW_CONFIG, 'ls-tree', '-r', '-z', '--name-only', '--full-tree', tree]
      const env = { ...shadowEnv(), GIT_LITERAL_PATHSPECS: '1' }
      const { stdout } = await this.#git([...args, '--', ...run], { env, timeoutMs: READ_TIMEOUT_MS })
      files.push(...asList(stdout))
    }
    return files
  }

  /** Returns the files that differ between two trees. */
  async changedBetween(older: string, newer: string): Promise<string[]> {
    const args = ['--git-dir', this.dir, ...SHADOW_CONFIG, 'diff-tree', '-r', '-z', '--name-only', '--no-renames']
    return asList((await this.#git([...args, older, newer], LIST)).stdout)
  }

  /**
   * Returns those of the files that a repository inside the folder has in its index or last commit. If git fails, all.
   */
  async heldInside(repository: string, files: readonly string[]): Promise<string[]> {
    const held: string[] = []
    for (const run of pathRuns(files)) {
      const args = ['-C', repository, ...SHADOW_CONFIG, 'ls-files', '-z', '--with-tree=HEAD', '--', ...run]
      const env = { ...shadowEnv(), GIT_LITERAL_PATHSPECS: '1' }
      const { code, stdout } = await this.#git(args, { env, timeoutMs: READ_TIMEOUT_MS })
      held.push(...(code === 0 ? asList(stdout) : run))
    }
    return held
  }

  /** Returns the contents of blobs, by id. Missing blobs are left out. */
  async contents(blobs: readonly { readonly blob: string; readonly size: number }[]): Promise<Map<string, Uint8Array>> {
    const found = new Map<string, Uint8Array>()
    if (blobs.length === 0) return found
    const room = blobs.reduce((sum, { size }) => sum + size + 200, 0)
    const { code, stdout } = await this.#git(['--git-dir', this.dir, ...SHADOW_CONFIG, 'cat-file', '--batch'], {
      input: blobs.map(({ blob }) => `${blob}\n`).join(''),
      timeoutMs: READ_TIMEOUT_MS,
      maxBuffer: room,
    })
    if (code !== 0) log.warn('changements de l’agent : version d’avant illisible')
    for (let at = 0; code === 0 && at < stdout.length; ) {
      const end = stdout.indexOf('\n', at)
      const [blob = '', kind, size] = stdout.toString('latin1', at, end).split(' ')
      at = end + 1
      if (kind !== 'blob') continue
      found.set(blob, stdout.subarray(at, at + Number(size)))
      at += Number(size) + 1
    }
    return found
  }

  /** Returns those of the paths that git ignores. If git fails, all. */
  async ignored(paths: readonly string[]): Promise<ReadonlySet<string>> {
    if (paths.length === 0) return new Set()
    const args = [...this.#base, 'check-ignore', '--no-index', '-z', '--stdin']
    const { code, stdout } = await this.#git(args, { input: asInput(paths), timeoutMs: READ_TIMEOUT_MS })
    return new Set(code === 0 || code === 1 ? asList(stdout) : paths)
  }
}

function sizeAt(file: string): number {
  try {
    const info = lstatSync(file, { throwIfNoEntry: false })
    return info?.isFile() ? info.size : 0
  } catch {
    return 0
  }
}

/** Calls `run` for each item, and pauses every `SLICE_MS` so that the process can do other work. */
async function inSlices<Item>(items: readonly Item[], run: (item: Item) => void): Promise<void> {
  let began = performance.now()
  for (const item of items) {
    run(item)
    if (performance.now() - began < SLICE_MS) continue
    await setImmediate()
    began = performance.now()
  }
}
