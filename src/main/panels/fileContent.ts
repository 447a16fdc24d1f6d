import { close, constants, fdatasync, fstatSync, ftruncateSync, type Stats, writeSync } from 'node:fs'
import { dirname } from 'node:path'
import { promisify } from 'node:util'
import { PanelError, type ReadResult, type WriteResult } from '../../shared/panels/contract.ts'
import type { ResolvedPath } from '../../shared/panels/paths.ts'
import { decodeText, fingerprint, isOfSize } from '../../shared/panels/text.ts'
import { mkdir, open, openSync, readFileSync, statSync } from '../core/personFiles.ts'
import type { DiskChanges } from './diskChanges.ts'
import { codeOf } from './diskProbe.ts'
import { type FolderPaths, LEAVES } from './folderPaths.ts'

export const NO_FILE = 'Ce n’est pas un fichier.'

/**
 * Returns the data of the file at a path, or undefined if nothing is there. Throws for anything else, because opening a
 * named pipe, for example, could block forever.
 */
export function regularOrAbsent(abs: string): Stats | undefined {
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

/** The flag that keeps `open` from blocking if a named pipe has replaced the file. */
const NO_WAIT = constants.O_NONBLOCK ?? 0

/** How often a file is read again because another program changed it during the read. */
const MAX_REREADS = 3

/**
 * Returns a file's content, or `too_big` if it is larger than `max`. A file that another program keeps changing, such
 * as a growing log, is returned as far as it was read.
 */
export async function readUpTo(abs: string, max: number): Promise<Uint8Array | 'too_big'> {
  const file = await open(abs, constants.O_RDONLY | NO_WAIT)
  try {
    let info = await file.stat()
    for (let rereads = 0; ; rereads++) {
      if (!info.isFile()) throw new PanelError(NO_FILE)
      if (info.size > max) return 'too_big'
      const bytes = Buffer.alloc(info.size)
      let length = 0
      while (length < bytes.length) {
        const { bytesRead } = await file.read(bytes, length, bytes.length - length, length)
        if (bytesRead === 0) break
        length += bytesRead
      }
      const now = await file.stat()
      const isWhole = now.size === info.size && now.mtimeMs === info.mtimeMs
      if (isWhole || rereads === MAX_REREADS) return bytes.subarray(0, length)
      info = now
    }
  } finally {
    await file.close()
  }
}

/** Returns the result of the `read` operation for a file's content. */
export function readResult(path: string, bytes: Uint8Array): ReadResult {
  const decoded = decodeText(bytes)
  if (decoded.kind === 'binary') return { kind: 'binary', path, size: bytes.length }
  return { ...decoded, path, fingerprint: fingerprint(bytes), size: bytes.length }
}

/** Returns why a save must be refused, or undefined if the file still has the expected content. */
export function saveConflict(
  current: Uint8Array | undefined,
  expected: string,
): Extract<WriteResult, { ok: false }> | undefined {
  if (!current) return { ok: false, conflict: 'deleted' }
  return fingerprint(current) === expected ? undefined : { ok: false, conflict: 'changed' }
}

/**
 * Checks for a save conflict synchronously, so that no other code of this process can change the file before the save.
 */
export function conflictAt(abs: string, info: Stats | undefined, expected: string): ReturnType<typeof saveConflict> {
  // A different size proves the change. The file isn't read then, because it may have grown by gigabytes.
  if (info && !isOfSize(expected, info.size)) return { ok: false, conflict: 'changed' }
  let current: Uint8Array | undefined
  try {
    current = readFileSync(abs)
  } catch {}
  return saveConflict(current, expected)
}

/**
 * Replaces the content of an open file without emptying it first, so that no other program reads an empty file. The
 * part beyond the old end is written first: a full disk makes that write fail while the old content is still intact.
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

/** The errors of file systems that can't flush, such as some network drives and virtual folders. */
const CANNOT_FLUSH = ['EINVAL', 'ENOTSUP', 'ENOSYS']

/** Waits until the content is on the disk. Without this, a power cut could leave a mixture of old and new text. */
export async function flush(file: number): Promise<void> {
  try {
    await promisify(fdatasync)(file)
  } catch (error) {
    if (!CANNOT_FLUSH.includes(codeOf(error))) throw error
  }
}

export async function makeParent(paths: FolderPaths, rel: string): Promise<void> {
  await mkdir(dirname(paths.resolve(rel).abs), { recursive: true })
}

/**
 * Writes a file in place, so that it keeps its permissions and a link stays a link. The content is written before the
 * first `await`, so a caller that checks the file and immediately calls this function can't overwrite another save.
 * Only the flush and the close are asynchronous, because they may wait for a slow disk or a server.
 */
export async function writeInPlace(
  paths: FolderPaths,
  changes: DiskChanges,
  { abs, rel }: ResolvedPath,
  bytes: Uint8Array,
  flags = 0,
): Promise<void> {
  // The write is marked before and after, because the flush may take longer than a mark is valid.
  changes.markOwnWrite(rel)
  const file = openSync(abs, constants.O_WRONLY | constants.O_CREAT | NO_WAIT | flags)
  try {
    // If a link has replaced a folder since the check, the open file is outside the project and must not be changed.
    if (fstatSync(file).ino !== statSync(paths.resolve(rel).abs).ino) throw new PanelError(LEAVES)
    overwrite(file, bytes)
    await flush(file)
  } finally {
    await promisify(close)(file)
  }
  changes.markWritten(rel)
}
