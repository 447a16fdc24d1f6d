import { app, autoUpdater } from 'electron'

import type { Application } from './application.ts'
import { type HandOver, nextArguments } from './core/launch.ts'
import { log } from './core/log.ts'
import { startNext } from './system/startNext.ts'

/** How long the agents may take to save their conversations. */
const AGENTS_END_MS = 2500

/**
 * Registers what happens when the application quits, in this order. A quit that waits for the agents starts again
 * afterwards, so everything before that point must be safe to run twice.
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
  let isWaiting = false
  let hasWaited = false
  app.on('will-quit', (event) => {
    kivoLogin.cancel()
    // The person or the system may quit again meanwhile. That must not kill the agents before they have saved.
    if (isWaiting) {
      event.preventDefault()
      return
    }
    if (!hasWaited && (codeBridge.busy || application.codePanels.hasTerminals)) {
      isWaiting = true
      event.preventDefault()
      codeBridge
        .shutdown(AGENTS_END_MS)
        .catch((error) => log.warn('arrêt des sessions en échec', error))
        // A crashed agent leaves its terminals open.
        .then(() => application.codePanels.endTerminals())
        .finally(() => {
          isWaiting = false
          hasWaited = true
          // While this quit is being cancelled, a new one would be lost.
          setImmediate(() => app.quit())
        })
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
    startNext(nextArguments(process.argv, context.installed, nextStart))
  })
  app.on('quit', (_event, code) => log.info('fermeture : fin', code))
  process.on('exit', () => {
    codeBridge.killNow()
    application.kivoBotPc.killNow()
    kivoLogin.cancel(true)
  })

  // On macOS the windows are closed before `before-quit` is sent.
  autoUpdater.on('before-quit-for-update', () => {
    log.info('fermeture pour la mise à jour')
    prepareQuit()
  })
  app.on('window-all-closed', () => {
    if (process.platform !== 'darwin' && !lifecycle.quitting && windows.all.length === 0) app.quit()
  })
  app.on('activate', () => handOver.showMain?.())
}
