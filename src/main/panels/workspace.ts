import { randomBytes } from 'node:crypto'
import {
  close,
  constants,
  type Dirent,
  fdatasync,
  fstatSync,
  ftruncateSync,
  lstatSync,
  mkdirSync,
  openSync,
  readFileSync,
  realpathSync,
  renameSync,
  type Stats,
  statSync,
  writeFileSync,
  writeSync,
} from 'node:fs'
import { copyFile, mkdir, open, readdir, readFile, rm, rmdir, stat } from 'node:fs/promises'
import { basename, dirname, join, posix, win32 } from 'node:path'
import { setImmediate } from 'node:timers/promises'
import { promisify } from 'node:util'
import {
  type DirEntry,
  HUNK_CHANGED,
  type Listing,
  MAX_EDITOR_FILE,
  PanelError,
  type ReadResult,
  type WriteResult,
} from '../../shared/panels/contract.ts'
import {
  hasGitSegment,
  isGitName,
  normalizeRel,
  type ResolvedPath,
  resolveInside,
  toRelative,
  validName,
  validNewPath,
} from '../../shared/panels/paths.ts'
import { decodeText, encodeText, fingerprint, isOfSize, type TextEncoding } from '../../shared/panels/text.ts'
import { log } from '../core/log.ts'
import { diskNetworkLink, NETWORK_LINK_MESSAGE } from '../core/networkLinks.ts'
import { steadyNow } from '../core/steadyClock.ts'
import { diskProbe, isThere } from './diskProbe.ts'
import { type FolderWatcher, watchFolder } from './folderWatch.ts'
import { IgnoreRules, isAlwaysHidden } from './ignoreRules.ts'

export interface WorkspaceDeps {
  /** Fails when the system has no trash or refuses; nothing is ever deleted for good. */
  trashItem(path: string): Promise<void>
  showItemInFolder(path: string): void
  /** The folders in which git keeps the repository of a folder, where they lie outside it. */
  gitOutside(folder: string): readonly string[]
}

/** What changed on the disk since the last batch. */
export interface FolderChange {
  /** Relative paths outside `.git`. */
  readonly paths: Set<string>
  /** Too many changed, or nobody knows which. */
  all: boolean
  /** Git may see the folder differently. */
  git: boolean
  /** The folder may have to be trusted anew. */
  trust: boolean
}

const windows = process.platform === 'win32'
const pathRules = windows ? win32 : posix

const MAX_ENTRIES = 5000
const MAX_BATCH_PATHS = 2000
const BATCH_MS = 150
const OWN_WRITE_MS = 3000
const MAX_OWN_WRITES = 500
const FORGET_OWN_WRITE_MS = 5000

const ABANDON_FOLDER = '.kivo-versions-abandonnees'
const ABANDON_FOLDERS = /^\.kivo-versions-abandonnees(?:-[0-9a-f]{6})?$/
/** Lies in such a folder as long as it is in use. One that the trash made anew, for a version taken back, has none. */
const ABANDON_MARK = '.en-cours'
/** What is about to take the file's place. */
const ABANDON_NEXT = '.a-venir'
/** Those of this process: any other with the mark was left by one that was ended in the middle. */
const abandonFolders = new Set<string>()
const IN_GIT = 'Chemin refusé : le dossier .git n’est pas modifiable ici.'
const OUTSIDE = 'Chemin refusé : il n’est pas dans le dossier du projet.'
const ODD_NAME =
  'Chemin refusé : Kivo Desktop n’ouvre aucun fichier dont le nom contient « : », « \\ » ou un retour à la ligne.'
const LEAVES = 'Chemin refusé : il sort du dossier du projet (lien ou raccourci).'
const GONE = 'Ce dossier n’existe plus.'
const NO_FILE = 'Ce n’est pas un fichier.'
const TRASH_UNAVAILABLE = 'La corbeille n’est pas disponible : rien n’a été supprimé.'
const TRASH_UNAVAILABLE_KEEP = 'La corbeille n’est pas disponible : rien n’a été abandonné, le fichier reste tel quel.'

