import type { WebContents } from 'electron'

import { windowIconPath } from '../core/paths.ts'
import { type GuardContext, hardenContents } from '../site/guards.ts'
import { attachSiteInput, takeKeys } from '../site/siteInput.ts'
import type { Slots } from '../slots.ts'
import type { MainWindow } from '../windows/mainWindow.ts'
import { allowPageOpen, isMainSite } from './actions.ts'
import { siteInputDeps } from './siteInput.ts'
import { windowKey } from './windowKeys.ts'

function guardContext(slots: Slots): GuardContext {
  const { basis, windows, authorizeWindow } = slots
  const inputDeps = siteInputDeps(slots)
  return {
    ...basis,
    ...basis.site,
    icon: windowIconPath(basis.paths, process.platform),
    navigateMain: (path) => void windows.current()?.navigate(path),
    isMainSite: ({ id }) => isMainSite(slots, id),
    attachSiteInput: (contents) => attachSiteInput(contents, inputDeps),
    loopbackCallbackPort: ({ id }) => authorizeWindow.portOf(id),
    // A network that leads the site elsewhere does so at every attempt to load it again.
    allowExternal: ({ id }) => !windows.windowOf(id)?.loadsUnasked && allowPageOpen(slots, id),
  }
}

/** The keys of a main window act as well while a problem or a question covers its site and has the keyboard. */
function takeCoverKeys(slots: Slots, contents: WebContents): void {
  const { id } = contents
  const covers = (window: MainWindow) => window.isOverlayContents(id) || window.isApprovalContents(id)
  takeKeys(contents, {
    devtools: slots.basis.devtools,
    actionFor: (_, action) => {
      const window = slots.windows.all.find(covers)
      return window && (() => windowKey(slots, window, action))
    },
  })
}

/** Called for every page that the application makes, before it loads anything. */
export function guardContents(slots: Slots): (contents: WebContents) => void {
  const context = guardContext(slots)
  return (contents) => {
    // Any page could keep its window with a question of its own, and the application would be half ended.
    contents.on('will-prevent-unload', (event) => {
      if (slots.quitting) event.preventDefault()
    })
    hardenContents(contents, context)
    if (contents.session === slots.basis.shellSession) takeCoverKeys(slots, contents)
  }
}
