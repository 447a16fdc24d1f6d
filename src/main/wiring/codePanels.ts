/*
 * Supplies the code panels with windows, page views, agent connections, folder trust, system
 * functions and worker processes. A panel starts from the site page that owns it: `windowOfSite`
 * finds the window, `createPage` puts a view in it, and `watchSite` reports when the site leaves
 * the code pages or goes away. The bridge's connections are read as soon as the options are built,
 * so `application.codeBridge` must exist before this is called.
 */
import { homedir } from 'node:os'
import { join } from 'node:path'
import { app, clipboard, shell, utilityProcess, webContents } from 'electron'

import { kivoPersonalInstructions } from '../../shared/agent/kivoFacts.ts'
import { isAppUrl, isCodePath } from '../../shared/site/urls.ts'
import { kivoEnvFor } from '../agent/kivoLauncher.ts'
import type { Application } from '../application.ts'
import type { CodePanelsDeps, PanelWindow, WorkerProcess } from '../panels/host.ts'
import { takeKeys } from '../site/siteInput.ts'
import { panelSession } from '../system/panelPages.ts'
import type { MainWindow } from '../windows/mainWindow.ts'
import { createPanelView } from '../windows/panelView.ts'
import { paletteOf } from '../windows/windowColors.ts'

export function codePanelsDeps(application: Application): CodePanelsDeps {
  const { codeBridge, context, folderTrust, gestures, pages, platform, previews, windowKeys, windows } = application
  const { devtools, installed, lang, paths, settings, site } = context
  // One session is shared by the pages of all panels.
  const session = panelSession(paths.panels)

  return {
    lang,
    dataFolder: context.dataFolder,
    resourcesPath: installed ? process.resourcesPath : undefined,
    appPath: app.getAppPath(),
    appVersion: app.getVersion(),
    testHooks: !installed && process.env.KIVOAI_DESKTOP_TEST === '1',
    personalInstructions: () =>
      kivoPersonalInstructions(kivoEnvFor(process.env, installed), process.platform, homedir(), join),

    windowOfSite: (owner) => {
      const window = windows.windowOf(owner)
      return window && panelWindow(window)
    },
    createPage: ({ win }, kind, background, listeners) => {
      // `windowOfSite` makes a new wrapper at each call, so wrappers can't be compared. The
      // underlying `win` is what identifies the window.
      const window = windows.all.find((one) => one.win === win)
      if (!window) throw new Error('The window of the panel is gone.')
      const options = { session, bridgeScript: paths.panelsBridgeScript, devtools, background }
      const page = createPanelView(window, options, listeners)
      // Keys pressed in a panel reach the panel's page and not the site, so they must be taken
      // here too for the shortcuts to work.
      takeKeys(page.contents, { devtools, actionFor: (_, action) => windowKeys.inPanel(window, kind, action) })
      return page
    },
    watchSite: (owner, { onLeftCode, onGone }) => {
      const contents = webContents.fromId(owner)
      // Returning false means that nothing is being watched and neither callback will be called,
      // so the caller must treat the page as gone.
      if (!contents || contents.isDestroyed()) return false
      // The site changes its address without loading a new document, which this event reports. It
      // also fires for embedded frames, whose addresses say nothing about where the page is.
      contents.on('did-navigate-in-page', (_event, url, isMainFrame) => {
        if (isMainFrame && !isCodePath(url, site.allowedOrigins)) onLeftCode()
      })
      contents.once('destroyed', onGone)
      return true
    },
    sendToSite: (owner, channel, payload) => {
      const isSite = (address: string) => isAppUrl(address, site.allowedOrigins)
      // Only a site page inside a main window gets the message, and its address is tested as well.
      if (pages.isInMainWindow(owner)) platform.send(owner, channel, payload, isSite)
    },
    // Read from the settings at each call, so a change of theme shows in the next colors asked
    // for.
    colors: () => paletteOf(settings.get()),
    // Always false on Linux, where Electron can't detect a screen reader.
    screenReader: () => app.accessibilitySupportEnabled === true,

    agents: codeBridge.connections,
    waiting: codeBridge.waiting,
    folderChanges: codeBridge.folderChanges,
    trust: folderTrust,
    gitOutside: (folder) => folderTrust.inspect(folder).outside,
    // The trust is recorded with the kind `worktree`, without a question to the person.
    trustWorktree: (folder) => {
      folderTrust.trust(folder, 'worktree')
    },
    gestures,
    previews,
    platform,

    trashItem: (path) => shell.trashItem(path),
    showItemInFolder: (path) => shell.showItemInFolder(path),
    readClipboard: async () => clipboard.readText(),
    writeClipboard: async (text) => clipboard.writeText(text),
    startSearch: () => startWorker(paths.searchWorker, 'recherche'),
    startReview: () => startWorker(paths.reviewWorker, 'à relire'),
  }
}

/**
 * Starts a script in a process of its own, so that heavy work doesn't block the main process. Its
 * output is dropped, which leaves messages and the exit as the only signs of life. `onExit`
 * reports once; `onMessage` reports each message.
 */
function startWorker(script: string, name: string): WorkerProcess {
  const child = utilityProcess.fork(script, [], { serviceName: `Kivo Desktop · ${name}`, stdio: 'ignore' })
  return {
    post: (job) => child.postMessage(job),
    onMessage: (listener) => child.on('message', listener),
    onExit: (listener) => child.once('exit', listener),
    kill: () => child.kill(),
  }
}

/**
 * Wraps a main window in the narrower form that panels use. The states are getters, so a panel
 * that keeps the wrapper reads the present state and not the one at creation.
 */
function panelWindow(window: MainWindow): PanelWindow {
  const { win } = window
  const host = window.previewHost()
  return {
    win,
    get closed() {
      return win.isDestroyed()
    },
    get focused() {
      return window.focused
    },
    get shown() {
      // The order matters: Electron throws when a destroyed window is asked whether it is visible.
      return !win.isDestroyed() && win.isVisible() && !win.isMinimized()
    },
    get approvalShown() {
      return window.approvalShown()
    },
    // Gives undefined while the window has no site page, since there is then no area to place a
    // panel against.
    site: () => (window.siteContentsId === undefined ? undefined : { area: host.siteArea(), zoom: host.zoomFactor() }),
    onLayout: (callback) => {
      host.onLayout(callback)
    },
    onFocus: (callback) => {
      win.on('focus', callback)
    },
    focusContent: () => window.focusPage(),
  }
}
