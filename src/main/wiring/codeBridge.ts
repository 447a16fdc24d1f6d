import { randomBytes } from 'node:crypto'
import { stat } from 'node:fs/promises'

import { isNetworkFolder } from '../../shared/agent/codeFolders.ts'
import { CODE_IPC } from '../../shared/channels.ts'
import { networkPath } from '../../shared/core/networkPath.ts'
import { isAppUrl, isCodePath } from '../../shared/site/urls.ts'
import { t } from '../../shared/texts/messages.ts'
import { localizeMessage } from '../../shared/texts/refusals.ts'
import type { CodeBridgeDeps } from '../agent/connections.ts'
import { kivoCommand, kivoLockUnrestricted } from '../agent/kivoLauncher.ts'
import { AgentNotices } from '../agent/notices.ts'
import type { Application } from '../application.ts'
import { askTrustShown } from '../trust/folderTrust.ts'
import { mappedNetworkDrives } from '../trust/networkLocations.ts'
import { agentNoticesDeps } from './agentNotices.ts'

/** Many folders may change at once; the menus that list them follow once. */
const FOLDER_MENU_MS = 300

export function codeBridgeDeps(application: Application): CodeBridgeDeps {
  const { agentSignIn, approvals, context, folders, folderTrust, gestures, openers, pages, platform, windows } =
    application
  const { lang, installed, settings, site } = context
  const notices = new AgentNotices(agentNoticesDeps(application))
  const refreshMenus = () => application.menus.refresh()
  let menuTimer: NodeJS.Timeout | undefined

  return {
    lang,
    localize: (text) => localizeMessage(lang, text),
    findKivo: () => kivoCommand(installed),
    signIn: (cmd) => agentSignIn.run(cmd),
    unrestrictedUnlocked: () => settings.get().unrestrictedUnlocked,
    lockKeptUnrestricted: kivoLockUnrestricted,
    unrestrictedCleanup: {
      pending: () => settings.get().unrestrictedCleanup,
      done: () => settings.set('unrestrictedCleanup', false),
    },

    trust: folderTrust,
    askTrust: ({ owner, connId, folder }) =>
      askTrustShown(folderTrust, folder, (shown) =>
        approvals.trust({
          owner,
          connId,
          folder: shown.folder,
          outside: shown.outside,
          blocked: shown.blocked,
          broad: folderTrust.onlyItself(shown.folder),
        }),
      ),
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
        if (menuTimer) return
        menuTimer = setTimeout(() => {
          menuTimer = undefined
          refreshMenus()
        }, FOLDER_MENU_MS).unref()
      },
    },
    salt: () => {
      if (!settings.get().codeSalt) settings.set('codeSalt', randomBytes(16).toString('hex'), { quiet: true })
      return settings.get().codeSalt
    },
    statFolder: stat,
    isNetworkFolder: (path) => {
      const system = process.platform
      return isNetworkFolder(path, system, mappedNetworkDrives(), (each) => networkPath(each, '/', system))
    },
    onFoldersChanged: () => {
      refreshMenus()
      const showsCode = (address: string) => isCodePath(address, site.allowedOrigins)
      for (const { siteContentsId: owner } of windows.all) {
        if (owner !== undefined) platform.send(owner, CODE_IPC.foldersChanged, undefined, showsCode)
      }
    },
    openers,

    send: (owner, channel, payload) => {
      if (pages.isSite(owner)) {
        platform.send(owner, channel, payload, (address) => isAppUrl(address, site.allowedOrigins))
      }
    },
    onPermission: (...event) => notices.permission(...event),
    onQuestion: (...event) => notices.question(...event),
    onTurnEnded: (...turn) => notices.turnEnded(...turn),
    onQuestionsSettled: (owner) => notices.questionsSettled(owner),
    onWorkChange: refreshMenus,
    onAgentMessage: (connId, message) => application.codePanels.agentMessage(connId, message),
    onPageMessage: (connId, message) => application.codePanels.pageMessage(connId, message),
    onConnStart: (connId) => application.codePanels.sessionStarted(connId),
    onConnEnd: (connId) => {
      application.previews.closeConn(connId)
      application.codePanels.connEnded(connId)
    },

    requestApproval: (question) => {
      const { connId, requestId } = question
      approvals.permission(question, async (optionId, offered) => {
        const result = await application.codeBridge.permissions.answerPermission(connId, requestId, optionId, offered)
        return result === 'record_failed' ? result : undefined
      })
    },
    dropApprovals: (connId, requestIds) => approvals.dropConn(connId, requestIds),
    remoteAnswered: (answer) => approvals.remoteAnswered(answer),
    confirmFolder: (owner, dir) => folders.confirm(owner, dir),
    confirmMode: (question) => approvals.mode(question),
    confirmKeep: (question) => approvals.keep(question),
    confirmBlur: (question) => approvals.blur(question),
    confirmSessionDelete: (question) => approvals.sessionDelete(question),
    confirmShare: (question) => approvals.share(question),
    confirmAttach: (question) => {
      tellOfAttach(application, question.owner)
      return approvals.shareAttach(question)
    },
  }
}

/** The question about a page on another device waits in a window that the person may not have before them. */
function tellOfAttach({ context: { lang }, lifecycle, notifications, windows }: Application, owner: number): void {
  if (windows.windowOf(owner)?.visible) return
  notifications.notice({
    title: t(lang, 'remote.attachNotifyTitle'),
    body: t(lang, 'remote.attachNotifyBody'),
    always: true,
    onClick: () => (windows.windowOf(owner) ?? lifecycle.mainWindow())?.showAndFocus(),
  })
}
