import { constants, type Dirent } from 'node:fs'
import { join, posix } from 'node:path'
import { setImmediate } from 'node:timers/promises'
import {
  type DirEntry,
  type Listing,
  MAX_EDITOR_FILE,
  PanelError,
  type ReadResult,
  type WriteResult,
} from '../../shared/panels/contract.ts'
import { hasGitSegment, isGitName, normalizeRel, validName, validNewPath } from '../../shared/panels/paths.ts'
import { encodeText, fingerprint, type TextEncoding } from '../../shared/panels/text.ts'
import { diskNetworkLink } from '../core/networkLinks.ts'
import { lstatSync, mkdir, readdir, renameSync, stat } from '../core/personFiles.ts'
import { DiskChanges, type GitPlaces } from './diskChanges.ts'
import { codeOf, isThere } from './diskProbe.ts'
import { conflictAt, makeParent, NO_FILE, readResult, readUpTo, regularOrAbsent, writeInPlace } from './fileContent.ts'
import { FolderPaths } from './folderPaths.ts'
import { FileVersions, type Trash } from './giveUp.ts'
import { IgnoreRules, isAlwaysHidden } from './ignoreRules.ts'

export interface WorkspaceDeps extends GitPlaces, Trash {
  showItemInFolder(path: string): void
}

const windows = process.platform === 'win32'

const MAX_ENTRIES = 5000
/** How long a listing may block the process before other work can run. */
const SLICE_MS = 8
const TRASH_UNAVAILABLE = 'La corbeille n’est pas disponible : rien n’a été supprimé.'

const byName = new Intl.Collator(undefined, { numeric: true, sensitivity: 'base' })

/** Returns the rank of an entry: folders come first, then links, because a link may lead to a folder. */
function placeOf(entry: Dirent): number {
  if (entry.isDirectory()) return 0
  return entry.isSymbolicLink() ? 1 : 2
}

/**
 * One project folder with all file operations of the code panels. They reach nothing outside the folder or inside
 * `.git`, not even through links, and move deleted files to the system's trash. Callers must first check that the
 * person requested the operation.
 */
export class Workspace extends FolderPaths {
  readonly rules: IgnoreRules
  readonly changes: DiskChanges
  readonly versions: FileVersions
  /** How many connections share this workspace. `PanelConnections` counts them. */
  refs = 0
  readonly #deps: WorkspaceDeps

  constructor(root: string, deps: WorkspaceDeps) {
    super(root)
    this.rules = new IgnoreRules(root)
    this.changes = new DiskChanges(root, this.rules, deps)
    this.versions = new FileVersions(this, this.changes, deps)
    this.#deps = deps
  }

  async list(folder: unknown, showIgnored: boolean): Promise<Listing> {
    const { abs, rel } = this.resolve(this.rel(folder))
    const found = await readdir(abs, { withFileTypes: true }).catch((error) => {
      const code = codeOf(error)
      if (code === 'ENOENT') return []
      throw new PanelError(code === 'EACCES' || code === 'EPERM' ? 'Accès refusé à ce dossier.' : 'Dossier illisible.')
    })
    if (rel === '') this.changes.resume()
    this.versions.clearLeftovers(rel, found)
    const folderIgnored = rel !== '' && this.rules.ignored(rel, true)
    const entries: DirEntry[] = []
    // If the listing is cut, it still contains the folders.
    found.sort((a, b) => placeOf(a) - placeOf(b))
    let began = performance.now()
    for (const entry of found) {
      // Matching thousands of names with thousands of patterns takes a while.
      if (performance.now() - began > SLICE_MS) {
        await setImmediate()
        began = performance.now()
      }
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
    const place = this.resolve(this.#file(received))
    const { abs, rel: path } = place
    const info = regularOrAbsent(abs)
    if (!info) return { kind: 'missing', path }
    const target = this.targetOf(place)
    const bytes = await readUpTo(abs, MAX_EDITOR_FILE)
    const result = bytes === 'too_big' ? ({ kind: bytes, path, size: info.size } as const) : readResult(path, bytes)
    return target === undefined ? result : { ...result, target }
  }

  /** Returns the fingerprint of a file's content, or undefined if the file is missing or the editor can't read it. */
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
   * Saves a text. `expected` is the fingerprint of the content that may be replaced. Without it, or with `force`, the
   * file is created or replaced in any case.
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
    // A file that is replaced already has a folder.
    if (replaces === undefined) await makeParent(this, rel)
    const place = this.resolve(rel)
    const info = regularOrAbsent(place.abs)
    const conflict = replaces === undefined ? undefined : conflictAt(place.abs, info, replaces)
    if (conflict) return conflict
    // The watcher reports the target of a link, not the link itself.
    await writeInPlace(this, this.changes, { ...place, rel: this.targetOf(place) ?? rel }, bytes)
    return { ok: true, fingerprint: fingerprint(bytes) }
  }

  async createFile(received: unknown): Promise<string> {
    const rel = validNewPath(received, windows)
    if (rel === undefined || hasGitSegment(rel)) throw new PanelError('Nom de fichier invalide.')
    await makeParent(this, rel)
    try {
      await writeInPlace(this, this.changes, this.resolve(rel), new Uint8Array(), constants.O_EXCL)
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

  /** Renames an entry within its folder. For a link, this renames the link itself. */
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
    // There is no `await` since the check of the target, because the system's rename replaces an existing file.
    renameSync(source.abs, abs)
    this.changes.markWritten(rel)
    this.changes.markWritten(target)
    return target
  }

  async trash(received: unknown): Promise<void> {
    const rel = this.rel(received)
    if (rel === '') throw new PanelError('Le dossier du projet ne se supprime pas ici.')
    const { abs } = this.resolve(rel, { follow: false })
    // This throws if the folder can't be read. Otherwise a missing permission would look like a missing file.
    if (!lstatSync(abs, { throwIfNoEntry: false })) {
      // In a name of an old encoding, U+FFFD replaces some letters. No file can be found by such a name.
      if (rel.includes('\ufffd')) throw new PanelError('Fichier introuvable.')
      return
    }
    this.changes.markOwnWrite(rel)
    try {
      await this.#deps.trashItem(abs)
    } catch {
      throw new PanelError(TRASH_UNAVAILABLE)
    }
    this.changes.markWritten(rel)
  }

  reveal(received: unknown): void {
    const rel = this.rel(received)
    this.#deps.showItemInFolder(this.resolve(rel, { follow: rel === '' }).abs)
  }
}

/** Returns true when both names belong to the same entry, because the file system ignores upper and lower case. */
function isOtherCase(source: string, target: string): boolean {
  if (!['win32', 'darwin'].includes(process.platform) || source.toLowerCase() !== target.toLowerCase()) return false
  const [a, b] = [lstatSync(source, { bigint: true }), lstatSync(target, { bigint: true })]
  return a.dev === b.dev && a.ino === b.ino
}
