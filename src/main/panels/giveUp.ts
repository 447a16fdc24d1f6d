import { randomBytes } from 'node:crypto'
import { constants, type Dirent, type Stats } from 'node:fs'
import { basename, dirname, join, posix } from 'node:path'
import { HUNK_CHANGED, PanelError } from '../../shared/panels/contract.ts'
import { fingerprint } from '../../shared/panels/text.ts'
import { log } from '../core/log.ts'
import {
  copyFile,
  mkdirSync,
  open,
  readdir,
  readFile,
  realpathSync,
  renameSync,
  rm,
  rmdir,
  writeFileSync,
} from '../core/personFiles.ts'
import type { DiskChanges } from './diskChanges.ts'
import { codeOf, isThere } from './diskProbe.ts'
import { flush, makeParent, regularOrAbsent, writeInPlace } from './fileContent.ts'
import type { FolderPaths } from './folderPaths.ts'

export interface Trash {
  /** Moves an entry to the system's trash. Rejects if that is impossible, and never deletes anything permanently. */
  trashItem(path: string): Promise<void>
}

const windows = process.platform === 'win32'

/** The abandon folder: a temporary folder next to a file that is being replaced. */
const ABANDON_FOLDER = '.kivo-versions-abandonnees'
const ABANDON_FOLDERS = /^\.kivo-versions-abandonnees(?:-[0-9a-f]{6})?$/
/**
 * Marks an abandon folder that is in use. When the person restores a version from the trash, the system may create the
 * folder again. It then has no mark and must be kept.
 */
const ABANDON_MARK = '.en-cours'
/** The name of the temporary file with the new content. */
const ABANDON_NEXT = '.a-venir'
/** The abandon folders that this process uses. Any other marked folder was left behind by a process that was killed. */
const abandonFolders = new Set<string>()

const TRASH_UNAVAILABLE = 'La corbeille n’est pas disponible : rien n’a été abandonné, le fichier reste tel quel.'

/**
 * Flushes a copy before it goes to the trash. The new content is flushed too, so a power cut could otherwise lose the
 * only copy of the old content.
 */
async function flushCopy(path: string): Promise<void> {
  // Windows flushes only files that are open for writing. Elsewhere, opening a read-only copy for writing would fail.
  const file = await open(path, windows ? 'r+' : 'r')
  try {
    await flush(file.fd)
  } finally {
    await file.close()
  }
}

/** Writes and flushes a new file with the permissions of the file that it will replace. */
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
 * Replaces files of a project folder. The old version of a file goes to the trash before the new one takes its place.
 */
export class FileVersions {
  readonly #paths: FolderPaths
  readonly #changes: DiskChanges
  readonly #trash: Trash

  constructor(paths: FolderPaths, changes: DiskChanges, trash: Trash) {
    this.#paths = paths
    this.#changes = changes
    this.#trash = trash
  }

  /**
   * Moves a copy of a file's current version to the trash and then replaces the file, atomically if possible. The copy
   * comes from a temporary folder, so restoring it from the trash never overwrites the file itself.
   *
   * `expected` is the fingerprint of the content that may be replaced, or null if there must be no file. Without it,
   * any content is replaced. `canRun` makes a new file executable.
   */
  async replaceKeepingCopy(
    rel: string,
    bytes: Uint8Array,
    expected?: string | null,
    canRun = false,
  ): Promise<{ trashed: boolean }> {
    const { abs } = this.#paths.resolve(rel)
    const before = regularOrAbsent(abs)
    if (before ? expected === null : typeof expected === 'string') throw new PanelError(HUNK_CHANGED)
    if (!before) await makeParent(this.#paths, rel)
    await this.#withHolder(abs, rel, async (holder) => {
      if (before) await this.#trashCopy(abs, join(holder, basename(abs)), expected ?? undefined)
      const next = join(holder, ABANDON_NEXT)
      await writeFlushed(next, bytes, before, canRun)
      // Moving the copy to the trash may take a while. If another program has changed the file since, its new content
      // is in no copy and must not be lost.
      const place = this.#paths.resolve(rel)
      const now = regularOrAbsent(place.abs)
      if (now?.ino !== before?.ino || now?.mtimeMs !== before?.mtimeMs || now?.size !== before?.size) {
        throw new PanelError(HUNK_CHANGED)
      }
      this.#changes.markOwnWrite(rel)
      try {
        // A link is kept, and its target is replaced.
        renameSync(next, now ? realpathSync.native(place.abs) : place.abs)
      } catch {
        // The rename fails if another program has the file open, or if the file is on another disk.
        await writeInPlace(this.#paths, this.#changes, place, bytes)
      }
      this.#changes.markWritten(rel)
    })
    return { trashed: before !== undefined }
  }

  /** Cleans up after an application that was killed during a replacement in this folder. Its copies go to the trash. */
  clearLeftovers(rel: string, entries: readonly Dirent[]): void {
    for (const entry of entries) {
      if (!ABANDON_FOLDERS.test(entry.name) || !entry.isDirectory()) continue
      const holder = posix.join(rel, entry.name)
      this.#clearLeftover(holder).catch((error) => log.warn('panneaux : copie abandonnée non rangée', codeOf(error)))
    }
  }

  async #clearLeftover(holder: string): Promise<void> {
    const { abs } = this.#paths.resolve(holder)
    if (abandonFolders.has(abs)) return
    abandonFolders.add(abs)
    try {
      const names = await readdir(abs)
      if (names.length > 0 && !names.includes(ABANDON_MARK)) return
      this.#changes.markOwnWrite(holder)
      const ours = [ABANDON_NEXT, ABANDON_MARK]
      for (const name of names) if (!ours.includes(name)) await this.#trash.trashItem(join(abs, name))
      for (const name of ours) await rm(join(abs, name), { force: true })
      await rmdir(abs)
      this.#changes.markOwnWrite(holder)
    } finally {
      abandonFolders.delete(abs)
    }
  }

  /** Runs a callback with a temporary folder next to the file, and removes that folder afterwards. */
  async #withHolder(abs: string, rel: string, run: (holder: string) => Promise<void>): Promise<void> {
    this.clearLeftovers(posix.dirname(rel), await readdir(dirname(abs), { withFileTypes: true }).catch(() => []))
    const taken = isThere(join(dirname(abs), ABANDON_FOLDER))
    const holder = taken ? `${ABANDON_FOLDER}-${randomBytes(3).toString('hex')}` : ABANDON_FOLDER
    const holderRel = posix.join(posix.dirname(rel), holder)
    const holderAbs = join(dirname(abs), holder)
    this.#changes.markOwnWrite(holderRel)
    let made = false
    try {
      // There is no `await` between the choice of the name and this line, because replacements may run concurrently.
      mkdirSync(holderAbs)
      made = true
      abandonFolders.add(holderAbs)
      writeFileSync(join(holderAbs, ABANDON_MARK), '')
      await run(holderAbs)
    } catch (error) {
      throw error instanceof PanelError ? error : new PanelError(TRASH_UNAVAILABLE)
    } finally {
      if (made) {
        await rm(holderAbs, { recursive: true, force: true }).catch(() => {})
        abandonFolders.delete(holderAbs)
        this.#changes.markOwnWrite(holderRel)
      }
    }
  }

  async #trashCopy(abs: string, copy: string, expected: string | undefined): Promise<void> {
    await copyFile(abs, copy, constants.COPYFILE_EXCL)
    if (expected !== undefined && fingerprint(await readFile(copy)) !== expected) throw new PanelError(HUNK_CHANGED)
    await flushCopy(copy)
    await this.#trash.trashItem(copy)
  }
}
