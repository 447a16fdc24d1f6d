/*
 * Connects the preview manager to the application's windows, folders, approvals, keys and preview
 * session. Pages are known by the id of their web contents, called the owner where the page is the
 * one a preview belongs to. The callbacks look up the owner's page or window at each call instead
 * of holding it, because either can go away between two calls. Input times from the site, its
 * shown previews and the code panels are combined, and a question about a port waits on them.
 */
import { readFileSync } from 'node:fs'
import { type Event, type Input, type WebContents, webContents } from 'electron'

import { opensInBrowser } from '../../shared/documents/files.ts'
import { PREVIEW_IPC } from '../../shared/previews/channels.ts'
import { isAppUrl } from '../../shared/site/urls.ts'
import { t } from '../../shared/texts/messages.ts'
import type { KeyAction } from '../../shared/windows/keys.ts'
import type { Application } from '../application.ts'
import { log } from '../core/log.ts'
import type { PreviewManagerDeps } from '../previews/manager.ts'
import type { PreviewWindow } from '../previews/preview.ts'
import { latestInput } from '../previews/previewGuard.ts'
import { quietPage } from '../previews/quiet.ts'
import { takeKeys } from '../site/siteInput.ts'
import { openPreviewSession, previewSession } from '../system/previewSession.ts'
import type { MainWindow } from '../windows/mainWindow.ts'
import { createPreviewView } from '../windows/previewView.ts'

export function previewManagerDeps(application: Application): PreviewManagerDeps {
  const { approvals, codeBridge, context, gestures, pages, platform, windows } = application
  const { devtools, lang, paths, site } = context
  // Gives undefined for a page outside the main windows and for one already destroyed, so the
  // callers below need only optional chaining.
  const sitePage = (owner: number) => {
    const contents = pages.isInMainWindow(owner) ? webContents.fromId(owner) : undefined
    return contents?.isDestroyed() ? undefined : contents
  }
  /** Returns when the person last used the Code page or anything that lies over it. */
  const lastInput = (owner: number) => {
    const siteAt = gestures.lastInputAt(owner)
    const shown = application.previews.contentsIdsOf(owner).map((page) => gestures.lastInputAt(page))
    return latestInput([siteAt, ...shown, application.codePanels.lastInputAt(owner, siteAt)])
  }

  return {
    lang,
    captureName: t(lang, 'preview.captureName'),
    elementName: t(lang, 'preview.elementName'),
    // Read from disk at each call, not at start. A missing file therefore throws in the caller.
    pickerScript: () => readFileSync(paths.pickerScript, 'utf8'),
    openSession: openPreviewSession,
    resolve: async (name) => (await previewSession().resolveHost(name)).endpoints.map(({ address }) => address),
    resolveProxy: (url) => context.siteSession.resolveProxy(url),
    windowOf: (owner) => {
      const window = windows.windowOf(owner)
      return window && previewWindow(application, window, devtools)
    },
    connFolder: (owner, connId) => codeBridge.connections.connFolder(owner, connId),
    folderPath: (folderId) => codeBridge.folders.resolveFolder(folderId),
    send: (owner, payload) => {
      const isSite = (address: string) => isAppUrl(address, site.allowedOrigins)
      // The owner can have left its main window by the time an event arrives, and the event is
      // then dropped.
      if (pages.isInMainWindow(owner)) platform.send(owner, PREVIEW_IPC.event, payload, isSite)
    },
    coveringRects: (win) => application.codePanels.visibleRects(win),

    openExternal: (address) => platform.openExternal(address),
    openPath: (file) => {
      // A file of another type is only logged. The caller gets no sign that nothing was opened.
      if (opensInBrowser(file)) void platform.showFile(file)
      else log.warn('aperçu : fichier non ouvert dans le navigateur (type refusé)')
    },
    allowOpen: (page) => pages.mayOpen(page),

    gestures,
    hearKeys: (owner, listener) => {
      const contents = sitePage(owner)
      const onKey = (event: Event, press: Input) => {
        // A listener that returns true takes the key, so the page doesn't receive it.
        if (listener(press)) event.preventDefault()
      }
      contents?.on('before-input-event', onKey)
      return () => {
        // Needs the same function that was registered above, or nothing would be removed. A
        // destroyed page is left alone, because its methods can't be used any more.
        if (!contents?.isDestroyed()) contents?.off('before-input-event', onKey)
      }
    },
    focusSite: (owner) => sitePage(owner)?.focus(),

    askOrigin: (question) => approvals.previewOrigin(question),
    askPort: async ({ owner, connId, folder, address, kind, isSeen }) => {
      const isQuiet = await quietPage(
        () => lastInput(owner),
        () => pages.isInMainWindow(owner),
      )
      // Checked after the wait, because the preview can have gone out of sight or another approval
      // can have come up meanwhile. Undefined means that the person was not asked, which differs
      // from a refusal.
      if (!isQuiet || !isSeen() || approvals.count(owner) > 0) return undefined
      return approvals.previewPort({ owner, connId, folder, address, network: kind === 'private' })
    },
  }
}

function previewWindow(
  { gestures, pages, windowKeys }: Application,
  window: MainWindow,
  devtools: boolean,
): PreviewWindow {
  const { win } = window
  const host = window.previewHost()
  return {
    win,
    // A getter, so that each read gives the present state. A plain value would stay as it was when
    // this object was made.
    get closed() {
      return win.isDestroyed()
    },
    siteArea: host.siteArea,
    zoomFactor: host.zoomFactor,
    onLayout: host.onLayout,
    // The gestures are attached before the keys are taken over, and both use the contents of the
    // new view. The id is forgotten once the contents are destroyed.
    createPage: (listeners) => {
      const page = createPreviewView(host, { session: previewSession(), devtools }, listeners)
      gestures.attach(page.contents)
      const actionFor = (contents: WebContents, action: KeyAction) => windowKeys.inPreview(window, contents, action)
      takeKeys(page.contents, { devtools, actionFor })
      page.contents.once('destroyed', () => pages.forget(page.id))
      return page
    },
  }
}
