import { app, type WebContents } from 'electron'

import { isAppUrl } from '../../shared/site/urls.ts'
import { leaveFreely } from '../core/leaveFreely.ts'
import { log } from '../core/log.ts'

const RELOAD_MS = 800
const CUT_FALLBACK_MS = 300
const EMPTY = 'about:blank'

/** Whether that process draws a page of this application, and may be ended for it. */
function drawsPages(id: number): boolean {
  return id > 0 && id !== process.pid && app.getAppMetrics().some(({ pid, type }) => pid === id && type === 'Tab')
}

/**
 * Takes everything from a page at once, whatever its scripts do, and brings it back at its address. `onGone` is called
 * when nothing of the old page runs any more.
 */
export function cutPage(contents: WebContents, allowedOrigins: readonly string[], onGone: () => void): void {
  const address = contents.getURL()
  const renderer = contents.getOSProcessId()
  const isOnSite = isAppUrl(address, allowedOrigins)
  let runs = true

  const onEnd = () => {
    runs = false
    onGone()
    setTimeout(() => {
      // A main window has begun to bring its page back by itself.
      if (contents.isDestroyed() || !contents.isCrashed() || contents.isLoading() || !isOnSite) return
      contents.loadURL(address).catch(() => {})
    }, RELOAD_MS)
  }
  const stillRuns = () => runs && !contents.isDestroyed() && !contents.isCrashed()
  const reload = () => {
    log.warn('partage d’écran : le rendu de la page coupée est encore là, page rechargée de force')
    // A document runs until the next one has come. So an empty one comes first, for which nothing is requested.
    contents.once('did-navigate', (_event, url) => {
      contents.off('render-process-gone', onEnd)
      onGone()
      if (isOnSite && url === EMPTY) contents.loadURL(address).catch(() => {})
    })
    leaveFreely(contents)
    contents.loadURL(EMPTY).catch(() => {})
  }

  contents.once('render-process-gone', onEnd)
  try {
    contents.forcefullyCrashRenderer()
  } catch {}
  setTimeout(() => {
    if (!stillRuns()) return
    if (!drawsPages(renderer)) {
      reload()
      return
    }
    log.warn('partage d’écran : le rendu de la page coupée est encore là, processus arrêté')
    try {
      process.kill(renderer, 'SIGKILL')
    } catch {}
    setTimeout(() => {
      if (stillRuns()) reload()
    }, CUT_FALLBACK_MS)
  }, CUT_FALLBACK_MS)
}
