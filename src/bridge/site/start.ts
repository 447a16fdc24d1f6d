import { contextBridge, ipcRenderer } from 'electron'

import { DESKTOP_EVENTS, DESKTOP_IPC } from '../../shared/channels.ts'
import { isRecord } from '../../shared/core/json.ts'
import { type BridgeConfig, readBridgeConfig, type Surface } from '../../shared/site/siteBridge.ts'
import { siteGlobals } from './globals.ts'
import { makeHost } from './host.ts'
import { replaceNotifications } from './notificationShim.ts'
import { watchPage } from './pageWatch.ts'
import { guardPasskeys } from './passkeyGuard.ts'
import { openPage, type PushToPage } from './world.ts'

/** At the side of a mouse. */
const BACK_BUTTON = 3
const FORWARD_BUTTON = 4

/** Only the site's own page in the view itself is given anything; a file of the site that it keeps apart is not its page. */
function isSitePage(allowed: readonly string[]): boolean {
  return process.isMainFrame === true && self.origin === location.origin && allowed.includes(location.origin)
}

function runInPage(func: () => void): void {
  try {
    contextBridge.executeInMainWorld({ func })
  } catch {
    // The page keeps what it has.
  }
}

/** The quick window's events, and those of the application's menus, as events of the page's window. */
function relayEvents(): void {
  ipcRenderer.on(DESKTOP_IPC.event, (_event, message: unknown) => {
    const type = isRecord(message) && DESKTOP_EVENTS.find((known) => known === message.type)
    if (type) window.dispatchEvent(new Event(`kivoai-desktop-${type}`))
  })
}

/** Escape hides the quick window, unless the page uses the key itself. */
function watchEscape(): void {
  const onKey = (event: KeyboardEvent) => {
    if (event.key !== 'Escape' || event.isComposing || !event.isTrusted) return
    setTimeout(() => {
      if (!event.defaultPrevented) ipcRenderer.invoke(DESKTOP_IPC.quickHide).catch(() => {})
    }, 0)
  }
  window.addEventListener('keydown', onKey, { capture: true })
}

/** The browser would go back and forward by itself; the window does, and asks first where that would end the agent. */
function leaveHistoryToWindow(): void {
  const onRelease = (event: MouseEvent) => {
    if (event.button === BACK_BUTTON || event.button === FORWARD_BUTTON) event.preventDefault()
  }
  window.addEventListener('mouseup', onRelease, { capture: true })
}

function start(config: BridgeConfig, surface: Surface): void {
  relayEvents()
  const host = makeHost(siteGlobals(config, surface, ipcRenderer), ipcRenderer)
  const push: PushToPage = contextBridge.executeInMainWorld({ func: openPage, args: [host.plan, host.callBridge] })
  host.listen(push)
  if (surface === 'quick') watchEscape()
  else leaveHistoryToWindow()
  runInPage(replaceNotifications)
  runInPage(guardPasskeys)
  watchPage(ipcRenderer)
}

/**
 * Gives the site's page what that window has for it. The script says itself which window it is in, for the arguments are
 * those of the process, and that may draw the pages of several windows.
 */
export function startBridge(surface: Surface): void {
  const config = readBridgeConfig(process.argv)
  if (config && isSitePage(config.allowed)) start(config, surface)
}
