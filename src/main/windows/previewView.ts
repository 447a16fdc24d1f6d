import { once } from 'node:events'
import { setTimeout as wait } from 'node:timers/promises'
import { type Session, type WebContents, WebContentsView } from 'electron'

import type { Rect, Size } from '../../shared/site/desktop.ts'
import { log } from '../core/log.ts'
import type { PageListeners } from '../previews/previewPage.ts'
import type { PreviewHost } from './options.ts'
import { PAGE_RIGHTS } from './pageRights.ts'
import { pageOf } from './windowState.ts'

interface PreviewViewOptions {
  readonly session: Session
  readonly devtools: boolean
}

/** The isolated world in which the element picker's script runs. The page's own scripts can't see it. */
const PICK_WORLD_ID = 1717
/** Chromium's error code for a load that was stopped or replaced by another one. */
const ABORTED = -3
/** How long a page may take to answer before it counts as hung. */
const ANSWER_MS = 1000
const END_MS = 3000

/** Creates the view of a preview directly above the site. */
export function createPreviewView(host: PreviewHost, options: PreviewViewOptions, listeners: PageListeners) {
  const view = new WebContentsView({
    webPreferences: {
      ...PAGE_RIGHTS,
      session: options.session,
      spellcheck: false,
      devTools: options.devtools,
    },
  })
  const { webContents } = view
  const { id } = webContents
  view.setBackgroundColor('#ffffff')
  view.setVisible(false)
  // WebRTC could otherwise bypass the proxy that all other traffic uses.
  webContents.setWebRTCIPHandlingPolicy('disable_non_proxied_udp')
  guard(webContents, listeners)
  report(webContents, listeners)
  const freed = freeing(webContents, listeners)
  host.attach(view)

  return {
    id,
    contents: webContents,
    get gone() {
      return pageOf(view) === undefined
    },
    get focused() {
      return pageOf(view)?.isFocused() === true
    },
    get address() {
      return pageOf(view)?.getURL() ?? ''
    },
    get title() {
      return pageOf(view)?.getTitle() ?? ''
    },
    get bounds() {
      return pageOf(view) && view.getVisible() ? view.getBounds() : undefined
    },
    load: async (address: string) => {
      await freed()
      await pageOf(view)?.loadURL(address)
    },
    reload: () => void freed().then(() => pageOf(view)?.reloadIgnoringCache()),
    canGoBack: () => pageOf(view)?.navigationHistory.canGoBack() === true,
    goBack: () => void freed().then(() => pageOf(view)?.navigationHistory.goBack()),
    place: (bounds: Rect) => {
      view.setBounds(bounds)
      const visible = bounds.width > 0 && bounds.height > 0
      view.setVisible(visible)
      if (!visible) host.letGo(view)
    },
    setScreen: (screen: Size | undefined) => {
      const contents = pageOf(view)
      if (!screen) contents?.disableDeviceEmulation()
      else contents?.enableDeviceEmulation({ ...OWN_VIEW, screenPosition: 'mobile', screenSize: screen })
    },
    capture: () => webContents.capturePage(),
    run: async (code: string): Promise<unknown> =>
      pageOf(view)?.executeJavaScriptInIsolatedWorld(PICK_WORLD_ID, [{ code }]),
    close: () => {
      host.detach(view)
      pageOf(view)?.close()
    },
  }
}

/** Chromium replaces a size or factor of 0 with the value of the view itself. */
const OWN_VIEW = {
  viewPosition: { x: 0, y: 0 },
  viewSize: { width: 0, height: 0 },
  deviceScaleFactor: 0,
  scale: 1,
}

/** Blocks navigation to addresses that the preview may not open, and reports new windows instead of opening them. */
function guard(contents: WebContents, listeners: PageListeners): void {
  const judge = (event: { readonly url: string; readonly isMainFrame: boolean; preventDefault(): void }) => {
    if (event.isMainFrame && !listeners.mayNavigate(event.url)) event.preventDefault()
  }
  contents.on('will-navigate', judge)
  contents.on('will-redirect', judge)
  contents.on('will-frame-navigate', (event) => {
    if (!event.isMainFrame && !listeners.mayNavigateFrame(event.url)) event.preventDefault()
  })
  contents.setWindowOpenHandler(({ url }) => {
    listeners.onOpen(url)
    return { action: 'deny' }
  })
  contents.on('will-attach-webview', (event) => event.preventDefault())
  // Without this, a page with unsaved input would silently block "reload" and "back".
  contents.on('will-prevent-unload', (event) => event.preventDefault())
  contents.on('before-input-event', (event, press) => {
    if (listeners.onKey(press)) event.preventDefault()
  })
  contents.on('before-mouse-event', (event, mouse) => {
    if (listeners.onMouse(mouse)) event.preventDefault()
  })
}

/**
 * Returns a function that kills the page's process if it hangs. The next document would otherwise wait for it forever.
 * Such a kill is not reported as a crash, because the next document loads right after it.
 */
function freeing(contents: WebContents, listeners: PageListeners): () => Promise<void> {
  let documents = 0
  let isEnding = false
  let running: Promise<void> | undefined
  contents.on('did-navigate', () => {
    documents++
  })
  contents.on('render-process-gone', () => {
    if (!isEnding) listeners.onCrash()
  })
  const free = async () => {
    if (contents.isDestroyed() || contents.isCrashed() || contents.getURL() === '') return
    const asked = documents
    const answers = contents.mainFrame.executeJavaScript('0').catch(() => {})
    const isSilent = await Promise.race([answers.then(() => false), wait(ANSWER_MS, true, { ref: false })])
    if (!isSilent || documents !== asked || contents.isDestroyed() || contents.isCrashed()) return
    log.warn('aperçu : la page ne répond pas, son processus est arrêté')
    isEnding = true
    const gone = once(contents, 'render-process-gone')
    contents.forcefullyCrashRenderer()
    await Promise.race([gone, wait(END_MS, undefined, { ref: false })])
    isEnding = false
  }
  return () => {
    running ??= free()
      .catch(() => {})
      .finally(() => {
        running = undefined
      })
    return running
  }
}

function report(contents: WebContents, listeners: PageListeners): void {
  contents.on('did-start-navigation', ({ isMainFrame, isSameDocument }) => {
    if (isMainFrame && !isSameDocument) listeners.onLeaving()
  })
  contents.on('did-navigate', () => listeners.onNavigated())
  contents.on('did-finish-load', () => listeners.onLoaded())
  contents.on('did-fail-load', (_event, code, description, _url, isMainFrame) => {
    if (isMainFrame && code !== ABORTED) listeners.onFailed(code, description)
  })
  contents.on('console-message', ({ level, message, sourceId, lineNumber }) => {
    listeners.onConsole(level, message, sourceId, lineNumber)
  })
  contents.on('input-event', (_event, input) => listeners.onInput(input))
}
