import {
  closeSync,
  constants,
  fstatSync,
  lstatSync,
  openSync,
  readlinkSync,
  readSync,
  realpathSync,
  statSync,
} from 'node:fs'
import { plainRealPath } from '../../shared/core/pathRules.ts'
import type { HeadRead, TrustProbe } from '../../shared/trust/folderTrust.ts'
import { diskNetworkLink } from '../core/networkLinks.ts'

const HEAD_BYTES = 255

/** Returns the result of `look`, or `otherwise` when the system refuses. */
function attempt<T, U>(look: () => T, otherwise: U): T | U {
  try {
    return look()
  } catch {
    return otherwise
  }
}

/** Returns the first bytes of a regular file. Never blocks, even if a named pipe has just replaced the file. */
function readStart(path: string, bytes: number, flags = 0): Buffer | undefined {
  const file = openSync(path, constants.O_RDONLY | (constants.O_NONBLOCK ?? 0) | flags)
  try {
    if (!fstatSync(file).isFile()) return undefined
    const buffer = Buffer.alloc(bytes)
    let length = 0
    for (let read = -1; read !== 0 && length < bytes; length += read) {
      read = readSync(file, buffer, length, bytes - length, null)
    }
    return buffer.subarray(0, length)
  } finally {
    closeSync(file)
  }
}

function readHead(path: string): HeadRead {
  const entry = lstatSync(path, { throwIfNoEntry: false })
  if (!entry) return { kind: 'absent' }
  if (entry.isSymbolicLink()) return { kind: 'link', target: readlinkSync(path) }
  if (entry.isDirectory()) return { kind: 'dir' }
  const start = entry.isFile() ? readStart(path, HEAD_BYTES, constants.O_NOFOLLOW ?? 0) : undefined
  return start ? { kind: 'file', start: start.toString('latin1') } : { kind: 'unreadable' }
}

/** The disk of this computer. Each call reads it again. */
export const diskProbe: TrustProbe = {
  isFile: (path) => attempt(() => statSync(path).isFile(), false),
  isDir: (path) => attempt(() => statSync(path).isDirectory(), false),
  exists: (path) => attempt(() => Boolean(lstatSync(path)), false),
  readText(path, maxBytes) {
    return attempt(() => {
      const entry = statSync(path)
      if (!entry.isFile() || entry.size > maxBytes) return undefined
      const text = readStart(path, entry.size + 1)
      return text?.length === entry.size ? text.toString('utf8') : undefined
    }, undefined)
  },
  // `native` returns the system's own spelling of each name, because paths are compared letter by letter.
  realpath: (path) => attempt(() => plainRealPath(realpathSync.native(path)), undefined),
  linkToNetwork: diskNetworkLink,
  readHead: (path) => attempt(() => readHead(path), { kind: 'unreadable' }),
}
