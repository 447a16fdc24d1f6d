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
    // If a network redirects the site to another address, the window's automatic retries must not open that address.
    allowExternal: ({ id }) => !windows.windowOf(id)?.loadsUnasked && pages.mayOpen(id),
  }
}

/** Makes the keys of a main window work while an error or a question covers the site and has the focus. */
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

/** Returns the function that must be called for every new page, before it loads anything. */
export function guardContents(application: Application): (contents: WebContents) => void {
  const guard = guardContext(application)
  return (contents) => {
    // A page could object in `beforeunload` and keep its window open when the rest of the application has ended.
    contents.on('will-prevent-unload', (event) => {
      if (application.lifecycle.quitting) event.preventDefault()
    })
    hardenContents(contents, guard)
    followWriting(application, contents)
    if (contents.session === application.context.shellSession) takeCoverKeys(application, contents)
  }
}
