import { devKivoBin, findKivo, type LauncherCommand, testKivoCommand } from '../agent/kivoLauncher.ts'
import type { KivoLoginOutcome } from '../agent/kivoLogin.ts'
import type { Basis, Slots } from '../slots.ts'

/** The agent to run; looked up at every call, since the person may install one meanwhile. */
export function kivoCommand({ installed }: Basis): LauncherCommand | null {
  const named = testKivoCommand(process.env, installed)
  return named !== undefined ? named : (devKivoBin(process.env, installed) ?? findKivo())
}

/** Links the agent to the person's account in a window of the site, and says whether they went through with it. */
export async function signInAgent(slots: Slots, cmd: LauncherCommand): Promise<boolean> {
  const { authorizeWindow, kivoLogin, windows } = slots
  kivoLogin.cancel()
  // One that is still ending would swallow the next.
  if (kivoLogin.running) return false
  const { ok } = await new Promise<KivoLoginOutcome>((done) => {
    kivoLogin.start(cmd, { onAuthorizeUrl: (address) => authorizeWindow.open(address) }, done)
  })
  authorizeWindow.close()
  if (ok) windows.current()?.showAndFocus()
  return ok
}
