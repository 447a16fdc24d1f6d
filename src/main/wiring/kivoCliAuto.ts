/*
 * Supplies the automatic update of the command line tool with its switch, its launcher functions
 * and its state file, and announces a finished update in the open windows.
 */
import { join } from 'node:path'

import { t } from '../../shared/texts/messages.ts'
import { kivoCommand, kivoEnv, kivoUpdate, readKivoVersion } from '../agent/kivoLauncher.ts'
import type { Application } from '../application.ts'
import type { KivoCliAutoUpdateDeps } from '../onboarding/kivoCliAuto.ts'

const NOTICE_MS = 30_000

/** Returns false when a test runs a development build, unless the test is about these updates. */
function mayUpdate(installed: boolean, { KIVOAI_DESKTOP_TEST, KIVOAI_DESKTOP_KIVO_AUTO }: NodeJS.ProcessEnv): boolean {
  // A development run with the test variable at '1' gives false. Setting the second variable to
  // '1' as well turns it back to true, and an installed build passes whatever the variables say.
  return installed || KIVOAI_DESKTOP_TEST !== '1' || KIVOAI_DESKTOP_KIVO_AUTO === '1'
}

export function kivoCliAutoDeps(application: Application): KivoCliAutoUpdateDeps {
  const { context, installQueue, onboarding, windows } = application
  const { appVersion, dataFolder, installed, lang, settings } = context
  return {
    // Both conditions are read at each call, so switching the setting off takes effect without a
    // restart.
    enabled: () => settings.get().kivoCliAutoUpdate && mayUpdate(installed, process.env),
    kivoCommand: () => kivoCommand(installed),
    kivoEnv,
    readKivoVersion,
    kivoUpdate,
    installQueue,
    onboarding,
    onUpdated: (version) => {
      const notice = t(lang, 'kivoCli.updatedNotice', { version })
      for (const window of windows.all) window.strip.showNotice(notice, NOTICE_MS)
    },
    stateFile: join(dataFolder, 'kivo-cli-update.json'),
    appVersion,
  }
}
