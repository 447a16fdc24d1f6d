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
import { besideOf, isRefusal, writeWhole } from '../core/wholeFile.ts'
import { diskProbe } from './diskProbe.ts'

const windows = process.platform === 'win32'
const pathRules = windows ? win32 : posix

/**
 * Returns the real path of a project file. Returns undefined for a missing file, and for one outside the folder, in
 * `.git` or on the network.
 */
export function placeOf(root: string, path: string): string | undefined {
  const rel = normalizeRel(path, windows)
  if (rel === undefined || hasGitSegment(rel) || diskNetworkLink(join(root, rel), root, root) !== undefined)
    return undefined
  const place = resolveInside(root, rel, diskProbe, pathRules, { noGit: true })
  try {
    // A link is kept: only its target is written.
    return place && realpathSync.native(place.abs)
  } catch {
    return undefined
  }
}

/**
 * Replaces the chosen matches, file by file. Each file is replaced atomically and keeps its permissions, encoding and
 * line endings. Links are kept, and their targets are changed.
 */
export function runReplace(
  root: string,
  query: SearchQuery,
  matcher: RegExp,
  files: readonly ReplaceFile[],
  id: string,
): ReplaceOutcome {
  // A file and the links to it are one group, because a second replacement would find text of the first one.
  const places = Map.groupBy(files, ({ path }) => placeOf(root, path))
  const changed = new Set<ReplaceFile>()
  const outcome = { files: 0, replaced: 0 }
  for (const [place, same] of places) {
    // The file may be somewhere else by now, because a folder on its path was replaced by a link.
    if (place === undefined || placeOf(root, same[0]?.path ?? '') !== place) continue
    const targets = same.flatMap((file) => file.targets)
    const count = replaceIn(place, query, matcher, targets, id)
    if (count === 0) continue
    outcome.files += 1
    outcome.replaced += count
    for (const file of same) changed.add(file)
  }
  const paths = (isChanged: boolean) => files.filter((file) => changed.has(file) === isChanged).map(({ path }) => path)
  return { ...outcome, written: paths(true), skipped: paths(false) }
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
  try {
    writeWhole(place, encodeText(text, decoded.encoding), {
      mode: Number(info.mode & 0o7777n),
      beside: besideOf(place, id),
      place: (from, to) => {
        // The agent or another program may have changed the file while the temporary file was written.
        const now = look()
        isChanged = now?.ino !== info.ino || now.mtimeNs !== info.mtimeNs || now.size !== info.size
        if (isChanged) rmSync(from)
        else renameSync(from, to)
      },
    })
  } catch (error) {
    // If another program has this file open, the other files are still changed.
    if (isRefusal(error)) return 0
    throw error
  }
  return isChanged ? 0 : count
}

/**
 * Returns the decoded text of a file. Returns undefined if the file isn't writable, or if encoding the text again would
 * not give the same bytes.
 */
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
