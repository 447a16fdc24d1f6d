import { SHELL, SITE } from '../../shared/channels.ts'
import { readMembers } from '../../shared/core/payload.ts'
import { readMenuPoint } from '../../shared/site/siteReaders.ts'
import { readTrustedAction } from '../../shared/trust/trustedFolders.ts'
import { readTitleClick, type TitleClick } from '../../shared/windows/titleBar.ts'
import type { Application } from '../application.ts'
import type { MainWindow } from '../windows/mainWindow.ts'
import { membersOf } from './checks.ts'
import type { Ipc, Message } from './ipc.ts'

/** How long a page needs to be drawn after it has reported that it is ready. */
const FIRST_SHOW_MS = 30

/** Registers the messages of the application's own pages. */
export function registerShellRoutes(ipc: Ipc, application: Application): void {
  const { approvals, codeBridge, gestures, kivoPlaces, lifecycle, platform, trustedFolders, windows } = application
  const fromTitle = ({ sender }: Message) => windows.all.find((window) => window.isTitleContents(sender))
  const fromOverlay = ({ sender }: Message) => windows.all.find((window) => window.isOverlayContents(sender))

  const onReady = (message: Message) => {
    const overlaid = fromOverlay(message)
    const window = overlaid ?? fromTitle(message)
    if (!window) {
      if (application.quickWindow.isQuickBar(message.sender)) application.quickWindow.pushBar()
      return
    }
    window.shellReady(message.sender)
    if (overlaid) setTimeout(() => overlaid.showByItself(), FIRST_SHOW_MS)
  }

  const onTitleClick = (message: Message) => {
    const window = fromTitle(message)
    if (!window) return
    window.focusContent()
    if (!gestures.recent(message.sender)) return
    const click = readTitleClick(message.payload)
    const owner = window.siteContentsId
    if (click?.kind === 'stopRecording') application.meetings.stopRecording()
    else if (click?.kind === 'stopRemote') {
      if (owner !== undefined) codeBridge.remote.stopRemotesFor(owner)
    } else if (click?.kind === 'kivo') {
      if (!window.pageModal) kivoPlaces.show(window, click.anchor)
    } else if (click) tellPage(window, click)
  }

  const tellPage = (window: MainWindow, click: TitleClick) => {
    const action = window.titleClick(click)
    const owner = window.siteContentsId
    if (!action || owner === undefined || !window.currentAppUrl()) return
    if (action.type === 'action') {
      // What the person does in the title strip is meant for the page, so it counts as a gesture in the page.
      gestures.mark(owner)
      gestures.markActivation(owner)
      gestures.markInput(owner)
    }
    platform.send(owner, SITE.titleAction, action)
  }

  ipc.onShell(SHELL.ready, { run: (_, message) => onReady(message) })
  ipc.onShell(SHELL.retry, { run: (_, message) => fromOverlay(message)?.retry() })
  ipc.onShell(SHELL.menu, {
    read: readMenuPoint,
    run: ({ x, y }, message) => {
      const window = fromTitle(message)
      if (window) application.menus.popup(window, x, y)
    },
  })
  ipc.onShell(SHELL.installUpdate, {
    run: (_, message) => (fromTitle(message) ?? fromOverlay(message)) && lifecycle.installUpdate(),
  })
  ipc.onShell(SHELL.titleClick, { run: (_, message) => onTitleClick(message) })
  const fromAbout = (run: (payload: unknown) => unknown) => ({
    run: (_: undefined, { sender, payload }: Message) => {
      if (application.aboutWindow.isPage(sender)) run(payload)
    },
  })
  ipc.onShell(
    SHELL.aboutLink,
    fromAbout((payload) => application.about.link(readMembers(payload)?.which)),
  )
  ipc.onShell(
    SHELL.aboutClose,
    fromAbout(() => application.aboutWindow.close()),
  )
  ipc.onShell(SHELL.shareDone, { run: (_, { sender, payload }) => application.sharePicker.answer(sender, payload) })
  ipc.onShell(SHELL.approvalAnswer, {
    read: membersOf,
    run: ({ key, optionId }, { sender }) => approvals.answer(sender, key, optionId),
  })
  ipc.onShell(SHELL.trustedAction, {
    read: readTrustedAction,
    run: (action, { sender }) => trustedFolders.action(sender, action),
  })
}
