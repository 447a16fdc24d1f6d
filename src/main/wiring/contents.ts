import type { WebContents } from 'electron'

import type { Application } from '../application.ts'
import { windowIconPath } from '../core/paths.ts'
import { type GuardContext, hardenContents } from '../site/guards.ts'
import { takeKeys } from '../site/siteInput.ts'
import type { MainWindow } from '../windows/mainWindow.ts'
import { followWriting } from './approvalQueue.ts'
import { siteInputDeps } from './siteInput.ts'

function guardContext(application: Application): GuardContext {
  const { authorizeWindow, context, pages, platform, windows } = application
  return {
    ...context,
    ...context.site,
    icon: windowIconPath(context.paths, process.platform),
    siteInput: siteInputDeps(application),
    authorizeWindow,
    pages,
    platform,
    windows,
    // A network that leads the site elsewhere does so at every attempt to load it again.
    allowExternal: ({ id }) => !windows.windowOf(id)?.loadsUnasked && pages.mayOpen(id),
  }
}

/** The keys of a main window act as well while a problem or a question covers its site and has the keyboard. */
function takeCoverKeys({ context, windowKeys, windows }: Application, contents: WebContents): void {
  const { id } = contents
  const covers = (window: MainWindow) => window.isOverlayContents(id) || window.isApprovalContents(id)
  takeKeys(contents, {
    devtools: context.devtools,
    actionFor: (_, action) => {
      const window = windows.all.find(covers)
      return window && (() => windowKeys.inMainWindow(window, action))
    },
  })
}

/** Called for every page that the application makes, before it loads anything. */
export function guardContents(application: Application): (contents: WebContents) => void {
  const guard = guardContext(application)
  return (contents) => {
    // Any page could keep its window with a question of its own, and the application would be half ended.
    contents.on('will-prevent-unload', (event) => {
      if (application.lifecycle.quitting) event.preventDefault()
    })
    hardenContents(contents, guard)
    followWriting(application, contents)
    if (contents.session === application.context.shellSession) takeCoverKeys(application, contents)
  }
}
