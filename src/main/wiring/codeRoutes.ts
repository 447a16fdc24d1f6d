/*
 * Connects the routes of the code pages to the bridge, the windows and the gestures of the person.
 * Each check takes the id of the calling page and looks up its present state.
 */
import { clipboard } from 'electron'

import { isCodePath } from '../../shared/site/urls.ts'
import type { CodeBridge } from '../agent/codeBridge.ts'
import type { CodeRoutesDeps } from '../routes/code.ts'
import type { Slots } from '../slots.ts'

export function codeRoutesDeps({ basis, gestures, agentStarts, windows }: Slots, bridge: CodeBridge): CodeRoutesDeps {
  return {
    lang: basis.lang,
    bridge,
    isMainPage: (owner) => windows.windowOf(owner) !== undefined,
    isCodePage: (owner) => isCodePath(windows.windowOf(owner)?.site.webContents.getURL(), basis.site.allowedOrigins),
    recentGesture: (owner) => gestures.recent(owner),
    takeGesture: (owner, purpose) => gestures.take(owner, purpose),
    // The limit on starts is told whether the person has just acted in the page, so it can treat
    // starts without a gesture differently.
    allowStart: (owner) => agentStarts.allow(owner, gestures.recent(owner)),
    copyText: (text) => clipboard.writeText(text),
  }
}