const byName = new Intl.Collator(undefined, { numeric: true, sensitivity: 'base' })

function codeOf(error: unknown): string {
  return (error as NodeJS.ErrnoException | undefined)?.code ?? ''
}

/** The file at a path, or nothing. Anything else there is refused: opening a named pipe, say, would wait for ever. */
function regularOrAbsent(abs: string): Stats | undefined {
  let info: Stats | undefined
  try {
    info = statSync(abs, { throwIfNoEntry: false })
  } catch {
    return undefined
  }
  if (info?.isDirectory()) throw new PanelError('C’est un dossier.')
  if (info && !info.isFile()) throw new PanelError(NO_FILE)
  return info
}

/** Whether a path leads into the folder, but for characters that other systems cannot have in a name. */
function isOddName(root: string, path: unknown): boolean {
  if (windows || typeof path !== 'string' || /^file:/i.test(path)) return false
  return toRelative(root, path.replace(/[:\\\x01-\x1f\x7f]/g, '_'), windows) !== undefined
}

/** Folders come first, then links, which may lead to one. */
function placeOf(entry: Dirent): number {
  if (entry.isDirectory()) return 0
  return entry.isSymbolicLink() ? 1 : 2
}

/** Tells one state of a file from another. */
function stateOf(abs: string): string {
  try {
    const { ino, size, mtimeMs } = statSync(abs)
    return `${ino} ${size} ${mtimeMs}`
  } catch {
    return ''
  }
}

/** How long ago the disk took the file's last change; for ever when it is gone. */
function ageOf(abs: string): number {
  try {
    return Date.now() - statSync(abs).ctimeMs
  } catch {
    return Number.POSITIVE_INFINITY
  }
}

/** For opening a file without waiting, should a named pipe have taken its place. */
const NO_WAIT = constants.O_NONBLOCK ?? 0

/** What a file holds now, unless it is larger than `max`; never more than it held when it was opened. */
export async function readUpTo(abs: string, max: number): Promise<Uint8Array | 'too_big'> {
  const file = await open(abs, constants.O_RDONLY | NO_WAIT)
  try {
    const info = await file.stat()
    if (!info.isFile()) throw new PanelError(NO_FILE)
    if (info.size > max) return 'too_big'
    const bytes = Buffer.alloc(info.size)
    let length = 0
    while (length < bytes.length) {
      const { bytesRead } = await file.read(bytes, length, bytes.length - length, length)
      if (bytesRead === 0) break
      length += bytesRead
    }
    return bytes.subarray(0, length)
  } finally {
    await file.close()
  }
}

/** What `read` answers for content that was read. */
export function readResult(path: string, bytes: Uint8Array): ReadResult {
  const decoded = decodeText(bytes)
  if (decoded.kind === 'binary') return { kind: 'binary', path, size: bytes.length }
  return { ...decoded, path, fingerprint: fingerprint(bytes), size: bytes.length }
}

/** Why a save must not happen, judged by what the file holds now. */
export function saveConflict(
  current: Uint8Array | undefined,
  expected: string,
): Extract<WriteResult, { ok: false }> | undefined {
  if (!current) return { ok: false, conflict: 'deleted' }
  return fingerprint(current) === expected ? undefined : { ok: false, conflict: 'changed' }
}

/** The same, read at once: nothing else of this process can change the file before the save. */
function conflictAt(abs: string, info: Stats | undefined, expected: string): ReturnType<typeof saveConflict> {
  // A file that grew by gigabytes is not read to learn that it changed.
  if (info && !isOfSize(expected, info.size)) return { ok: false, conflict: 'changed' }
  let current: Uint8Array | undefined
  try {
    current = readFileSync(abs)
  } catch {}
  return saveConflict(current, expected)
}

/**
 * Replaces what an open file holds, without emptying it first: nobody reads an empty file meanwhile. What goes beyond
 * the old end is written first, since a full disk refuses that while the old content still stands.
 */
