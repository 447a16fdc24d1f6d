import { CODE_IPC } from '../../shared/channels.ts'
import { readMembers } from '../../shared/core/payload.ts'
import type { Lang } from '../../shared/texts/language.ts'
import { type MessageKey, t } from '../../shared/texts/messages.ts'
import { log } from '../core/log.ts'
import { BridgeError, type Check, type Message, type Road, route, type Steps } from './road.ts'

/** What the Code page may ask of the agent bridge, which reads the values that come from the page itself. */
export interface CodeBridgeOfPages {
  status(): unknown
  signIn(owner: number): unknown
  signOut(): unknown
  pickFolder(owner: number): unknown
  recentFoldersChecked(): unknown
  forgetFolder(folderId: unknown, gesture: boolean): unknown
  relocateFolder(owner: number, folderId: unknown, gesture: boolean): unknown
  folderPath(folderId: unknown): string | null
  start(owner: number, folderId: unknown, workspaceId: unknown, options: { allowUntrusted: unknown }): unknown
  stop(owner: number, connId: unknown): unknown
  requestTrust(owner: number, connId: unknown): unknown
  send(owner: number, connId: unknown, text: unknown): unknown
  connectorRecorded(owner: number, connId: unknown, requestId: unknown, ok: unknown): unknown
}

export interface CodeRoutesDeps {
  readonly lang: Lang
  readonly bridge: CodeBridgeOfPages
  /** Whether that is the site's page of a main window, and whether it shows the Code page now. */
  isMainPage(owner: number): boolean
  isCodePage(owner: number): boolean
  recentGesture(owner: number): boolean
  /** True once for each purpose after the person clicked in the page. */
  takeGesture(owner: number, purpose: string): boolean
  /** Whether the page may start another agent now. */
  allowStart(owner: number): boolean
  copyText(text: string): Promise<void>
}

type Fields = Readonly<Record<string, unknown>>

/** What the site's Code page may ask and tell. */
export function registerCodeRoutes(road: Road, deps: CodeRoutesDeps): void {
  const { bridge, lang, takeGesture } = deps
  const refusal = (code: string, key: MessageKey) => new BridgeError(code, t(lang, key))

  const fromCodePage: Check = ({ sender }) => {
    if (!deps.isCodePage(sender)) throw refusal('refused', 'code.onlyCodePage')
  }
  const fromMainPage: Check = ({ sender }) => {
    if (!deps.isMainPage(sender)) throw refusal('refused', 'code.onlyCodePage')
  }
  const clicked =
    (key: MessageKey): Check =>
    ({ sender }) => {
      if (!deps.recentGesture(sender)) throw refusal('gesture_required', key)
    }
  const clickedFor =
    (purpose: string, key: MessageKey): Check =>
    ({ sender }) => {
      if (!takeGesture(sender, purpose)) throw refusal('gesture_required', key)
    }
  const mayStart: Check = ({ sender }) => {
    if (deps.allowStart(sender)) return
    log.warn('onglet Code : trop de lancements de Kivo CLI pour cette page, refusé')
    throw refusal('busy', 'code.tooManyStarts')
  }

  const row = (channel: string, run: Steps<Fields>['run'], person?: Check, page = fromCodePage) => {
    const guarded: Check = (message) => {
      try {
        page(message)
      } catch (error) {
        log.warn('Code : appel refusé hors de la page Code', channel)
        throw error
      }
    }
    return route(channel, {
      page: guarded,
      read: (payload) => readMembers(payload) ?? {},
      ...(person && { person }),
      run,
    })
  }
  const copyPath = async ({ folderId }: Fields) => {
    const path = bridge.folderPath(folderId)
    if (path === null) throw new BridgeError('unknown_folder', 'Dossier inconnu : choisissez-le à nouveau.')
    await deps.copyText(path)
  }
  const start = ({ folderId, workspaceId, allowUntrusted }: Fields, { sender }: Message) =>
    bridge.start(sender, folderId, workspaceId, { allowUntrusted })

  road.answer([
    row(CODE_IPC.status, () => bridge.status()),
    row(CODE_IPC.signIn, (_, { sender }) => bridge.signIn(sender), clickedFor('sign-in', 'code.signInGesture')),
    row(CODE_IPC.signOut, () => bridge.signOut()),
    row(CODE_IPC.pickFolder, (_, { sender }) => bridge.pickFolder(sender)),
    row(CODE_IPC.recentFolders, () => bridge.recentFoldersChecked()),
    row(CODE_IPC.forgetFolder, ({ folderId }, { sender }) =>
      bridge.forgetFolder(folderId, takeGesture(sender, 'forget-folder')),
    ),
    row(CODE_IPC.relocateFolder, ({ folderId }, { sender }) =>
      bridge.relocateFolder(sender, folderId, takeGesture(sender, 'relocate-folder')),
    ),
    row(CODE_IPC.copyFolderPath, copyPath, clickedFor('copy-folder-path', 'code.copyPathGesture')),
    row(CODE_IPC.start, start, mayStart),
    row(
      CODE_IPC.requestTrust,
      ({ connId }, { sender }) => bridge.requestTrust(sender, connId),
      clicked('code.trustGesture'),
    ),
    // A page that has left the Code page may still end what it started there.
    row(CODE_IPC.stop, ({ connId }, { sender }) => bridge.stop(sender, connId), undefined, fromMainPage),
  ])
  road.hearSite([
    route(CODE_IPC.send, {
      page: fromCodePage,
      read: readMembers,
      run: ({ connId, text }, { sender }) => bridge.send(sender, connId, text),
    }),
    route(CODE_IPC.connectorRecorded, {
      page: fromMainPage,
      read: readMembers,
      run: ({ connId, requestId, ok }, { sender }) => bridge.connectorRecorded(sender, connId, requestId, ok),
    }),
  ])
}
