/*
 * Creates the Explorer menu for this executable, or returns undefined where the system, the
 * installation or the environment rules it out.
 */
import { app } from 'electron'

import type { AppContext } from '../application.ts'
import { ExplorerMenu, explorerMenuAvailable, regPort } from '../system/explorerMenu.ts'

export function explorerMenu({ installed, lang }: AppContext): ExplorerMenu | undefined {
  if (!explorerMenuAvailable(process.platform, installed, process.env)) return undefined
  return new ExplorerMenu({ port: regPort, exe: app.getPath('exe'), lang })
}
