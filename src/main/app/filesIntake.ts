/*
 * Turns file paths into attachments with their content, and into reasons for those that are
 * refused. Each path is first examined without reading the file, then the attachments are picked
 * from what was found, and only those are read. The sizes are checked again on the bytes that were
 * read. File access goes through `IntakeFiles`, so a caller can replace single operations.
 */
import { createReadStream } from 'node:fs'
import { realpath, stat } from 'node:fs/promises'
import { dirname } from 'node:path'
import { buffer } from 'node:stream/consumers'

import {
  checkAttachPath,
  cleanAttachName,
  fits,
  type IntakeRefusal,
  MAX_ATTACH_FILE_BYTES,
  mimeTypeOf,
  pickAttachments,
  uniqueRefusals,
} from '../../shared/app/attachments.ts'
import { MAX_ATTACH_PATHS } from '../../shared/core/attach.ts'
import { plainRealPath } from '../../shared/core/pathRules.ts'
import type { AttachedFile, QuickPending } from '../../shared/site/kivoAI.ts'
import { log } from '../core/log.ts'
import { diskNetworkLink } from '../core/networkLinks.ts'

export interface IntakeFiles {
  /** Whether a link in the path leads to another computer. Following such a link would contact that computer. */
  leadsAway(path: string): boolean
  realPath(path: string): Promise<string>
  stat(path: string): Promise<{ readonly size: number; isFile(): boolean; isDirectory(): boolean }>
  /** Reads the whole file, or `max` + 1 bytes of a longer one. */
  read(path: string, max: number): Promise<Buffer>
}

export const realFs: IntakeFiles = {
  leadsAway: (path) => diskNetworkLink(path, dirname(path)) !== undefined,
  realPath: async (path) => plainRealPath(await realpath(path)),
  stat,
  // `end` is inclusive, so a longer file yields bytes 0 to `max`. The one extra byte shows that it
  // is over the limit, without loading the rest.
  read: (path, max) => buffer(createReadStream(path, { end: max })),
}

/**
 * A regular file that passed the checks. Path and name are those of the link's target, not of the
 * link.
 */
interface FoundFile {
  readonly path: string
  readonly name: string
  readonly size: number
}

/**
 * Returns the file, or the reason for refusing it. `leadsAway` must run before `realPath`, which
 * would already follow the link. The path rules apply twice, so a link `photo.png` to `outil.exe`
 * is refused as an executable.
 */
async function examine(raw: string, platform: string, files: IntakeFiles): Promise<FoundFile | IntakeRefusal> {
  const given = checkAttachPath(raw, platform)
  if (!given.ok) return given.reason
  try {
    if (files.leadsAway(given.path)) return 'network'
    const real = checkAttachPath(await files.realPath(given.path), platform)
    if (!real.ok) return real.reason
    const found = await files.stat(real.path)
    if (found.isDirectory()) return 'folder'
    return found.isFile() ? { path: real.path, name: cleanAttachName(real.name), size: found.size } : 'invalid'
  } catch {
    return 'unreadable'
  }
}

/** Reads the files that may be attached to a message, and returns the reasons why others may not. */
export async function readFilesIntake(
  paths: readonly string[],
  platform: string = process.platform,
  files: IntakeFiles = realFs,
): Promise<QuickPending> {
  // Paths beyond the maximum are not examined at all. One reason stands for all of them.
  const refused: IntakeRefusal[] = paths.length > MAX_ATTACH_PATHS ? ['too_many'] : []
  const found: FoundFile[] = []
  for (const path of paths.slice(0, MAX_ATTACH_PATHS)) {
    const file = await examine(path, platform, files)
    if (typeof file === 'string') refused.push(file)
    else found.push(file)
  }
  const picked = pickAttachments(found)
  refused.push(...picked.refused)

  const attached: AttachedFile[] = []
  let total = 0
  for (const { path, name } of picked.chosen) {
    // A failed read refuses this file only, and the loop goes on.
    const content = await files.read(path, MAX_ATTACH_FILE_BYTES).catch(() => undefined)
    if (!content) refused.push('unreadable')
    // Another program may have written to the file since its size was checked.
    else if (!fits(content.length, total)) refused.push('too_large')
    else {
      // Only attached bytes count, so a refused file takes no room from later ones.
      total += content.length
      attached.push({ name, type: mimeTypeOf(name), dataBase64: content.toString('base64'), size: content.length })
    }
  }
  log.info(
    'fichiers vers Kivo :',
    attached.length,
    'joint(s)',
    ...(refused.length > 0 ? [refused.length, 'refusé(s)'] : []),
  )
  return {
    source: 'files',
    ...(attached.length > 0 && { files: attached }),
    ...(refused.length > 0 && { refused: uniqueRefusals(refused) }),
  }
}
