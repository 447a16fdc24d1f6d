import type { Application } from '../application.ts'

type Login = Application['kivoLogin']

/** Links the agent to the person's account in a window of the site. */
export class AgentSignIn {
  readonly #application: Application

  constructor(application: Application) {
    this.#application = application
  }

  /** Says whether the person went through with it. */
  async run(cmd: Parameters<Login['start']>[0]): Promise<boolean> {
    const { authorizeWindow, kivoLogin, windows } = this.#application
    kivoLogin.cancel()
    // One that is still ending would swallow the next.
    if (kivoLogin.running) return false
    const { ok } = await new Promise<Parameters<Parameters<Login['start']>[2]>[0]>((done) => {
      kivoLogin.start(cmd, { onAuthorizeUrl: (address) => authorizeWindow.open(address) }, done)
    })
    authorizeWindow.close()
    if (ok) windows.current()?.showAndFocus()
    return ok
  }
}
