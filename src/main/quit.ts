import { app, autoUpdater } from 'electron'

import { log } from './core/log.ts'
import type { Slots } from './slots.ts'
import { prepareQuit, showMain } from './wiring/actions.ts'

/** How long the agents may take to put their conversations away. */
const AGENTS_END_MS = 2500

/**
 * What happens as the application ends, in the order in which it does. A quit that waits for the agents begins anew
 * afterwards, so everything before that must bear to be done twice.
 */
export function registerQuit(slots: Slots): void {
  app.on('before-quit', () => {
    slots.kivoBotPc?.shutdown()
    log.info('fermeture demandée')
    prepareQuit(slots)
    slots.authSessions.cancel()
    slots.basis.settings.flush()
    slots.folderTrust.flush()
  })
  let hasWaited = false
  app.on('will-quit', (event) => {
    slots.kivoLogin.cancel()
    if (!hasWaited && slots.codeBridge.busy) {
      hasWaited = true
      event.preventDefault()
      slots.codeBridge
        .shutdown(AGENTS_END_MS)
        .catch((error) => log.warn('arrêt des sessions en échec', error))
        // A quit that is asked for while this one is still being called off would be lost.
        .finally(() => setImmediate(() => app.quit()))
      return
    }
    log.info('fermeture : fenêtres fermées')
    slots.keepAwake?.release()
    slots.codePanels?.shutdown()
    slots.shortcuts?.release()
    slots.quickWindow?.destroy()
    slots.tray?.destroy()
  })
  app.on('quit', (_event, code) => log.info('fermeture : fin', code))
  process.on('exit', () => {
    slots.codeBridge.killNow()
    slots.kivoBotPc?.killNow()
    slots.kivoLogin.cancel(true)
  })

  // On macOS the windows are closed before the application is told that it ends.
  autoUpdater.on('before-quit-for-update', () => {
    log.info('fermeture pour la mise à jour')
    prepareQuit(slots)
  })
  app.on('window-all-closed', () => {
    if (process.platform !== 'darwin' && !slots.quitting && slots.windows.all.length === 0) app.quit()
  })
  app.on('activate', () => showMain(slots))
}
