import { app } from 'electron'

/** Given to the application by the system when it starts it at login. */
export const HIDDEN_ARG = '--hidden'

/** Whether nobody asked to see the application: the system started it at login. */
export function launchedHidden(argv: readonly string[]): boolean {
  if (argv.includes(HIDDEN_ARG)) return true
  if (process.platform !== 'darwin') return false
  try {
    return app.getLoginItemSettings().wasOpenedAtLogin
  } catch {
    return false
  }
}
