import { uniqueName } from '../documents/files.ts'

/** A file, or two versions of it side by side. */
export type TabKind = 'file' | 'agent' | 'git' | 'gitStaged' | 'disk'

export interface TabPlace {
  readonly kind: TabKind
  readonly path: string
}

/** One tab of each kind for a path. */
export const tabKey = ({ kind, path }: TabPlace) => `${kind}:${path}`

/** Only these can be written in, and saved. */
export const isEditable = ({ kind }: TabPlace) => kind !== 'gitStaged' && kind !== 'disk'

/** The folder that tells a file from others of its name among the tabs. */
export function folderHint(tab: TabPlace, tabs: readonly TabPlace[]): string | undefined {
  if (tab.kind !== 'file') return undefined
  const at = tab.path.lastIndexOf('/')
  const name = tab.path.slice(at + 1)
  const isTwin = ({ kind, path }: TabPlace) =>
    kind === 'file' && path !== tab.path && path.slice(path.lastIndexOf('/') + 1) === name
  if (!tabs.some(isTwin)) return undefined
  return at < 0 ? '/' : tab.path.slice(0, at)
}

/** Where a path lies after a file or folder got another name; the same path when it is not concerned. */
export function renamedPath(path: string, from: string, to: string): string {
  return path === from || path.startsWith(`${from}/`) ? to + path.slice(from.length) : path
}

/** This path, or the first numbered one beside it that is free. */
export function freePath(path: string, isTaken: (path: string) => boolean): string {
  const folder = path.slice(0, path.lastIndexOf('/') + 1)
  return folder + uniqueName(path.slice(folder.length), (name) => isTaken(folder + name))
}

/**
 * The new path of each of these files after a file or folder got another name. A file that is gone from the disk, and whose
 * name another one took, gets a free path: both have unsaved text.
 */
export function renamedPaths(paths: readonly string[], from: string, to: string): ReadonlyMap<string, string> {
  const moved = new Map(paths.map((path) => [path, renamedPath(path, from, to)]))
  const taken = new Set(moved.values())
  for (const path of paths) {
    const isReplaced = moved.get(path) === path && paths.some((one) => one !== path && moved.get(one) === path)
    if (!isReplaced) continue
    const free = freePath(path, (one) => taken.has(one))
    taken.add(free)
    moved.set(path, free)
  }
  return moved
}
