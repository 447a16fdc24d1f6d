import { accessSync, constants, readFileSync, realpathSync, renameSync, rmSync, statSync } from 'node:fs'
import { join, posix, win32 } from 'node:path'
import { hasGitSegment, normalizeRel, resolveInside } from '../../shared/panels/paths.ts'
import {
  applyReplacements,
  type ReplaceFile,
  type ReplaceOutcome,
  SEARCH_LIMITS,
  type SearchQuery,
} from '../../shared/panels/search.ts'
import { decodeText, encodeText } from '../../shared/panels/text.ts'
import { diskNetworkLink } from '../core/networkLinks.ts'
import { besideOf, writeWhole } from '../core/wholeFile.ts'
import { diskProbe } from './diskProbe.ts'

const windows = process.platform === 'win32'
const pathRules = windows ? win32 : posix

/** Where a file of the project really lies; nothing outside the folder, in `.git` or on the network. */
export function placeOf(root: string, path: string): string | undefined {
  const rel = normalizeRel(path, windows)
  if (rel === undefined || hasGitSegment(rel) || diskNetworkLink(join(root, rel), root, root) !== undefined)
    return undefined
  const place = resolveInside(root, rel, diskProbe, pathRules, { noGit: true })
  try {
    // A link keeps its place: what it leads to is written.
    return place && realpathSync.native(place.abs)
  } catch {
    return undefined
  }
}

/**
 * Replaces the chosen matches, file by file. Each file is there whole at every moment, as it was or as it should be, with its
 * rights, its encoding and its line ends; a link stays one.
 */
export function runReplace(
  root: string,
  query: SearchQuery,
  matcher: RegExp,
  files: readonly ReplaceFile[],
  id: string,
): ReplaceOutcome {
  const written: string[] = []
  const skipped: string[] = []
  /** A file and a link to it are the same file: replaced twice, the second time would hit what the first one wrote. */
  const done = new Set<string>()
  let replaced = 0
  for (const { path, targets } of files) {
    const place = placeOf(root, path)
    const count = place === undefined || done.has(place) ? 0 : replaceIn(place, query, matcher, targets, id)
    if (place !== undefined && count > 0) done.add(place)
    ;(count > 0 ? written : skipped).push(path)
    replaced += count
  }
  return { files: written.length, replaced, skipped, written }
}

function replaceIn(
  place: string,
  query: SearchQuery,
  matcher: RegExp,
  targets: ReplaceFile['targets'],
  id: string,
): number {
  const look = () => statSync(place, { throwIfNoEntry: false, bigint: true })
  const info = look()
  if (!info?.isFile() || info.size > SEARCH_LIMITS.maxFileBytes) return 0
  const decoded = read(place)
  if (!decoded) return 0
  const { text, count } = applyReplacements(decoded.text, matcher, query, targets)
  if (count === 0) return 0
  let isChanged = false
  writeWhole(place, encodeText(text, decoded.encoding), {
    mode: Number(info.mode & 0o7777n),
    beside: besideOf(place, id),
    place: (from, to) => {
      // Kivo or another program may have written the file while its new content went to the disk.
      const now = look()
      isChanged = now?.ino !== info.ino || now.mtimeNs !== info.mtimeNs || now.size !== info.size
      if (isChanged) rmSync(from)
      else renameSync(from, to)
    },
  })
  return isChanged ? 0 : count
}

/** What a file holds, if it may be written, and if all of it comes back when it is. */
function read(place: string) {
  try {
    accessSync(place, constants.W_OK)
    const bytes = readFileSync(place)
    const decoded = decodeText(bytes)
    if (decoded.kind !== 'text' || decoded.readOnly) return undefined
    return bytes.equals(encodeText(decoded.text, decoded.encoding)) ? decoded : undefined
  } catch {
    return undefined
  }
}