function overwrite(file: number, bytes: Uint8Array): void {
  const { size } = fstatSync(file)
  try {
    writeRange(file, bytes, size, bytes.length)
  } catch (error) {
    ftruncateSync(file, size)
    throw error
  }
  writeRange(file, bytes, 0, Math.min(size, bytes.length))
  ftruncateSync(file, bytes.length)
}

function writeRange(file: number, bytes: Uint8Array, from: number, to: number): void {
  for (let at = from; at < to; ) at += writeSync(file, bytes, at, to - at, at)
}

/** Some network places and virtual folders keep files, yet have no way to be asked for it. */
const CANNOT_FLUSH = ['EINVAL', 'ENOTSUP', 'ENOSYS']

/** Waits until the disk itself has the content: a power cut could else leave the old text with pieces of the new. */
async function flush(file: number): Promise<void> {
  try {
    await promisify(fdatasync)(file)
  } catch (error) {
    if (!CANNOT_FLUSH.includes(codeOf(error))) throw error
  }
}

/** The other content reaches the disk at once: so must the only copy of what it replaces. */
async function flushCopy(path: string): Promise<void> {
  // Windows flushes only what is open for writing; elsewhere that would refuse the copy of a read-only file.
  const file = await open(path, windows ? 'r+' : 'r')
  try {
    await flush(file.fd)
  } finally {
    await file.close()
  }
}

/** Writes a new file with the rights of the one that it is to replace. */
async function writeFlushed(
  path: string,
  bytes: Uint8Array,
  before: Stats | undefined,
  canRun: boolean,
): Promise<void> {
  const file = await open(path, 'wx', canRun ? 0o777 : 0o666)
  try {
    await file.writeFile(bytes)
    if (before && !windows) await file.chmod(before.mode & 0o7777)
    await flush(file.fd)
  } finally {
    await file.close()
  }
}

/**
 * One project folder, and every file operation of the code panels in it. Nothing outside the folder or inside `.git` is
 * reached, whatever links say, and what is given up goes to the system's trash. Whether the person asked for it was
 * verified before.
 */
export class Workspace {
  readonly root: string
  readonly rules: IgnoreRules
  /** How many connections share this workspace; whoever shares it counts. */
  refs = 0
  readonly #deps: WorkspaceDeps
  #watcher: FolderWatcher | undefined
  /** Of git's folders outside this one: in a worktree, a submodule or a subfolder, commits and branches show only there. */
  readonly #gitWatchers = new Map<string, FolderWatcher>()
  readonly #listeners = new Set<(change: FolderChange) => void>()
  #pending: FolderChange | undefined
  #flushTimer: NodeJS.Timeout | undefined
  readonly #ownWrites = new Map<string, { readonly at: number; readonly left: string | undefined }>()

  constructor(root: string, deps: WorkspaceDeps) {
    this.root = root
    this.rules = new IgnoreRules(root)
    this.#deps = deps
  }

  get name(): string {
    return basename(this.root) || this.root
  }

  /** A path as a page or an agent gave it, as a relative path of this folder. */
  rel(path: unknown): string {
    if (path === '') return ''
    // Where a name can hold a backslash, git may show such a file; read as a separator, it would name another one.
    const unclear = !windows && typeof path === 'string' && path.includes('\\')
    const rel = unclear ? undefined : toRelative(this.root, path, windows)
    if (rel === undefined) throw new PanelError(isOddName(this.root, path) ? ODD_NAME : OUTSIDE)
    if (hasGitSegment(rel)) throw new PanelError(IN_GIT)
    return rel
  }

