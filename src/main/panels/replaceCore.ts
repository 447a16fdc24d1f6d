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
  // A file and a link to it are the same file: replaced twice, the second time would hit what the first one wrote.
  const places = Map.groupBy(files, ({ path }) => placeOf(root, path))
  const changed = new Set<ReplaceFile>()
  const outcome = { files: 0, replaced: 0 }
  for (const [place, same] of places) {
    // The folders above it may lead elsewhere by now.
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
        // Kivo or another program may have written the file while its new content went to the disk.
        const now = look()
        isChanged = now?.ino !== info.ino || now.mtimeNs !== info.mtimeNs || now.size !== info.size
        if (isChanged) rmSync(from)
        else renameSync(from, to)
      },
    })
  } catch (error) {
    // One file that another program holds stops no replacement in the others.
    if (isRefusal(error)) return 0
    throw error
  }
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
