import { randomBytes } from 'node:crypto'
import type { Stats } from 'node:fs'
import { lstat, mkdir, open, rm } from 'node:fs/promises'
import { dirname } from 'node:path'
import {
  MAX_INSTRUCTIONS_BYTES,
  PanelError,
  PERSONAL_INSTRUCTIONS,
  type ReadResult,
  type WriteResult,
} from '../../shared/panels/contract.ts'
import { encodeText, fingerprint, type TextEncoding } from '../../shared/panels/text.ts'
import { besideOf, sweepBeside, writeWhole } from '../core/wholeFile.ts'
import { readResult, readUpTo, saveConflict } from './fileContent.ts'

const TOO_BIG = 'Fichier de consignes trop gros (1 Mo au plus).'

/**
 * The file with the person's own instructions for the agent, outside every project. Links are refused. A save replaces
 * an existing file atomically, so that the agent never reads only a part of the new text.
 */
export class PersonalFile {
  readonly abs: string

  constructor(abs: string) {
    this.abs = abs
  }

  /** Returns the data of the file, or undefined if there is none. Throws if it is a link or a folder. */
  async #info(): Promise<Stats | undefined> {
    const info = await lstat(this.abs).catch(() => undefined)
    if (info && !info.isFile()) throw new PanelError('Ce n’est pas un fichier.')
    return info
  }

  async bytes(): Promise<Uint8Array | undefined> {
    if (!(await this.#info())) return undefined
    const bytes = await readUpTo(this.abs, MAX_INSTRUCTIONS_BYTES)
    if (bytes === 'too_big') throw new PanelError(TOO_BIG)
    return bytes
  }

  async read(): Promise<ReadResult> {
    const bytes = await this.bytes()
    return bytes ? readResult(PERSONAL_INSTRUCTIONS, bytes) : { kind: 'missing', path: PERSONAL_INSTRUCTIONS }
  }

  async stamp(): Promise<string | undefined> {
    const bytes = await this.bytes().catch(() => undefined)
    return bytes && fingerprint(bytes)
  }

  async write(text: string, encoding: TextEncoding, expected: string | undefined, force = false): Promise<WriteResult> {
    const bytes = encodeText(text, encoding)
    if (bytes.length > MAX_INSTRUCTIONS_BYTES) throw new PanelError(TOO_BIG)
    const current = await this.bytes()
    if (expected !== undefined && !force) {
      const conflict = saveConflict(current, expected)
      if (conflict) return conflict
    }
    await mkdir(dirname(this.abs), { recursive: true })
    const info = await this.#info()
    // If another program has created the file since it was read, the exclusive `open` below reports a conflict.
    if (current && info) {
      const beside = besideOf(this.abs, randomBytes(6).toString('hex'))
      writeWhole(this.abs, bytes, { mode: info.mode & 0o7777, beside })
      await sweepBeside([this.abs])
      return { ok: true, fingerprint: fingerprint(bytes) }
    }
    const file = await open(this.abs, 'wx').catch((error: NodeJS.ErrnoException) => {
      if (error.code !== 'EEXIST') throw error
    })
    if (!file) return { ok: false, conflict: 'changed' }
    try {
      await file.writeFile(bytes)
      await file.datasync()
    } catch (error) {
      // If the disk is full, the file holds only a part of the text, and the agent would take it for the whole.
      await rm(this.abs, { force: true })
      throw error
    } finally {
      await file.close()
    }
    return { ok: true, fingerprint: fingerprint(bytes) }
  }
}
