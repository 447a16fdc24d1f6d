import { devKivoBin, findKivo, type LauncherCommand, testKivoCommand } from '../agent/kivoLauncher.ts'
import type { Basis } from '../slots.ts'

/** The agent to run; looked up at every call, since the person may install one meanwhile. */
export function kivoCommand({ installed }: Basis): LauncherCommand | null {
  const named = testKivoCommand(process.env, installed)
  return named !== undefined ? named : (devKivoBin(process.env, installed) ?? findKivo())
}
