import type { CodeStatus } from '../../shared/site/kivoAI.ts'
import type { AgentSignIn } from '../app/agentSignIn.ts'
import { CodeBridgeError } from './codeBridgeError.ts'
import { kivoLogout, type LauncherCommand, readKivoStatus } from './kivoLauncher.ts'

export interface AgentAccountDeps {
  findKivo(): LauncherCommand | null
  /** Returns the agent's version, and whether it can be confined to one folder. */
  launcherInfo(cmd: LauncherCommand): Promise<{ version: string | null; pinFolder: boolean }>
  readonly agentSignIn: Pick<AgentSignIn, 'run'>
}

/** The account that the agent works for. The agent stores it, so the application asks the agent every time. */
export class AgentAccount {
  readonly #deps: AgentAccountDeps
  #status: Promise<CodeStatus> | undefined
  #signingIn: Promise<boolean> | undefined
  #signingOut: Promise<boolean> | undefined

  constructor(deps: AgentAccountDeps) {
    this.#deps = deps
  }

  /** Reads the account from the agent. Concurrent callers share the result. */
  status(): Promise<CodeStatus> {
    if (this.#status) return this.#status
    const status = this.#readStatus().finally(() => {
      if (this.#status === status) this.#status = undefined
    })
    this.#status = status
    return status
  }

  async #readStatus(): Promise<CodeStatus> {
    const cmd = this.#deps.findKivo()
    if (!cmd) return { installed: false, signedIn: false }
    const { version, pinFolder } = await this.#deps.launcherInfo(cmd)
    if (version === null) return { installed: true, signedIn: false, updateRequired: false }
    const known = { installed: true, version, updateRequired: !pinFolder } as const
    const account = await readKivoStatus(cmd, version)
    if (account.state !== 'ready') return { ...known, signedIn: false }
    return {
      ...known,
      signedIn: true,
      ...(account.email ? { account: account.email } : {}),
      ...(account.userId ? { accountId: account.userId } : {}),
      ...(account.cliStatus ? { cliStatus: account.cliStatus } : {}),
    }
  }

  /** Runs the agent's sign-in. Concurrent callers share it and its result. */
  async signIn(): Promise<{ signedIn: boolean }> {
    const cmd = this.#deps.findKivo()
    if (!cmd) return { signedIn: false }
    this.#signingIn ??= Promise.try(() => this.#deps.agentSignIn.run(cmd))
      .catch(() => false)
      .finally(() => {
        this.#signingIn = undefined
        this.#accountChanged()
      })
    if (!(await this.#signingIn)) return { signedIn: false }
    return this.#signedIn()
  }

  async signOut(): Promise<{ signedIn: boolean }> {
    const cmd = this.#deps.findKivo()
    if (!cmd) return { signedIn: false }
    if (this.#signingIn) throw new CodeBridgeError('busy', 'Une connexion de Kivo CLI est en cours.')
    // The agent's account status gives the result, because the command's exit code doesn't prove the sign-out.
    this.#signingOut ??= kivoLogout(cmd).finally(() => {
      this.#signingOut = undefined
      this.#accountChanged()
    })
    await this.#signingOut
    return this.#signedIn()
  }

  /** Drops the status request in flight, because it may report the previous account. */
  #accountChanged(): void {
    this.#status = undefined
  }

  async #signedIn(): Promise<{ signedIn: boolean }> {
    const { signedIn } = await this.status()
    return { signedIn }
  }
}
