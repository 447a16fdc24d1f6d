import type { Application } from '../application.ts'

type Login = Application['kivoLogin']

/** Links the agent to the person's account. The person signs in on the site, in a window of its own. */
export class AgentSignIn {
  readonly #application: Application

  constructor(application: Application) {
    this.#application = application
  }

  /** Runs the sign-in. Resolves to true if the person completed it. */
  async run(cmd: Parameters<Login['start']>[0]): Promise<boolean> {
    const { authorizeWindow, kivoLogin, windows } = this.#application
    kivoLogin.cancel()
    // `start` does nothing while an earlier sign-in is still ending.
    if (kivoLogin.running) return false
    const { ok } = await new Promise<Parameters<Parameters<Login['start']>[2]>[0]>((done) => {
      kivoLogin.start(cmd, { onAuthorizeUrl: (address) => authorizeWindow.open(address) }, done)
    })
    authorizeWindow.close()
    if (ok) windows.current()?.showAndFocus()
    return ok
  }
}
