import { BrowserWindow, type Input, type WebContents } from 'electron'

import { CODE_IPC } from '../../shared/channels.ts'
import { cleanText } from '../../shared/site/desktop.ts'
import { isCodePath } from '../../shared/site/urls.ts'
import type { KeyAction } from '../../shared/windows/keys.ts'
import { openExternal } from '../site/openExternal.ts'
import type { SiteInputDeps } from '../site/siteInput.ts'
import type { ContextMenuOptions, Slots } from '../slots.ts'
import { quit } from './actions.ts'
import { openWindowOrFocus } from './openFolder.ts'
import { windowKey } from './windowKeys.ts'

const isMac = process.platform === 'darwin'

/** Two features that live outside the page learn of its keys, which still reach the page. */
function onKey({ quickWindow, dictation, onboarding, windows }: Slots, { id }: WebContents, press: Input): void {
  if (press.type === 'keyUp') {
    if (quickWindow?.isQuickSite(id)) dictation?.onKeyUp(press)
    return
  }
  const isPalette = (isMac ? press.meta : press.control) && !press.alt && press.key.toLowerCase() === 'k'
  if (isPalette && press.type === 'keyDown' && !press.isAutoRepeat && windows.windowOf(id)) {
    onboarding?.gestureSeen('palette')
  }
}

/** The quick window keeps few keys for itself; its page has the others. */
function quickKey(slots: Slots, contents: WebContents, action: KeyAction): (() => void) | undefined {
  if (action === 'reload' || action === 'reload-hard') return () => slots.quickWindow?.reload()
  if (action === 'close-window') return () => slots.quickWindow?.hide()
  if (action === 'devtools') return () => contents.openDevTools({ mode: 'detach' })
  return action === 'quit' ? () => void quit(slots) : undefined
}

/** Windows that only read a page of the site, and the one with the agent's sign-in, act on themselves. */
function viewerKey(slots: Slots, contents: WebContents, action: KeyAction): void {
  const window = BrowserWindow.fromWebContents(contents)
  const history = contents.navigationHistory
  const zoomBy = (step: number) => contents.setZoomLevel(contents.getZoomLevel() + step)
  const acts: Record<KeyAction, () => unknown> = {
    'new-window': () => slots.windows.open(),
    reload: () => contents.reload(),
    'reload-hard': () => contents.reload(),
    'zoom-in': () => zoomBy(0.5),
    'zoom-out': () => zoomBy(-0.5),
    'zoom-reset': () => contents.setZoomLevel(0),
    fullscreen: () => window?.setFullScreen(!window.isFullScreen()),
    'close-window': () => window?.close(),
    quit: () => quit(slots),
    devtools: () => contents.openDevTools({ mode: 'detach' }),
    back: () => history.canGoBack() && history.goBack(),
    forward: () => history.canGoForward() && history.goForward(),
    menu: () => {},
    settings: () => {},
  }
  acts[action]()
}

function contextMenuOptions(slots: Slots, contents: WebContents): ContextMenuOptions {
  const { lang, site, devtools } = slots.basis
  const isOnCode = () =>
    !contents.isDestroyed() &&
    slots.windows.windowOf(contents.id) !== undefined &&
    isCodePath(contents.getURL(), site.allowedOrigins)
  return {
    lang,
    allowedOrigins: site.allowedOrigins,
    devtools,
    onCodePage: isOnCode(),
    openExternal,
    askKivo: (text) => slots.quickWindow?.show({ text: cleanText(text) }),
    addToMessage: (text) => {
      if (isOnCode()) contents.send(CODE_IPC.addToMessage, { text: cleanText(text) })
    },
    openInNewWindow: (path) => openWindowOrFocus(slots, path),
  }
}

export function siteInputDeps(slots: Slots): SiteInputDeps {
  const { basis, gestures, pageOpens, agentStarts, quietHours, windows } = slots
  return {
    devtools: basis.devtools,
    followGestures: (contents) => gestures.attach(contents),
    onNewDocument: (owner) => quietHours.forget(owner),
    onDestroyed: (owner) => {
      pageOpens.forget(owner)
      agentStarts.forget(owner)
      quietHours.forget(owner)
      slots.reloadedAt.delete(owner)
    },
    onKey: (contents, press) => onKey(slots, contents, press),
    actionFor: (contents, action) => {
      if (slots.quickWindow?.isQuickSite(contents.id)) return quickKey(slots, contents, action)
      const window = windows.windowOf(contents.id)
      return () => (window ? windowKey(slots, window, action) : viewerKey(slots, contents, action))
    },
    onContextMenu: (contents, params) =>
      slots.menus?.showContextMenu(contents, params, contextMenuOptions(slots, contents)),
  }
}
