/*
 * Connects the KivoBot component to the application: its socket and HTTP calls, the questions and
 * notices for offered tasks, and the launcher functions that run the agent. Windows and the tray
 * are looked up when a function is called, because they can change after these deps are built. A
 * question goes to the window of the page that owns it, or to another window that can show it.
 */
import { realpath, stat } from 'node:fs/promises'
import { join, parse } from 'node:path'
import { net } from 'electron'

import { t } from '../../shared/texts/messages.ts'
import { canPinFolder, kivoCommand, readKivoStatus, readKivoVersion, spawnAgent } from '../agent/kivoLauncher.ts'
import { AgentNotices } from '../agent/notices.ts'
import type { Application } from '../application.ts'
import type { KivoBotPcDeps } from '../kivoBot/kivoBot.ts'
import { follow } from '../kivoBot/nodeSocket.ts'
import { sitePost } from '../site/sitePost.ts'
import { keychainVault } from '../system/keychain.ts'
import type { MainWindow } from '../windows/mainWindow.ts'
import { agentNoticesDeps } from './agentNotices.ts'
import { askTrust } from './folderTrust.ts'

/** Returns the real path of a folder, or nothing for a file, a whole disk or a missing folder. */
async function checkFolder(path: string): Promise<string | undefined> {
  try {
    // Links are resolved before the tests, so a link that leads to `/` is judged, and refused, as
    // `/` itself.
    const folder = await realpath(path)
    // A path that equals its own root is a whole disk: `/` has the root `/` and is refused, while
    // `/home` has the same root but differs from it.
    const isFolder = (await stat(folder)).isDirectory() && parse(folder).root !== folder
    return isFolder ? folder : undefined
  } catch {
    // `realpath` and `stat` throw for a missing or unreadable path, and the caller gets the same
    // answer as for a file.
    return undefined
  }
}

/** Returns the window of that page, or another one that can ask the person. */
function askingWindow({ lifecycle, windows }: Application, owner: number): MainWindow | undefined {
  // The current window comes first, so it wins over the rest when it has a page. Its second
  // appearance in the list changes nothing.
  const others = [windows.current(), ...windows.all]
  // A window that is closing has no page.
  const other = others.find((window) => window?.siteContentsId !== undefined)
  return windows.windowOf(owner) ?? other ?? lifecycle.mainWindow()
}

export function kivoBotDeps(application: Application): KivoBotPcDeps {
  const { approvals, context, lifecycle, notifications, platform, windows } = application
  const { appVersion, dataFolder, installed, lang, site, siteSession } = context
  const showWindow = (owner: number) => askingWindow(application, owner)?.showAndFocus()
  return {
    lang,
    origin: site.origin,
    appVersion,
    file: join(dataFolder, 'kivobot-node.json'),
    vault: keychainVault,
    openSocket: (url, listeners) => follow(new net.WebSocket(url), listeners),
    postJson: (url, body) => sitePost(siteSession, url, body),
    approvals,
    offers: {
      owner: () => windows.current()?.siteContentsId,
      lifecycle,
      windowFocused: () => windows.current()?.focused === true,
      showWindow,
      pickFolder: (owner) =>
        platform.chooseFolder(windows.windowOf(owner)?.win, {
          title: t(lang, 'code.chooseFolder'),
          buttonLabel: t(lang, 'code.chooseFolderButton'),
        }),
      checkFolder,
      ensureTrust: async (owner, folder) => {
        // Stays true unless `askTrust` runs the callback. A false result then means "unanswered"
        // after the callback and "refused" without it.
        let isAnswered = true
        const isTrusted = await askTrust(application, { owner, connId: 'kivobot-offer', folder }, () => {
          isAnswered = false
        })
        if (isTrusted) return 'trusted'
        return isAnswered ? 'refused' : 'unanswered'
      },
      notify: () => {
        notifications.notice({
          title: t(lang, 'kivobot.notice.title'),
          body: t(lang, 'kivobot.notice.body'),
          onClick: () => void application.kivoBotPc.offers.show(),
        })
      },
    },
    runner: {
      findKivo: () => kivoCommand(installed),
      readKivoVersion,
      readKivoStatus,
      canPinFolder,
      spawnAgent,
      // Falls back to the id it was given when no window with a page is found, so the runner still
      // gets a number.
      askingPage: (accepted) => askingWindow(application, accepted)?.siteContentsId ?? accepted,
      notices: new AgentNotices({
        ...agentNoticesDeps(application),
        // The question appears over the window, whatever its page shows.
        folderOpening: { openPlace: showWindow },
      }),
    },
    notice: (body, always) => {
      notifications.notice({ title: t(lang, 'kivobot.title'), body, always })
    },
    openPage: (path) => {
      // The main window is shown first, so that there can be a current window to navigate. Without
      // one, the path is dropped.
      lifecycle.showMain()
      void windows.current()?.navigate(path)
    },
    // The tray menu holds items of this component, so it has to be built again when they change.
    onChange: () => application.tray.rebuild(),
  }
}
