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
  /** Fails when the system has no trash or refuses; nothing is ever deleted for good. */
  trashItem(path: string): Promise<void>
}

const windows = process.platform === 'win32'

const ABANDON_FOLDER = '.kivo-versions-abandonnees'
const ABANDON_FOLDERS = /^\.kivo-versions-abandonnees(?:-[0-9a-f]{6})?$/
/** Lies in such a folder as long as it is in use. One that the trash made anew, for a version taken back, has none. */
const ABANDON_MARK = '.en-cours'
/** What is about to take the file's place. */
const ABANDON_NEXT = '.a-venir'
/** Those of this process: any other with the mark was left by one that was ended in the middle. */
const abandonFolders = new Set<string>()

const TRASH_UNAVAILABLE = 'La corbeille n’est pas disponible : rien n’a été abandonné, le fichier reste tel quel.'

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

/** Gives up versions of a folder's files: each goes to the trash before anything else takes its place. */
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
    const { abs } = this.#paths.resolve(rel)
    const before = regularOrAbsent(abs)
    if (before ? expected === null : typeof expected === 'string') throw new PanelError(HUNK_CHANGED)
    if (!before) await makeParent(this.#paths, rel)
    await this.#withHolder(abs, rel, async (holder) => {
      if (before) await this.#trashCopy(abs, join(holder, basename(abs)), expected ?? undefined)
      const next = join(holder, ABANDON_NEXT)
      await writeFlushed(next, bytes, before, canRun)
      // A trash can take its time. What was written meanwhile is in no copy, and nobody gave it up.
      const place = this.#paths.resolve(rel)
      const now = regularOrAbsent(place.abs)
      if (now?.ino !== before?.ino || now?.mtimeMs !== before?.mtimeMs || now?.size !== before?.size) {
        throw new PanelError(HUNK_CHANGED)
      }
      this.#changes.markOwnWrite(rel)
      try {
        // A link stays one: what it leads to is replaced.
        renameSync(next, now ? realpathSync.native(place.abs) : place.abs)
      } catch {
        // Another program holds the file open, or it lies on another disk.
        await writeInPlace(this.#paths, this.#changes, place, bytes)
      }
      this.#changes.markWritten(rel)
    })
    return { trashed: before !== undefined }
  }

  /** Ends what a killed application had begun in a folder: the copies go to the trash after all. */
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

  /** Gives a folder beside a file to work in, which is gone afterwards. */
  async #withHolder(abs: string, rel: string, run: (holder: string) => Promise<void>): Promise<void> {
    this.clearLeftovers(posix.dirname(rel), await readdir(dirname(abs), { withFileTypes: true }).catch(() => []))
    const taken = isThere(join(dirname(abs), ABANDON_FOLDER))
    const holder = taken ? `${ABANDON_FOLDER}-${randomBytes(3).toString('hex')}` : ABANDON_FOLDER
    const holderRel = posix.join(posix.dirname(rel), holder)
    const holderAbs = join(dirname(abs), holder)
    this.#changes.markOwnWrite(holderRel)
    let made = false
    try {
      // At once after the look, since several files of a folder may be given up together.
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
