import { stat } from 'node:fs/promises'
import { posix } from 'node:path'

import { CodedError } from '../../shared/core/codedError.ts'
import { type DocKind, docKindOf, looksLike, MAX_DOC_BYTES } from '../../shared/documents/kinds.ts'
import type { MessageKey } from '../../shared/texts/messages.ts'
import type { RefusalText } from '../../shared/texts/refusals.ts'

const MAX_PATH_LENGTH = 4096
const CONTROL = /[\0-\x1f]/

/** A file that may be shown, with its content. */
export interface DocFile {
  readonly abs: string
  readonly name: string
  readonly kind: DocKind
  readonly bytes: Uint8Array
}

/** The reason why a file can't be shown. */
export interface DocRefusal {
  readonly ok: false
  readonly code: 'refused' | 'unsupported' | 'missing' | 'too_big'
  readonly message: { readonly key: MessageKey } | { readonly text: RefusalText }
}

/** Access to the project's folder. Its path functions throw a `CodedError` for a path that leads out of the folder. */
export interface FolderDisk {
  paths(folder: string): { rel(path: unknown): string; resolve(rel: string): { readonly abs: string } }
  read(abs: string, max: number): Promise<Uint8Array | 'too_big'>
}

const refuse = (code: DocRefusal['code'], key: MessageKey): DocRefusal => ({ ok: false, code, message: { key } })

function refusePath(text: RefusalText = 'Chemin refusé.'): DocRefusal {
  return { ok: false, code: 'refused', message: { text } }
}

function placeOf(folder: string, input: unknown, disk: FolderDisk): { abs: string; rel: string } | DocRefusal {
  if (typeof input !== 'string' || input === '' || input.length > MAX_PATH_LENGTH || CONTROL.test(input)) {
    return refusePath()
  }
  try {
    const paths = disk.paths(folder)
    const rel = paths.rel(input)
    return rel === '' ? refusePath() : { rel, abs: paths.resolve(rel).abs }
  } catch (error) {
    return refusePath(error instanceof CodedError ? error.message : undefined)
  }
}

/** Reads a file of the project's folder that a page wants to show. Rejects if the disk fails while reading. */
export async function readDocFile(
  folder: string,
  input: unknown,
  disk: FolderDisk,
): Promise<{ readonly ok: true; readonly file: DocFile } | DocRefusal> {
  const place = placeOf(folder, input, disk)
  if ('ok' in place) return place
  const { abs, rel } = place
  const name = posix.basename(rel)
  const kind = docKindOf(name)
  if (!kind) return refuse('unsupported', 'doc.unsupported')
  const info = await stat(abs).catch(() => undefined)
  if (!info?.isFile()) return refuse('missing', 'doc.notFile')
  const bytes = info.size > MAX_DOC_BYTES ? 'too_big' : await disk.read(abs, MAX_DOC_BYTES)
  if (bytes === 'too_big') return refuse('too_big', 'doc.tooBig')
  return looksLike(kind, bytes) ? { ok: true, file: { abs, name, kind, bytes } } : refuse('unsupported', 'doc.mismatch')
}
