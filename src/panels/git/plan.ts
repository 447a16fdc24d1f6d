import type { GitChange, GitChanges } from '../../shared/panels/git.ts'

/** What a commit would contain now: the staged changes, or all changes when none is staged. */
export interface CommitPlan {
  readonly kind: 'staged' | 'all' | 'none'
  readonly n: number
  /** The paths that must be staged first. */
  readonly stagePaths: readonly string[]
}

/** Returns true for a repository inside this one. It is a folder, so the editor can't open it. */
export const isOwnRepository = ({ path, submodule }: GitChange) => submodule === true || path.endsWith('/')

/**
 * Returns the changes that "all" includes. Another repository inside this one is left out: git would store only its
 * commit id and none of its files, and a discard would move it to the trash with its history.
 */
export function allChanges(unstaged: readonly GitChange[]): GitChange[] {
  return unstaged.filter(({ path }) => !path.endsWith('/'))
}

/** Plans the next commit. A merge needs a commit even when it has changed no file. */
export function commitPlan({ staged, unstaged, conflicts }: GitChanges, merging = false): CommitPlan {
  if (staged.length > 0) return { kind: 'staged', n: staged.length, stagePaths: [] }
  const all = allChanges(unstaged)
  if (all.length === 0) {
    return { kind: merging && conflicts.length === 0 ? 'staged' : 'none', n: 0, stagePaths: [] }
  }
  return { kind: 'all', n: all.length, stagePaths: all.map(({ path }) => path) }
}

/** Returns true when git would refuse a branch with this name. An empty name is not an error yet. */
export function isBadBranchName(text: string): boolean {
  const name = text.trim()
  return name !== '' && (/[\s~^:?*[\\]|\.\.|@\{/.test(name) || /^[-/]/.test(name) || /(?:\/|\.lock|\.)$/.test(name))
}

/** Returns the remote branches without a local one. `name` doesn't contain the name of the remote. */
export function onlyRemote(remote: readonly string[], local: readonly { readonly name: string }[]) {
  const known = new Set(local.map(({ name }) => name))
  return remote
    .map((whole) => ({ whole, name: whole.slice(whole.indexOf('/') + 1) }))
    .filter(({ name }) => !known.has(name))
}
