/*
 * Connects the code bridge, which links the site's pages to the agent, with settings, folders,
 * trust questions, notices and menus. Requests from a page come in with its owner id, and answers
 * go back through `send`, which checks the page first. Events of a connection are passed on to the
 * code panels and previews. Those two are read from the application only inside the callbacks,
 * because the panels' own options need a finished bridge: reading them here at once would turn
 * that order into a circle.
 */
import { randomBytes } from 'node:crypto'

import { isNetworkFolder } from '../../shared/agent/codeFolders.ts'
import { CODE_IPC } from '../../shared/channels.ts'
import { networkPath } from '../../shared/core/networkPath.ts'
import { isAppUrl, isCodePath } from '../../shared/site/urls.ts'
import { t } from '../../shared/texts/messages.ts'
import type { CodeBridgeDeps } from '../agent/connections.ts'
import { kivoCommand } from '../agent/kivoLauncher.ts'
import { AgentNotices } from '../agent/notices.ts'
import type { Application } from '../application.ts'
import { mappedNetworkDrives } from '../trust/networkLocations.ts'
import { agentNoticesDeps } from './agentNotices.ts'
import { askTrust } from './folderTrust.ts'

/** The delay before the menus are updated, so that many changed folders cause a single update. */
const FOLDER_MENU_MS = 300

export function codeBridgeDeps(application: Application): CodeBridgeDeps {
  const { agentSignIn, approvals, context, folders, folderTrust, gestures, openers, pages, platform, windows } =
    application
  const { lang, installed, settings, site } = context
  const refreshMenus = () => application.menus.refresh()
  // Shared by all calls of `save`; it is set exactly while a menu update is waiting.
  let menuTimer: NodeJS.Timeout | undefined

  return {
    lang,
    // The command is looked up at each call, so an agent installed while the application runs is
    // found.
    findKivo: () => kivoCommand(installed),
    agentSignIn,
    unrestrictedUnlocked: () => settings.get().unrestrictedUnlocked,
    unrestrictedCleanup: {
      pending: () => settings.get().unrestrictedCleanup,
      done: () => settings.set('unrestrictedCleanup', false),
    },

    trust: folderTrust,
    askTrust: (question) => askTrust(application, question),
    gestures,

    pickFolder: (owner) =>
      platform.chooseFolder(pages.windowFor(owner), {
        title: t(lang, 'code.chooseFolder'),
        buttonLabel: t(lang, 'code.chooseFolderButton'),
      }),
    folders: {
      list: () => settings.get().codeFolders,
      save: (list) => {
        settings.set('codeFolders', list, { quiet: true })
        // The first change starts the delay and later ones don't extend it. Saves at 0, 100 and
        // 250 ms cause one update at 300 ms, and a save at 310 ms starts a new delay. The list
        // itself is already stored by then.
        if (menuTimer) return
        menuTimer = setTimeout(() => {
          menuTimer = undefined
          refreshMenus()
        }, FOLDER_MENU_MS).unref()
      },
    },
    // Creates the salt at first need, as 16 random bytes written in 32 hexadecimal digits, and
    // stores it, so that later calls return the same one.
    salt: () => {
      if (!settings.get().codeSalt) settings.set('codeSalt', randomBytes(16).toString('hex'), { quiet: true })
      return settings.get().codeSalt
    },
    // The mapped drives are read again for each question, since a drive can be connected or
    // removed meanwhile.
    isNetworkFolder: (path) => {
      const system = process.platform
      return isNetworkFolder(path, system, mappedNetworkDrives(), (each) => networkPath(each, '/', system))
    },
    folderOpening: folders,
    openers,
    approvals,

    send: (owner, channel, payload) => {
      if (pages.isSite(owner)) {
        // The page may have moved on since it was checked by id, so the test of its address goes
        // along with the message.
        platform.send(owner, channel, payload, (address) => isAppUrl(address, site.allowedOrigins))
      }
    },

    notices: new AgentNotices(agentNoticesDeps(application)),
    // Unlike `save`, this updates the menus without delay. The message carries no list; it only
    // tells the pages that show code that something changed.
    onFoldersChanged: () => {
      refreshMenus()
      const showsCode = (address: string) => isCodePath(address, site.allowedOrigins)
      for (const { siteContentsId: owner } of windows.all) {
        if (owner !== undefined) platform.send(owner, CODE_IPC.foldersChanged, undefined, showsCode)
      }
    },
    onFolderMoved: (from, to) => application.codePanels.folderMoved(from, to),
    onWorkChange: refreshMenus,
    onAgentMessage: (connId, message) => application.codePanels.agentMessage(connId, message),
    onPageMessage: (connId, message) => application.codePanels.pageMessage(connId, message),
    onConnStart: (connId) => application.codePanels.sessionStarted(connId),
    // The previews of the connection are closed before the panels learn that it ended.
    onConnEnd: (connId, hasCrashed) => {
      application.previews.closeConn(connId)
      application.codePanels.connEnded(connId, hasCrashed)
    },
    liveTerminals: (folder) => application.codePanels.terminalsIn(folder),
    onAttach: (owner) => tellOfAttach(application, owner),
  }
}

/**
 * Notifies the person that a page on another device wants to connect, if the window with that question isn't visible.
 */
function tellOfAttach({ context: { lang }, lifecycle, notifications, windows }: Application, owner: number): void {
  if (windows.windowOf(owner)?.visible) return
  notifications.notice({
    title: t(lang, 'remote.attachNotifyTitle'),
    body: t(lang, 'remote.attachNotifyBody'),
    always: true,
    // The window is looked up again at the click, because it may have closed since the notice
    // appeared. The main window then takes its place.
    onClick: () => (windows.windowOf(owner) ?? lifecycle.mainWindow())?.showAndFocus(),
  })
}
