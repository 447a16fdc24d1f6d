/*
 * Decides what keys and right clicks in a site page lead to. The same page can belong to the quick
 * window, a main window or neither, so each path first finds out which by the id of its contents.
 */
import type { Input, WebContents } from 'electron'

import { CODE_IPC } from '../../shared/channels.ts'
import type { Application } from '../application.ts'
import { type ContextMenuOptions, showContextMenu } from '../menus/contextMenu.ts'
import type { SiteInputDeps } from '../site/siteInput.ts'

const isMac = process.platform === 'darwin'

/** Passes the page's keys to dictation and the welcome assistant. The page gets them too. */
function onKey({ quickWindow, dictation, onboarding, pages }: Application, { id }: WebContents, press: Input): void {
  // Releases matter only to dictation in the quick window, and end here, so the test below deals
  // with presses.
  if (press.type === 'keyUp') {
    if (quickWindow.isQuickSite(id)) dictation.onKeyUp(press)
    return
  }
  // Shift is not tested, and the letter is lowered first, so Ctrl+Shift+K counts too.
  const isPalette = (isMac ? press.meta : press.control) && !press.alt && press.key.toLowerCase() === 'k'
  // A held key repeats its keyDown, but is reported once.
  if (isPalette && press.type === 'keyDown' && !press.isAutoRepeat && pages.isInMainWindow(id)) {
    onboarding.gestureSeen('palette')
  }
}

function contextMenuOptions(application: Application, { id }: WebContents): ContextMenuOptions {
  const { context, folders, pages, platform, quickHandOver, quickWindow } = application
  return {
    lang: context.lang,
    allowedOrigins: context.site.allowedOrigins,
    devtools: context.devtools,
    onCodePage: pages.showsCode(id),
    openExternal: platform.openExternal,
    askKivo: (text) => quickWindow.show({ text: quickHandOver.cut(text) }),
    addToMessage: (text) => {
      // Asked again at the click, because the page can have changed since the menu was built.
      if (pages.showsCode(id)) platform.send(id, CODE_IPC.addToMessage, { text: quickHandOver.cut(text) })
    },
    openInNewWindow: (path) => folders.openWindow(path),
  }
}

export function siteInputDeps(application: Application): SiteInputDeps {
  const { context, gestures, pages, quietHours, windowKeys, windows } = application
  return {
    devtools: context.devtools,
    gestures,
    pages,
    quietHours,
    onKey: (contents, press) => onKey(application, contents, press),
    actionFor: (contents, action) => {
      // Tested first, because a page of the quick window would otherwise fall through to the
      // viewer's keys. The main window is looked up before the returned function runs, not when it
      // runs.
      if (application.quickWindow.isQuickSite(contents.id)) return windowKeys.inQuickWindow(contents, action)
      const window = windows.windowOf(contents.id)
      return () => (window ? windowKeys.inMainWindow(window, action) : windowKeys.inViewer(contents, action))
    },
    onContextMenu: (contents, params) => showContextMenu(contents, params, contextMenuOptions(application, contents)),
  }
}
