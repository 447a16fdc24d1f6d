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
