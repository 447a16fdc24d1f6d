import { join, posix, relative, sep, win32 } from 'node:path'
import { PanelError } from '../../shared/panels/contract.ts'
import { hasGitSegment, type ResolvedPath, resolveInside, toRelative } from '../../shared/panels/paths.ts'
import { diskNetworkLink, NETWORK_LINK_MESSAGE } from '../core/networkLinks.ts'
import { statSync } from '../core/personFiles.ts'
import { diskProbe } from './diskProbe.ts'

const windows = process.platform === 'win32'
const pathRules = windows ? win32 : posix

const IN_GIT = 'Chemin refusé : le dossier .git n’est pas modifiable ici.'
const OUTSIDE = 'Chemin refusé : il n’est pas dans le dossier du projet.'
const ODD_NAME =
  'Chemin refusé : Kivo Desktop n’ouvre aucun fichier dont le nom contient « : », « \\ » ou un retour à la ligne.'
export const LEAVES = 'Chemin refusé : il sort du dossier du projet (lien ou raccourci).'
const GONE = 'Ce dossier n’existe plus.'

/** Whether a path leads into the folder, but for characters that other systems cannot have in a name. */
function isOddName(root: string, path: unknown): boolean {
  if (windows || typeof path !== 'string' || /^file:/i.test(path)) return false
  return toRelative(root, path.replace(/[:\\\x01-\x1f\x7f]/g, '_'), windows) !== undefined
}

/** The paths of one project folder: none leads outside it or into `.git`, whatever links say. */
export class FolderPaths {
  readonly root: string

  constructor(root: string) {
    this.root = root
  }

  /** A path as a page or an agent gave it, as a relative path of this folder. */
  rel(path: unknown): string {
    if (path === '') return ''
    // Where a name can hold a backslash, git may show such a file; read as a separator, it would name another one.
    const unclear = !windows && typeof path === 'string' && path.includes('\\')
    const rel = unclear ? undefined : toRelative(this.root, path, windows)
    if (rel === undefined) throw new PanelError(isOddName(this.root, path) ? ODD_NAME : OUTSIDE)
    if (hasGitSegment(rel)) throw new PanelError(IN_GIT)
    return rel
  }

  /** Where a relative path lies on the disk. `follow: false` is for what is done to a link itself. */
  resolve(rel: string, { follow = true }: { follow?: boolean } = {}): ResolvedPath {
    // A folder of this name that doesn't exist yet must not come into being either.
    if (hasGitSegment(rel)) throw new PanelError(IN_GIT)
    const away = diskNetworkLink(join(this.root, rel), this.root, this.root)
    if (away !== undefined) throw new PanelError(NETWORK_LINK_MESSAGE)
    const place = resolveInside(this.root, rel, diskProbe, pathRules, { follow, noGit: true })
    if (place) return place
    // Moved, or on a disk that was taken out.
    if (!statSync(this.root, { throwIfNoEntry: false })) throw new PanelError(GONE)
    throw new PanelError(resolveInside(this.root, rel, diskProbe, pathRules, { follow }) ? IN_GIT : LEAVES)
  }

  /** The relative path under which the disk has a file of this folder, if a link on its own path leads there. */
  targetOf({ abs, rel }: ResolvedPath): string | undefined {
    try {
      const real = relative(diskProbe.realpath(this.root), diskProbe.realpath(abs)).replaceAll(sep, '/')
      return real === rel ? undefined : real
    } catch {
      return undefined
    }
  }
}
