import { versionAtLeast } from '../agent/kivoFacts.ts'

/** The first version of Kivo CLI that can prepare a pull request. */
const MIN_PR_CLI = '0.5.0'

export interface PrFacts {
  readonly trusted: boolean
  readonly git: 'missing' | 'no_repo' | 'repo'
  readonly remotes: number
  /** True when the agent of this session is running. */
  readonly live: boolean
  readonly cliVersion: string | undefined
  /** True when the Code page declared that it accepts the command. */
  readonly pageAccepts: boolean
}

type PrReason = 'untrusted' | 'no_git' | 'no_repo' | 'no_remote' | 'no_session' | 'old_cli' | 'old_page'

export type PrVerdict = { readonly ok: true } | { readonly ok: false; readonly reason: PrReason }

/** Checks whether the agent can prepare a pull request. The reason is the first requirement that is missing. */
export function prAvailability(facts: PrFacts): PrVerdict {
  const reason = whatIsMissing(facts)
  return reason ? { ok: false, reason } : { ok: true }
}

function whatIsMissing({ trusted, git, remotes, live, cliVersion, pageAccepts }: PrFacts): PrReason | undefined {
  if (!trusted) return 'untrusted'
  if (git === 'missing') return 'no_git'
  if (git === 'no_repo') return 'no_repo'
  if (remotes < 1) return 'no_remote'
  if (!live) return 'no_session'
  if (!cliVersion || !versionAtLeast(cliVersion, MIN_PR_CLI)) return 'old_cli'
  return pageAccepts ? undefined : 'old_page'
}

export const PR_REFUSED: Readonly<Record<PrReason, string>> = {
  untrusted: 'Faites d’abord confiance à ce dossier.',
  no_git: 'Git n’est pas installé sur cet ordinateur.',
  no_repo: 'Ce dossier n’est pas un dépôt Git.',
  no_remote: 'Ce dépôt n’a pas de dépôt distant.',
  no_session: 'Kivo CLI ne tourne pas dans ce dossier : ouvrez une session.',
  old_cli: `Créer la PR demande Kivo CLI ${MIN_PR_CLI} ou plus récent.`,
  old_page: 'La page Code ne sait pas encore recevoir /pr depuis la vue Git : tapez /pr dans la saisie de Kivo.',
}
