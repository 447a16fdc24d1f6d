import type { GitState } from '../../shared/panels/git.ts'
import { type PrVerdict, prAvailability } from '../../shared/panels/pr.ts'
import type { OperationCall, OperationTable } from './operations.ts'

/** The letter that stands for what git says of each changed file. */
export async function gitLetters({ connections, conn }: OperationCall): Promise<Record<string, string>> {
  const state = await conn.git.state().catch(() => undefined)
  if (!state?.available || !state.repo) return {}
  const { branch, groups } = state
  connections.gitEvent(conn, branch.head ?? '', groups)
  const letters = new Map<string, string>()
  for (const { path, status } of groups.staged) letters.set(path, status)
  for (const { path, status } of groups.unstaged) letters.set(path, status === '?' ? 'U' : status)
  for (const { path } of groups.conflicts) letters.set(path, '!')
  return Object.fromEntries(letters)
}

/** Whether the agent can be asked for a pull request; without a state the folder is not trusted. */
export function prOf({ host, conn }: OperationCall, state: GitState | undefined): PrVerdict {
  const repo = state?.available && state.repo ? state : undefined
  const { live, version } = host.deps.cliOf(conn.owner, conn.connId)
  return prAvailability({
    trusted: state !== undefined,
    git: repo ? 'repo' : state?.available ? 'no_repo' : 'missing',
    remotes: repo?.remotes.length ?? 0,
    live,
    cliVersion: version ?? undefined,
    pageAccepts: host.accepts.get(conn.owner)?.has('command') === true,
  })
}

export const gitOperations: OperationTable = {
  gitDiff: {
    kinds: ['git', 'explorer'],
    trusted: true,
    run: ({ connections, conn, args }) => {
      const path = conn.ws.rel(args.path)
      connections.openInEditor(conn, { path, diff: 'git', ...(args.staged === true && { staged: true }) })
      return null
    },
  },
}
