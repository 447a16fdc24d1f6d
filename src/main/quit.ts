import { app, autoUpdater } from 'electron'

import type { Application } from './application.ts'
import { type HandOver, nextArguments } from './core/launch.ts'
import { log } from './core/log.ts'
import { launcherPath } from './system/launcher.ts'

/** How long the agents may take to put their conversations away. */
const AGENTS_END_MS = 2500

/**
 * What happens as the application ends, in the order in which it does. A quit that waits for the agents begins anew
 * afterwards, so everything before that must bear to be done twice.
 */
export function registerQuit(application: Application, handOver: HandOver): void {
  const { authSessions, codeBridge, context, folderTrust, kivoLogin, lifecycle, windows } = application
  const prepareQuit = () => {
    lifecycle.prepareQuit()
    handOver.leaveToNextStart((args) => lifecycle.startAgain(args))
  }
  app.on('before-quit', () => {
    application.kivoBotPc.shutdown()
    log.info('fermeture demandée')
    prepareQuit()
    authSessions.cancel()
    context.settings.flush()
    folderTrust.flush()
  })
  let hasWaited = false
  app.on('will-quit', (event) => {
    kivoLogin.cancel()
    if (!hasWaited && codeBridge.busy) {
      hasWaited = true
      event.preventDefault()
      codeBridge
        .shutdown(AGENTS_END_MS)
        .catch((error) => log.warn('arrêt des sessions en échec', error))
        // Their terminals were closed with them.
        .then(() => application.codePanels.terminalsEnded())
        // A quit that is asked for while this one is still being called off would be lost.
        .finally(() => setImmediate(() => app.quit()))
      return
    }
    log.info('fermeture : fenêtres fermées')
    application.keepAwake.release()
    application.codePanels.shutdown()
    application.shortcuts.release()
    application.quickWindow.destroy()
    application.tray.destroy()
    const { nextStart } = lifecycle
    if (!nextStart) return
    log.info('fermeture : l’appli redémarrera')
    app.relaunch({ execPath: launcherPath(), args: nextArguments(process.argv, context.installed, nextStart) })
  })
  app.on('quit', (_event, code) => log.info('fermeture : fin', code))
  process.on('exit', () => {
    codeBridge.killNow()
    application.kivoBotPc.killNow()
    kivoLogin.cancel(true)
  })

  // On macOS the windows are closed before the application is told that it ends.
  autoUpdater.on('before-quit-for-update', () => {
    log.info('fermeture pour la mise à jour')
    prepareQuit()
  })
  app.on('window-all-closed', () => {
    if (process.platform !== 'darwin' && !lifecycle.quitting && windows.all.length === 0) app.quit()
  })
  app.on('activate', () => handOver.showMain?.())
}
