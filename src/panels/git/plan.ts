import type { GitChange, GitChanges } from '../../shared/panels/git.ts'

/** What a commit would take now: what is staged, or else everything that changed. */
export interface CommitPlan {
  readonly kind: 'staged' | 'all' | 'none'
  readonly n: number
  /** What has to be staged first. */
  readonly stagePaths: readonly string[]
}

/** Whether it is a repository of its own inside this one, which is a folder to everybody but git. */
export const isOwnRepository = ({ path, submodule }: GitChange) => submodule === true || path.endsWith('/')

/**
 * What "all" means. Of a repository that lies inside this one, git would keep the commit's number and none of the files, and
 * the trash would take it whole, with its history.
 */
export function allChanges(unstaged: readonly GitChange[]): GitChange[] {
  return unstaged.filter(({ path }) => !path.endsWith('/'))
}

/** A merge wants its commit even when it was settled without taking anything. */
export function commitPlan({ staged, unstaged, conflicts }: GitChanges, merging = false): CommitPlan {
  if (staged.length > 0) return { kind: 'staged', n: staged.length, stagePaths: [] }
  const all = allChanges(unstaged)
  if (all.length === 0) {
    return { kind: merging && conflicts.length === 0 ? 'staged' : 'none', n: 0, stagePaths: [] }
  }
  return { kind: 'all', n: all.length, stagePaths: all.map(({ path }) => path) }
}

/** Whether git would refuse a branch of that name; an empty one is none yet. */
export function isBadBranchName(text: string): boolean {
  const name = text.trim()
  return name !== '' && (/[\s~^:?*[\\]|\.\.|@\{/.test(name) || /^[-/]/.test(name) || /(?:\/|\.lock|\.)$/.test(name))
}

/** The remote branches that have no local one, without the name of their remote in `name`. */
export function onlyRemote(remote: readonly string[], local: readonly { readonly name: string }[]) {
  const known = new Set(local.map(({ name }) => name))
  return remote
    .map((whole) => ({ whole, name: whole.slice(whole.indexOf('/') + 1) }))
    .filter(({ name }) => !known.has(name))
}
