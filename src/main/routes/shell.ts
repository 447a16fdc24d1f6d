import { SHELL } from '../../shared/channels.ts'
import { readMembers } from '../../shared/core/payload.ts'
import { readMenuPoint } from '../../shared/site/siteReaders.ts'
import { readTrustedAction, type TrustedAction } from '../../shared/trust/trustedFolders.ts'
import { readTitleClick, type TitleAction, type TitleAnchor, type TitleClick } from '../../shared/windows/titleBar.ts'
import { type Message, type Road, route } from './road.ts'

export interface ShellWindow {
  readonly siteContentsId: number | undefined
  readonly pageModal: boolean
  isOverlayContents(id: number): boolean
  isTitleContents(id: number): boolean
  shellReady(id: number): void
  showByItself(): void
  retry(): void
  focusContent(): void
  titleClick(click: TitleClick): TitleAction | null
  currentAppUrl(): string | undefined
}

export interface ShellRoutesDeps<Window extends ShellWindow> {
  windows(): readonly Window[]
  /** An application page that is no main window's is ready. */
  otherPageReady(id: number): void
  openMenu(window: Window, point: { x: number; y: number }): void
  installUpdate(): void
  answerApproval(view: number, key: unknown, optionId: unknown): void
  trustedFoldersAction(page: number, action: TrustedAction): void
  stopRecording(): void
  stopRemotes(owner: number): void
  showKivoPlaces(window: Window, anchor: TitleAnchor | null): void
  /** Whether the person did something in that view lately. */
  recentGesture(view: number): boolean
  /** What the person did in the title strip for the page counts as done in the page. */
  markActivation(owner: number): void
  sendTitleAction(owner: number, action: TitleAction): void
}

/** The page is drawn a moment after it says that it is ready. */
const FIRST_SHOW_MS = 30

/** What the application's own pages may tell. */
export function registerShellRoutes<Window extends ShellWindow>(road: Road, deps: ShellRoutesDeps<Window>): void {
  const fromTitle = ({ sender }: Message) => deps.windows().find((window) => window.isTitleContents(sender))
  const fromOverlay = ({ sender }: Message) => deps.windows().find((window) => window.isOverlayContents(sender))

  const onReady = (message: Message) => {
    const overlaid = fromOverlay(message)
    const window = overlaid ?? fromTitle(message)
    if (!window) {
      deps.otherPageReady(message.sender)
      return
    }
    window.shellReady(message.sender)
    if (overlaid) setTimeout(() => overlaid.showByItself(), FIRST_SHOW_MS)
  }

  const onTitleClick = (message: Message) => {
    const window = fromTitle(message)
    if (!window) return
    window.focusContent()
    if (!deps.recentGesture(message.sender)) return
    const click = readTitleClick(message.payload)
    const owner = window.siteContentsId
    if (click?.kind === 'stopRecording') deps.stopRecording()
    else if (click?.kind === 'stopRemote') {
      if (owner !== undefined) deps.stopRemotes(owner)
    } else if (click?.kind === 'kivo') {
      if (!window.pageModal) deps.showKivoPlaces(window, click.anchor)
    } else if (click) tellPage(window, click)
  }

  const tellPage = (window: Window, click: TitleClick) => {
    const action = window.titleClick(click)
    const owner = window.siteContentsId
    if (!action || owner === undefined || !window.currentAppUrl()) return
    if (action.type === 'action') deps.markActivation(owner)
    deps.sendTitleAction(owner, action)
  }

  road.hearShell([
    route(SHELL.ready, { run: (_, message) => onReady(message) }),
    route(SHELL.retry, { run: (_, message) => fromOverlay(message)?.retry() }),
    route(SHELL.menu, {
      read: readMenuPoint,
      run: (point, message) => {
        const window = fromTitle(message)
        if (window) deps.openMenu(window, point)
      },
    }),
    route(SHELL.installUpdate, {
      run: (_, message) => {
        if (fromTitle(message) ?? fromOverlay(message)) deps.installUpdate()
      },
    }),
    route(SHELL.titleClick, { run: (_, message) => onTitleClick(message) }),
    route(SHELL.approvalAnswer, {
      read: (payload) => readMembers(payload) ?? {},
      run: ({ key, optionId }, { sender }) => deps.answerApproval(sender, key, optionId),
    }),
    route(SHELL.trustedAction, {
      read: readTrustedAction,
      run: (action, { sender }) => deps.trustedFoldersAction(sender, action),
    }),
  ])
}
