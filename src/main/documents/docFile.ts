import { stat } from 'node:fs/promises'
import { posix } from 'node:path'

import { CodedError } from '../../shared/core/codedError.ts'
import { type DocKind, docKindOf, looksLike, MAX_DOC_BYTES } from '../../shared/documents/kinds.ts'
import type { MessageKey } from '../../shared/texts/messages.ts'
import type { RefusalText } from '../../shared/texts/refusals.ts'

const MAX_PATH_LENGTH = 4096
const CONTROL = /[\0-\x1f]/

/** A file that may be shown, with all that it holds. */
export interface DocFile {
  readonly abs: string
  readonly name: string
  readonly kind: DocKind
  readonly bytes: Uint8Array
}

/** Why a file is not shown. */
export interface DocRefusal {
  readonly ok: false
  readonly code: 'refused' | 'unsupported' | 'missing' | 'too_big'
  readonly message: { readonly key: MessageKey } | { readonly text: RefusalText }
}

/** The disk as the project's folder has it: the rules for its paths throw a `CodedError` for what leads out of it. */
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

/** Reads a file of the project's folder that a page wants shown. A disk that fails in the middle throws. */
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
