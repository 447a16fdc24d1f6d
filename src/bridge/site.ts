import { contextBridge, ipcRenderer } from 'electron'

import { DESKTOP_EVENTS, DESKTOP_IPC } from '../shared/channels.ts'
import { isRecord } from '../shared/core/json.ts'
import { type BridgeConfig, readBridgeConfig } from '../shared/site/siteBridge.ts'
import { siteGlobals } from './site/globals.ts'
import { makeHost } from './site/host.ts'
import { replaceNotifications } from './site/notificationShim.ts'
import { watchPage } from './site/pageWatch.ts'
import { guardPasskeys } from './site/passkeyGuard.ts'
import { openPage, type PushToPage } from './site/world.ts'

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

function start(config: BridgeConfig): void {
  relayEvents()
  const host = makeHost(siteGlobals(config, ipcRenderer), ipcRenderer)
  const push: PushToPage = contextBridge.executeInMainWorld({ func: openPage, args: [host.plan, host.callBridge] })
  host.listen(push)
  if (config.surface === 'quick') watchEscape()
  else leaveHistoryToWindow()
  runInPage(replaceNotifications)
  runInPage(guardPasskeys)
  watchPage(ipcRenderer)
}

const config = readBridgeConfig(process.argv)
if (config && isSitePage(config.allowed)) start(config)
