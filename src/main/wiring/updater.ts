/*
 * Decides whether this installation can update itself, and gives the updater its feed, keys,
 * timing and notices. Support is worked out once, when these values are made, but the update
 * library is loaded only when load is called. A finished update is passed to the background part,
 * and a failed one becomes a notice to the person.
 */
import { createRequire } from 'node:module'
import { autoUpdater } from 'electron'
import updateKeys from '../../../update-keys.json' with { type: 'json' }
import { UPDATE_INTERVAL_MS, UPDATE_URL } from '../../shared/config.ts'
import { t } from '../../shared/texts/messages.ts'
import type { Application } from '../application.ts'
import { ownAppImage } from '../system/launcher.ts'
import { canReplace } from '../updates/appImage.ts'
import type { UpdaterDeps } from '../updates/updater.ts'

/** Returns true when this installation can replace itself with a newer one. */
function canUpdate(installed: boolean): boolean {
  const { KIVOAI_DISABLE_UPDATES, PORTABLE_EXECUTABLE_FILE } = process.env
  // Any non-empty path of a portable program rules updates out, but the switch counts only as
  // exactly "1".
  if (!installed || PORTABLE_EXECUTABLE_FILE || KIVOAI_DISABLE_UPDATES === '1') return false
  if (process.platform !== 'linux') return true
  const image = ownAppImage()
  // On Linux, both an own image and the ability to replace it are needed.
  return image !== undefined && canReplace(image)
}

export function updaterDeps(application: Application): UpdaterDeps {
  const { context, lifecycle, notifications, platform } = application
  const { installed, lang } = context
  return {
    supported: canUpdate(installed),
    isMac: process.platform === 'darwin',
    isWindows: process.platform === 'win32',
    keys: updateKeys.keys,
    feedUrl: UPDATE_URL,
    intervalMs: UPDATE_INTERVAL_MS,
    silentMs: 60_000,
    load: () => {
      // The package is not part of the bundle, because it loads files of its own.
      const load = createRequire(import.meta.url)
      // The three modules are merged into one object, so on equal names the later one wins.
      return {
        library: load('electron-updater').autoUpdater,
        parts: {
          ...load('electron-updater/out/providers/GenericProvider.js'),
          ...load('electron-updater/out/providers/Provider.js'),
          ...load('electron-updater/out/util.js'),
        },
        system: autoUpdater,
      }
    },
    // Reads the background part at the time of the call, unlike the parts taken out above.
    onReady: (version) => application.background.updateReady(version),
    onFailed: () => {
      notifications.notice({
        title: t(lang, 'notify.updateFailed'),
        body: t(lang, platform.runsElsewhere() ? 'notify.updateFailedMove' : 'notify.updateFailedBody'),
        always: true,
      })
    },
    image: process.platform === 'linux' ? ownAppImage() : undefined,
    lifecycle,
  }
}
