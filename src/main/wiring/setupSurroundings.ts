import { app } from 'electron'
import { type Lang, pickLang } from '../../shared/texts/language.ts'
import type { SetupSurroundings } from '../onboarding/setupHelper.ts'

/** Returns what the installer's switches need. Electron is not ready in such a process, and never will be. */
export function setupSurroundings(): SetupSurroundings {
  return {
    packaged: app.isPackaged,
    resourcesPath: process.resourcesPath,
    appPath: app.getAppPath(),
    explorerMenu: async (on) => {
      const { explorerMenuAvailable, runExplorerMenuSetup } = await import('../system/explorerMenu.ts')
      return runExplorerMenuSetup(on, {
        available: explorerMenuAvailable(process.platform, app.isPackaged, process.env),
        exe: process.execPath,
        lang: systemLang(),
      })
    },
  }
}

function systemLang(): Lang {
  try {
    return pickLang(app.getPreferredSystemLanguages())
  } catch {
    return 'fr'
  }
}
