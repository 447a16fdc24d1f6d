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

/** Returns true when a path is inside the folder and is refused only because its name is invalid on other systems. */
function isOddName(root: string, path: unknown): boolean {
  if (windows || typeof path !== 'string' || /^file:/i.test(path)) return false
  return toRelative(root, path.replace(/[:\\\x01-\x1f\x7f]/g, '_'), windows) !== undefined
}

/** Resolves the paths of one project folder. Refuses paths that lead outside it or into `.git`, also through links. */
export class FolderPaths {
  readonly root: string

  constructor(root: string) {
    this.root = root
  }

  /** Converts a path from a page or an agent to a relative path of this folder. */
  rel(path: unknown): string {
    if (path === '') return ''
    // Outside Windows, a file name can contain a backslash. Read as a separator, it would name another file.
    const unclear = !windows && typeof path === 'string' && path.includes('\\')
    const rel = unclear ? undefined : toRelative(this.root, path, windows)
    if (rel === undefined) throw new PanelError(isOddName(this.root, path) ? ODD_NAME : OUTSIDE)
    if (hasGitSegment(rel)) throw new PanelError(IN_GIT)
    return rel
  }

  /** Returns where a relative path is on the disk. `follow: false` is for operations on a link itself. */
  resolve(rel: string, { follow = true }: { follow?: boolean } = {}): ResolvedPath {
    // This also prevents the creation of a `.git` folder that doesn't exist yet.
    if (hasGitSegment(rel)) throw new PanelError(IN_GIT)
    const away = diskNetworkLink(join(this.root, rel), this.root, this.root)
    if (away !== undefined) throw new PanelError(NETWORK_LINK_MESSAGE)
    const place = resolveInside(this.root, rel, diskProbe, pathRules, { follow, noGit: true })
    if (place) return place
    // The project folder was moved or deleted, or its disk was removed.
    if (!statSync(this.root, { throwIfNoEntry: false })) throw new PanelError(GONE)
    throw new PanelError(resolveInside(this.root, rel, diskProbe, pathRules, { follow }) ? IN_GIT : LEAVES)
  }

  /** Returns the real path of a file, relative to this folder, if the given path goes through a link. */
  targetOf({ abs, rel }: ResolvedPath): string | undefined {
    try {
      const real = relative(diskProbe.realpath(this.root), diskProbe.realpath(abs)).replaceAll(sep, '/')
      return real === rel ? undefined : real
    } catch {
      return undefined
    }
  }
}