  /** Where a relative path lies on the disk. `follow: false` is for what is done to a link itself. */
  resolve(rel: string, { follow = true }: { follow?: boolean } = {}): ResolvedPath {
    // A folder of this name that doesn't exist yet must not come into being either.
    if (hasGitSegment(rel)) throw new PanelError(IN_GIT)
    const away = diskNetworkLink(join(this.root, rel), this.root, this.root)
    if (away !== undefined) throw new PanelError(NETWORK_LINK_MESSAGE)
    const place = resolveInside(this.root, rel, diskProbe, pathRules, { follow, noGit: true })
    if (place) return place
    // Moved, or on a disk that was taken out.
    if (!statSync(this.root, { throwIfNoEntry: false })) throw new PanelError(GONE)
    throw new PanelError(resolveInside(this.root, rel, diskProbe, pathRules, { follow }) ? IN_GIT : LEAVES)
  }

  async list(folder: unknown, showIgnored: boolean): Promise<Listing> {
    const { abs, rel } = this.resolve(this.rel(folder))
    const found = await readdir(abs, { withFileTypes: true }).catch((error) => {
      const code = codeOf(error)
      if (code === 'ENOENT') return []
      throw new PanelError(code === 'EACCES' || code === 'EPERM' ? 'Accès refusé à ce dossier.' : 'Dossier illisible.')
    })
    // A folder that was moved away, or its disk taken out, is followed again once it is back and looked at.
    if (rel === '' && !this.#watcher && this.#listeners.size > 0) this.#startWatching()
    this.#clearLeftovers(rel, found)
    const folderIgnored = rel !== '' && this.rules.ignored(rel, true)
    const entries: DirEntry[] = []
    // Whatever a full listing leaves out, the way into the folders stays.
    found.sort((a, b) => placeOf(a) - placeOf(b))
    for (const [index, entry] of found.entries()) {
      // Thousands of names against hundreds of patterns take a while: the process goes on with its other work between.
      if (index % 100 === 99) await setImmediate()
      const { name } = entry
      const link = entry.isSymbolicLink()
      if (isAlwaysHidden(name) || normalizeRel(name, windows) !== name) continue
      if (!link && !entry.isDirectory() && !entry.isFile()) continue
      const isDir = link ? await this.#leadsToFolder(join(abs, name), abs) : entry.isDirectory()
      const path = rel === '' ? name : `${rel}/${name}`
      const ignored = folderIgnored || this.rules.ignored(path, isDir)
      if (ignored && !showIgnored) continue
      entries.push({ name, path, type: isDir ? 'dir' : 'file', link, ignored })
      if (entries.length === MAX_ENTRIES) break
    }
    entries.sort((a, b) => (a.type === b.type ? byName.compare(a.name, b.name) : a.type === 'dir' ? -1 : 1))
    return { entries, truncated: entries.length === MAX_ENTRIES }
  }

  async #leadsToFolder(link: string, folder: string): Promise<boolean> {
    if (diskNetworkLink(link, this.root, folder) !== undefined) return false
    return stat(link).then(
      (info) => info.isDirectory(),
      () => false,
    )
  }

