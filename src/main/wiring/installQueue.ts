/*
 * Tells the install queue where the bundled files are, which release keys to use and how to start
 * its worker.
 */
import { app, utilityProcess } from 'electron'

import { PRODUCT_NAME } from '../../shared/config.ts'
import type { AppContext } from '../application.ts'
import type { InstallQueueDeps } from '../onboarding/installQueue.ts'
import { KIVO_RELEASE_KEYS } from '../onboarding/kivoRelease.ts'
import { bundleDirFor } from '../onboarding/setupActions.ts'

export function installQueueDeps({ installed, paths }: Pick<AppContext, 'installed' | 'paths'>): InstallQueueDeps {
  return {
    packaged: installed,
    bundleDir: bundleDirFor(installed, process.resourcesPath, app.getAppPath(), process.platform),
    keys: KIVO_RELEASE_KEYS,
    // Each call forks a new process, whose output is dropped. The service name is how the system's
    // process list can show it.
    startWorker: () => {
      const serviceName = `${PRODUCT_NAME} : installation de Kivo CLI`
      return utilityProcess.fork(paths.onboardingWorker, [], { serviceName, stdio: 'ignore' })
    },
  }
}
