import { randomBytes } from 'node:crypto'
import { stat } from 'node:fs/promises'
import { type BaseWindow, dialog, webContents } from 'electron'
import { isNetworkFolder } from '../../shared/agent/codeFolders.ts'
import { CODE_IPC } from '../../shared/channels.ts'
import { networkPath } from '../../shared/core/networkPath.ts'
import { isAppUrl, isCodePath } from '../../shared/site/urls.ts'
import { t } from '../../shared/texts/messages.ts'
import { localizeMessage } from '../../shared/texts/refusals.ts'
import type { CodeBridgeDeps } from '../agent/connections.ts'
import {
  canPinFolder,
  devKivoBin,
  kivoLogout,
  kivoUseWorkspace,
  readKivoStatus,
  readKivoVersion,
  spawnAgent,
} from '../agent/kivoLauncher.ts'
import { AgentNotices } from '../agent/notices.ts'
import { killTree } from '../core/killTree.ts'
import type { Slots } from '../slots.ts'
import { askTrustShown } from '../trust/folderTrust.ts'
import { mappedNetworkDrives } from '../trust/networkLocations.ts'
import { kivoCommand, signInAgent } from './agentCommand.ts'
import { agentNoticesDeps } from './agentNotices.ts'
import { confirmFolder } from './openFolder.ts'

/** Many folders may change at once; the menus that list them follow once. */
const FOLDER_MENU_MS = 300

export function codeBridgeDeps(slots: Slots): CodeBridgeDeps {
  const { basis, gestures, windows } = slots
  const { lang, installed, settings, site } = basis
  const notices = new AgentNotices(agentNoticesDeps(slots))
  const refreshMenus = () => slots.menus?.refresh()
  let menuTimer: NodeJS.Timeout | undefined

  return {
    localize: (text) => localizeMessage(lang, text),

    findKivo: () => kivoCommand(basis),
    readVersion: readKivoVersion,
    canPinFolder: (cmd, version) => canPinFolder(cmd, version, cmd.file === devKivoBin(process.env, installed)?.file),
    readStatus: readKivoStatus,
    spawnAgent,
    useWorkspace: kivoUseWorkspace,
    killTree,
    signIn: (cmd) => signInAgent(slots, cmd),
    signOut: kivoLogout,

    unrestrictedUnlocked: () => settings.get().unrestrictedUnlocked,

    trust: { isTrusted: (dir) => slots.folderTrust.isTrusted(dir) },
    askTrust: async ({ owner, connId, folder }) => {
      const { approvals, folderTrust } = slots
      return askTrustShown(folderTrust, folder, (shown) =>
        approvals.trust({
          owner,
          connId,
          folder: shown.folder,
          outside: shown.outside,
          blocked: shown.blocked,
          broad: folderTrust.onlyItself(shown.folder),
        }),
      )
    },
    recentGesture: (owner) => gestures.recent(owner),
    takeGesture: (owner, purpose) => gestures.take(owner, purpose),

    pickFolder: (owner) => pickFolder(slots, owner),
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
      const { platform } = process
      return isNetworkFolder(path, platform, mappedNetworkDrives(), (each) => networkPath(each, '/', platform))
    },
    onFoldersChanged: () => {
      refreshMenus()
      const showsCode = (address: string) => isCodePath(address, site.allowedOrigins)
      for (const { siteContentsId: owner } of windows.all) {
        if (owner !== undefined) post(owner, showsCode, CODE_IPC.foldersChanged)
      }
    },

    send: (owner, channel, payload) => {
      if (!windows.windowOf(owner) && !slots.quickWindow?.isQuickSite(owner)) return
      post(owner, (address) => isAppUrl(address, site.allowedOrigins), channel, payload)
    },
    onPermission: (...event) => notices.permission(...event),
    onQuestion: (...event) => notices.question(...event),
    onTurnEnded: (...turn) => notices.turnEnded(...turn),
    onQuestionsSettled: (owner) => notices.questionsSettled(owner),
    onWorkChange: refreshMenus,
    onAgentMessage: (connId, message) => slots.codePanels?.agentMessage(connId, message),
    onPageMessage: (connId, message) => slots.codePanels?.pageMessage(connId, message),
    onConnStart: (connId) => slots.codePanels?.sessionStarted(connId),
    onConnEnd: (connId) => {
      slots.previews?.closeConn(connId)
      slots.codePanels?.connEnded(connId)
    },

    requestApproval: (question) => {
      const { connId, requestId } = question
      slots.approvals.permission(question, async (optionId, offered) => {
        const result = await slots.codeBridge.answerPermission(connId, requestId, optionId, offered)
        return result === 'record_failed' ? result : undefined
      })
    },
    dropApprovals: (connId, requestIds) => slots.approvals.dropConn(connId, requestIds),
    remoteAnswered: (answer) => slots.approvals.remoteAnswered(answer),
    confirmFolder: (owner, dir) => confirmFolder(slots, owner, dir),
    confirmMode: (question) => slots.approvals.mode(question),
    confirmKeep: (question) => slots.approvals.keep(question),
    confirmBlur: (question) => slots.approvals.blur(question),
    confirmSessionDelete: (question) => slots.approvals.sessionDelete(question),
  }
}

/** Sends to a page as long as it shows what it shall. One that is just going may throw, and needs to hear nothing. */
function post(owner: number, isMeant: (address: string) => boolean, channel: string, payload?: unknown): void {
  try {
    const page = webContents.fromId(owner)
    if (page && !page.isDestroyed() && isMeant(page.getURL())) page.send(channel, payload)
  } catch {}
}

/** Has the person choose a project folder for a page. */
async function pickFolder({ basis: { lang }, quickWindow, windows }: Slots, owner: number): Promise<string | null> {
  const options = {
    title: t(lang, 'code.chooseFolder'),
    buttonLabel: t(lang, 'code.chooseFolderButton'),
    properties: ['openDirectory' as const, 'createDirectory' as const],
  }
  const quick = quickWindow?.isQuickSite(owner) ? quickWindow.window : undefined
  const parent: BaseWindow | undefined = windows.windowOf(owner)?.win ?? quick
  const isThere = parent && !parent.isDestroyed()
  const { canceled, filePaths } = await (isThere
    ? dialog.showOpenDialog(parent, options)
    : dialog.showOpenDialog(options))
  return canceled ? null : (filePaths[0] ?? null)
}