  #file(path: unknown): string {
    const rel = this.rel(path)
    if (rel === '') throw new PanelError(NO_FILE)
    return rel
  }

  async read(received: unknown): Promise<ReadResult> {
    const { abs, rel: path } = this.resolve(this.#file(received))
    const info = regularOrAbsent(abs)
    if (!info) return { kind: 'missing', path }
    const bytes = await readUpTo(abs, MAX_EDITOR_FILE)
    return bytes === 'too_big' ? { kind: 'too_big', path, size: info.size } : readResult(path, bytes)
  }

  /** The fingerprint of what the file holds now; nothing when it is gone, or no file that the editor reads. */
  async stamp(received: unknown): Promise<string | undefined> {
    const bytes = await this.bytesUpTo(this.rel(received), MAX_EDITOR_FILE)
    return bytes && bytes !== 'too_big' ? fingerprint(bytes) : undefined
  }

  async bytes(rel: string): Promise<Uint8Array | undefined> {
    const bytes = await this.bytesUpTo(rel, Number.POSITIVE_INFINITY)
    return bytes === 'too_big' ? undefined : bytes
  }

  async bytesUpTo(rel: string, max: number): Promise<Uint8Array | 'too_big' | undefined> {
    const { abs } = this.resolve(rel)
    try {
      regularOrAbsent(abs)
      return await readUpTo(abs, max)
    } catch {
      return undefined
    }
  }

  /**
   * Saves a text. `expected` names the content that it replaces; without it the file is made, or replaced whatever it
   * holds.
   */
  async write(
    received: unknown,
    text: string,
    encoding: TextEncoding,
    expected: string | undefined,
    force = false,
  ): Promise<WriteResult> {
    const rel = this.#file(received)
    if (encoding === 'latin1') {
      throw new PanelError('Ce fichier n’est pas en UTF-8 : il est ouvert en lecture seule.')
    }
    const bytes = encodeText(text, encoding)
    const replaces = force ? undefined : expected
    // What is replaced lies in a folder already.
    if (replaces === undefined) await this.#makeParent(rel)
    const place = this.resolve(rel)
    const info = regularOrAbsent(place.abs)
    const conflict = replaces === undefined ? undefined : conflictAt(place.abs, info, replaces)
    if (conflict) return conflict
    await this.#put(place, bytes)
    return { ok: true, fingerprint: fingerprint(bytes) }
  }

  /**
   * Writes in place, so that the file keeps its rights and a link stays a link. The last byte is written before anything
   * else can run: whoever looks at the place and calls this at once has no other save come between. Only the disk is
   * waited for, and the closing, which may send the file to a server.
   */
  async #put({ abs, rel }: ResolvedPath, bytes: Uint8Array, flags = 0): Promise<void> {
    // Marked on both sides of the work: the disk may take longer than a mark counts.
    this.markOwnWrite(rel)
    const file = openSync(abs, constants.O_WRONLY | constants.O_CREAT | NO_WAIT | flags)
    try {
      // A link may have taken a folder's place since the look: then a file elsewhere was opened, and stays as it is.
      if (fstatSync(file).ino !== statSync(this.resolve(rel).abs).ino) throw new PanelError(LEAVES)
      overwrite(file, bytes)
      await flush(file)
    } finally {
      await promisify(close)(file)
    }
    this.markWritten(rel)
  }

  async #makeParent(rel: string): Promise<void> {
    await mkdir(dirname(this.resolve(rel).abs), { recursive: true })
  }

  /**
   * Gives up the version of a file that is on the disk: it goes to the trash as a copy, and only then the other content
   * takes its place, at one stroke. Taken back from the trash, the copy never lands on the file itself. With `expected`
   * nothing else than that content is given up; null stands for no file. `canRun` is for one that is made anew.
   */
  async replaceKeepingCopy(
    rel: string,
    bytes: Uint8Array,
    expected?: string | null,
    canRun = false,
  ): Promise<{ trashed: boolean }> {
    const { abs } = this.resolve(rel)
    const before = regularOrAbsent(abs)
    if (before ? expected === null : typeof expected === 'string') throw new PanelError(HUNK_CHANGED)
    if (!before) await this.#makeParent(rel)
    await this.#withHolder(abs, rel, async (holder) => {
      if (before) await this.#trashCopy(abs, join(holder, basename(abs)), expected ?? undefined)
      const next = join(holder, ABANDON_NEXT)
      await writeFlushed(next, bytes, before, canRun)
      // A trash can take its time. What was written meanwhile is in no copy, and nobody gave it up.
      const place = this.resolve(rel)
      const now = regularOrAbsent(place.abs)
      if (now?.ino !== before?.ino || now?.mtimeMs !== before?.mtimeMs || now?.size !== before?.size) {
        throw new PanelError(HUNK_CHANGED)
      }
      this.markOwnWrite(rel)
      try {
        // A link stays one: what it leads to is replaced.
        renameSync(next, now ? realpathSync.native(place.abs) : place.abs)
      } catch {
        // Another program holds the file open, or it lies on another disk.
        await this.#put(place, bytes)
      }
      this.markWritten(rel)
    })
    return { trashed: before !== undefined }
  }

  /** Ends what a killed application had begun in a folder: the copies go to the trash after all. */
  #clearLeftovers(rel: string, entries: readonly Dirent[]): void {
    for (const entry of entries) {
      if (!ABANDON_FOLDERS.test(entry.name) || !entry.isDirectory()) continue
      const holder = posix.join(rel, entry.name)
      this.#clearLeftover(holder).catch((error) => log.warn('panneaux : copie abandonnée non rangée', codeOf(error)))
    }
  }

  async #clearLeftover(holder: string): Promise<void> {
    const { abs } = this.resolve(holder)
    if (abandonFolders.has(abs)) return
    abandonFolders.add(abs)
    try {
      const names = await readdir(abs)
      if (names.length > 0 && !names.includes(ABANDON_MARK)) return
      this.markOwnWrite(holder)
      const ours = [ABANDON_NEXT, ABANDON_MARK]
      for (const name of names) if (!ours.includes(name)) await this.#deps.trashItem(join(abs, name))
      for (const name of ours) await rm(join(abs, name), { force: true })
      await rmdir(abs)
      this.markOwnWrite(holder)
    } finally {
      abandonFolders.delete(abs)
    }
  }

  /** Gives a folder beside a file to work in, which is gone afterwards. */
  async #withHolder(abs: string, rel: string, run: (holder: string) => Promise<void>): Promise<void> {
    this.#clearLeftovers(posix.dirname(rel), await readdir(dirname(abs), { withFileTypes: true }).catch(() => []))
    const taken = isThere(join(dirname(abs), ABANDON_FOLDER))
    const holder = taken ? `${ABANDON_FOLDER}-${randomBytes(3).toString('hex')}` : ABANDON_FOLDER
    const holderRel = posix.join(posix.dirname(rel), holder)
    const holderAbs = join(dirname(abs), holder)
    this.markOwnWrite(holderRel)
    let made = false
    try {
      // At once after the look, since several files of a folder may be given up together.
      mkdirSync(holderAbs)
      made = true
      abandonFolders.add(holderAbs)
      writeFileSync(join(holderAbs, ABANDON_MARK), '')
      await run(holderAbs)
    } catch (error) {
      throw error instanceof PanelError ? error : new PanelError(TRASH_UNAVAILABLE_KEEP)
    } finally {
      if (made) {
        await rm(holderAbs, { recursive: true, force: true }).catch(() => {})
        abandonFolders.delete(holderAbs)
        this.markOwnWrite(holderRel)
      }
    }
  }

  async #trashCopy(abs: string, copy: string, expected: string | undefined): Promise<void> {
    await copyFile(abs, copy, constants.COPYFILE_EXCL)
    if (expected !== undefined && fingerprint(await readFile(copy)) !== expected) throw new PanelError(HUNK_CHANGED)
    await flushCopy(copy)
    await this.#deps.trashItem(copy)
  }

  async createFile(received: unknown): Promise<string> {
    const rel = validNewPath(received, windows)
    if (rel === undefined || hasGitSegment(rel)) throw new PanelError('Nom de fichier invalide.')
    await this.#makeParent(rel)
    try {
      await this.#put(this.resolve(rel), new Uint8Array(), constants.O_EXCL)
    } catch (error) {
      if (error instanceof PanelError) throw error
      throw new PanelError(codeOf(error) === 'EEXIST' ? 'Ce fichier existe déjà.' : 'Le fichier n’a pas pu être créé.')
    }
    return rel
  }

  async createDir(received: unknown): Promise<string> {
    const rel = validNewPath(received, windows)
    if (rel === undefined || hasGitSegment(rel)) throw new PanelError('Nom de dossier invalide.')
    const { abs } = this.resolve(rel)
    if (isThere(abs)) throw new PanelError('Ce dossier existe déjà.')
    await mkdir(abs, { recursive: true })
    return this.resolve(rel).rel
  }

  /** Gives an entry another name in its folder; a link gets the name itself. */
  async rename(received: unknown, newName: unknown): Promise<string> {
    const rel = this.rel(received)
    if (rel === '') throw new PanelError('Le dossier du projet ne se renomme pas ici.')
    const name = validName(newName, windows)
    if (name === undefined || isGitName(name)) throw new PanelError('Nom invalide.')
    const source = this.resolve(rel, { follow: false })
    const target = posix.join(posix.dirname(rel), name)
    if (target === rel) return rel
    const { abs } = this.resolve(target, { follow: false })
    if (isThere(abs) && !isOtherCase(source.abs, abs)) {
      throw new PanelError('Un fichier ou un dossier porte déjà ce nom.')
    }
    // At once after the look at the target: the system's rename replaces what it finds there.
    renameSync(source.abs, abs)
    this.markWritten(rel)
    this.markWritten(target)
    return target
  }

  async trash(received: unknown): Promise<void> {
    const rel = this.rel(received)
    if (rel === '') throw new PanelError('Le dossier du projet ne se supprime pas ici.')
    const { abs } = this.resolve(rel, { follow: false })
    // Whoever may not look must not be told that it is gone.
    if (!lstatSync(abs, { throwIfNoEntry: false })) {
      // A name in an old encoding is listed with this in place of some letters, and cannot be reached by that.
      if (rel.includes('\ufffd')) throw new PanelError('Fichier introuvable.')
      return
    }
    this.markOwnWrite(rel)
    try {
      await this.#deps.trashItem(abs)
    } catch {
      throw new PanelError(TRASH_UNAVAILABLE)
    }
    this.markWritten(rel)
  }

  reveal(received: unknown): void {
    const rel = this.rel(received)
    this.#deps.showItemInFolder(this.resolve(rel, { follow: rel === '' }).abs)
  }

  /** What changes at this path now is the application's doing. `left` is the state in which it leaves the file. */
  markOwnWrite(rel: string, left?: string): void {
    const now = steadyNow()
    // The latest stands last: a replacement in thousands of files must not look through all of them for each.
    this.#ownWrites.delete(rel)
    this.#ownWrites.set(rel, { at: now, left })
    for (const [path, { at }] of this.#ownWrites) {
      if (this.#ownWrites.size <= MAX_OWN_WRITES || now - at <= FORGET_OWN_WRITE_MS) return
      this.#ownWrites.delete(path)
    }
  }

  /** The same when it is done: whatever the file is from now on, another program made of it. */
  markWritten(rel: string): void {
    this.markOwnWrite(rel, stateOf(join(this.root, rel)))
  }

  /** Whether the application itself just changed this path, or a folder around it as a whole. */
  wroteRecently(rel: string): boolean {
    const now = steadyNow()
    for (let end = rel.length; end > 0; end = rel.lastIndexOf('/', end - 1)) {
      const mark = this.#ownWrites.get(rel.slice(0, end))
      if (!mark || now - mark.at >= OWN_WRITE_MS) continue
      if (mark.left === undefined) return true
      const abs = join(this.root, rel)
      // What lies in a folder that moved as a whole is as old as it was.
      if (end < rel.length ? ageOf(abs) >= now - mark.at : mark.left === stateOf(abs)) return true
    }
    return false
  }

  /** Tells every change on the disk from now on, in batches. The answer ends it. */
  onChange(listener: (change: FolderChange) => void): () => void {
    // One of its own for each caller, even when two bring the same function.
    const own = (change: FolderChange) => listener(change)
    this.#listeners.add(own)
    if (!this.#watcher) this.#startWatching()
    return () => this.#listeners.delete(own)
  }

  dispose(): void {
    this.#watcher?.close()
    this.#watcher = undefined
    this.#watchGit([])
    clearTimeout(this.#flushTimer)
    this.#flushTimer = undefined
    this.#pending = undefined
    this.#listeners.clear()
  }

  #startWatching(): void {
    try {
      const watcher = watchFolder(
        this.root,
        (name) => this.#onRaw(name),
        (error) => {
          watcher.close()
          if (this.#watcher !== watcher) return
          this.#watcher = undefined
          log.warn('panneaux : surveillance du dossier arrêtée', codeOf(error))
        },
      )
      this.#watcher = watcher
      this.#watchGit(this.#deps.gitOutside(this.root))
    } catch (error) {
      log.warn('panneaux : dossier non surveillé', codeOf(error))
    }
  }

  /** Watches these folders of git, and no others from now on. */
  #watchGit(folders: readonly string[]): void {
    for (const [folder, watcher] of this.#gitWatchers) {
      if (folders.includes(folder)) continue
      watcher.close()
      this.#gitWatchers.delete(folder)
    }
    for (const folder of folders) {
      if (this.#gitWatchers.has(folder)) continue
      try {
        const watcher = watchFolder(
          folder,
          // What a linked worktree has of its own lies in a folder of its name.
          (name) => this.#onRaw(name === null ? '.git' : `.git/${name.replace(/^worktrees[\\/][^\\/]+[\\/]/, '')}`),
          (error) => {
            watcher.close()
            if (this.#gitWatchers.get(folder) === watcher) this.#gitWatchers.delete(folder)
            log.warn('panneaux : surveillance du dépôt arrêtée', codeOf(error))
          },
          true,
        )
        this.#gitWatchers.set(folder, watcher)
      } catch (error) {
        log.warn('panneaux : dépôt non surveillé', codeOf(error))
      }
    }
  }

  #onRaw(name: string | null): void {
    this.#pending ??= { paths: new Set(), all: false, git: false, trust: false }
    classifyRaw(this.#pending, name, this.rules)
    this.#flushTimer ??= setTimeout(() => this.#flush(), BATCH_MS)
  }

  #flush(): void {
    const change = this.#pending
    this.#pending = undefined
    this.#flushTimer = undefined
    if (!change || (change.paths.size === 0 && !change.all && !change.git && !change.trust)) return
    // The repository may be another one now.
    if (change.trust && this.#watcher) this.#watchGit(this.#deps.gitOutside(this.root))
    for (const listener of [...this.#listeners]) {
      try {
        listener(change)
      } catch (error) {
        log.warn('panneaux : erreur d’un abonné aux changements', error)
      }
    }
  }
}

/** Whether both names are one entry, on a disk that takes capitals and small letters as the same. */
function isOtherCase(source: string, target: string): boolean {
  if (!['win32', 'darwin'].includes(process.platform) || source.toLowerCase() !== target.toLowerCase()) return false
  const [a, b] = [lstatSync(source, { bigint: true }), lstatSync(target, { bigint: true })]
  return a.dev === b.dev && a.ino === b.ino
}

/** What of git's own folder changes the picture that git gives. */
const GIT_STATE =
  /^\.git(?:$|\/(?:config|commondir)$|(?:\/modules\/.+)?\/(?:HEAD|index|packed-refs|MERGE_HEAD|FETCH_HEAD|refs(?:\/|$)))/i
/** What makes a folder a repository, or another one than before. */
const GIT_TRUST = /^\.git(?:\/(?:HEAD|objects|refs|commondir))?$/i

function classifyRaw(change: FolderChange, name: string | null, ignoreRules: IgnoreRules): void {
  if (name === null) {
    change.all = change.git = change.trust = true
    return
  }
  const path = name.replaceAll('\\', '/')
  const segments = path.split('/')
  if (isGitName(segments[0] ?? '')) {
    change.git ||= GIT_STATE.test(path)
    change.trust ||= GIT_TRUST.test(path)
    return
  }
  change.git = true
  if (segments.at(-1) === '.gitignore') ignoreRules.invalidate()
  if (change.paths.size < MAX_BATCH_PATHS || change.paths.has(path)) change.paths.add(path)
  else change.all = true
}
