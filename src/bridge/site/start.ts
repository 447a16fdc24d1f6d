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

/** The buttons on the side of a mouse. */
const BACK_BUTTON = 3
const FORWARD_BUTTON = 4

/** Returns true for the site's own page in the main frame. A sandboxed file of the site gets nothing. */
function isSitePage(allowed: readonly string[]): boolean {
  return process.isMainFrame === true && self.origin === location.origin && allowed.includes(location.origin)
}

function runInPage(func: () => void): void {
  try {
    contextBridge.executeInMainWorld({ func })
  } catch {
    // The page keeps the browser's own behaviour.
  }
}

/** Passes events of the quick window and of the application's menus on to the page, as events of its window. */
function relayEvents(): void {
  ipcRenderer.on(DESKTOP_IPC.event, (_event, message: unknown) => {
    const type = isRecord(message) && DESKTOP_EVENTS.find((known) => known === message.type)
    if (type) window.dispatchEvent(new Event(`kivoai-desktop-${type}`))
  })
}

/** Hides the quick window on Escape, unless the page handles the key itself. */
function watchEscape(): void {
  const onKey = (event: KeyboardEvent) => {
    if (event.key !== 'Escape' || event.isComposing || !event.isTrusted) return
    setTimeout(() => {
      if (!event.defaultPrevented) ipcRenderer.invoke(DESKTOP_IPC.quickHide).catch(() => {})
    }, 0)
  }
  window.addEventListener('keydown', onKey, { capture: true })
}

/** Stops the browser from going back or forward. The window does that, and first asks if it would end the agent. */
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
 * Creates the globals of the site's page. Each kind of window has its own script, which passes `surface`. The process's
 * arguments may name that of another window, because one process may render the pages of several windows.
 */
export function startBridge(surface: Surface): void {
  const config = readBridgeConfig(process.argv)
  if (config && isSitePage(config.allowed)) start(config, surface)
}
