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

/** The file at a path, or nothing. Anything else there is refused: opening a named pipe, say, would wait for ever. */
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
export function conflictAt(abs: string, info: Stats | undefined, expected: string): ReturnType<typeof saveConflict> {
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
 * Writes in place, so that the file keeps its rights and a link stays a link. The last byte is written before anything
 * else can run: whoever looks at the place and calls this at once has no other save come between. Only the disk is
 * waited for, and the closing, which may send the file to a server.
 */
export async function writeInPlace(
  paths: FolderPaths,
  changes: DiskChanges,
  { abs, rel }: ResolvedPath,
  bytes: Uint8Array,
  flags = 0,
): Promise<void> {
  // Marked on both sides of the work: the disk may take longer than a mark counts.
  changes.markOwnWrite(rel)
  const file = openSync(abs, constants.O_WRONLY | constants.O_CREAT | NO_WAIT | flags)
  try {
    // A link may have taken a folder's place since the look: then a file elsewhere was opened, and stays as it is.
    if (fstatSync(file).ino !== statSync(paths.resolve(rel).abs).ino) throw new PanelError(LEAVES)
    overwrite(file, bytes)
    await flush(file)
  } finally {
    await promisify(close)(file)
  }
  changes.markWritten(rel)
}
