import { uniqueName } from '../documents/files.ts'

/** What a tab shows: a file, or a comparison of two of its versions. */
export type TabKind = 'file' | 'agent' | 'git' | 'gitStaged' | 'disk'

export interface TabPlace {
  readonly kind: TabKind
  readonly path: string
}

/** Returns the key that identifies a tab. Each path has at most one tab of each kind. */
export const tabKey = ({ kind, path }: TabPlace) => `${kind}:${path}`

/** Returns true when the text in the tab can be edited and saved. */
export const isEditable = ({ kind }: TabPlace) => kind !== 'gitStaged' && kind !== 'disk'

/** Returns the folder to show beside a file's name, when another open file has the same name. */
export function folderHint(tab: TabPlace, tabs: readonly TabPlace[]): string | undefined {
  if (tab.kind !== 'file') return undefined
  const at = tab.path.lastIndexOf('/')
  const name = tab.path.slice(at + 1)
  const isTwin = ({ kind, path }: TabPlace) =>
    kind === 'file' && path !== tab.path && path.slice(path.lastIndexOf('/') + 1) === name
  if (!tabs.some(isTwin)) return undefined
  return at < 0 ? '/' : tab.path.slice(0, at)
}

/** Returns the path of a file after `from` was renamed to `to`. A path outside `from` stays the same. */
export function renamedPath(path: string, from: string, to: string): string {
  return path === from || path.startsWith(`${from}/`) ? to + path.slice(from.length) : path
}

/** Returns this path if it is free, otherwise the same path with the first free number. */
export function freePath(path: string, isTaken: (path: string) => boolean): string {
  const folder = path.slice(0, path.lastIndexOf('/') + 1)
  return folder + uniqueName(path.slice(folder.length), (name) => isTaken(folder + name))
}

/**
 * Returns the new path of each file after `from` was renamed to `to`. If a renamed file takes the path of a deleted
 * one, the deleted one gets a free path, because both have unsaved text.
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
