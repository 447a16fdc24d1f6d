import { app, type WebContents } from 'electron'

import { isAppUrl } from '../../shared/site/urls.ts'
import { leaveFreely } from '../core/leaveFreely.ts'
import { log } from '../core/log.ts'

const RELOAD_MS = 800
const CUT_FALLBACK_MS = 300
const EMPTY = 'about:blank'

/** Whether the process renders a page of this application, so that it may be killed. */
function drawsPages(id: number): boolean {
  return id > 0 && id !== process.pid && app.getAppMetrics().some(({ pid, type }) => pid === id && type === 'Tab')
}

/** Stops a page at once, even if its scripts hang, and reloads it. `onGone` is called when the old page has ended. */
export function cutPage(contents: WebContents, allowedOrigins: readonly string[], onGone: () => void): void {
  const address = contents.getURL()
  const renderer = contents.getOSProcessId()
  const isOnSite = isAppUrl(address, allowedOrigins)
  let runs = true

  const onEnd = () => {
    runs = false
    onGone()
    setTimeout(() => {
      // A main window reloads its page after a crash by itself.
      if (contents.isDestroyed() || !contents.isCrashed() || contents.isLoading() || !isOnSite) return
      contents.loadURL(address).catch(() => {})
    }, RELOAD_MS)
  }
  const stillRuns = () => runs && !contents.isDestroyed() && !contents.isCrashed()
  const reload = () => {
    log.warn('partage d’écran : le rendu de la page coupée est encore là, page rechargée de force')
    // The old document runs until the next one has loaded. An empty page loads without a request, so it comes first.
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
