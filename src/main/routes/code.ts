import { CODE_IPC } from '../../shared/channels.ts'
import { type MessageKey, t } from '../../shared/texts/messages.ts'
import type { Application } from '../application.ts'
import { all, type Checks, found, membersOf } from './checks.ts'
import { BridgeError, type Ipc } from './ipc.ts'

/** Registers the requests and messages of the site's Code page about the agents. */
export function registerCodeRoutes(ipc: Ipc, application: Application, checks: Checks): void {
  const { codeBridge, context, gestures, openers, pages, platform } = application
  const { clicked, clickedFor, codePage: page, mayStartAgent, pageOfCode } = checks
  /**
   * Requires a recent click, and limits how often it can be used. It counts for a few seconds, in which a page could
   * start the same program hundreds of times.
   */
  const clickedToOpen = (key: MessageKey) =>
    all(clicked(key), ({ owner }) => {
      if (!pages.mayOpen(owner)) throw new BridgeError('busy', t(context.lang, 'code.tooManyOpenings'))
    })

  ipc.handle(CODE_IPC.status, { page, run: () => codeBridge.account.status() })
  ipc.handle(CODE_IPC.signIn, {
    page,
    person: clickedFor('sign-in', 'code.signInGesture'),
    run: () => codeBridge.account.signIn(),
  })
  ipc.handle(CODE_IPC.signOut, { page, run: () => codeBridge.account.signOut() })

  ipc.handle(CODE_IPC.pickFolder, { page, run: (_, { owner }) => codeBridge.folderChanges.pickFolder(owner) })
  ipc.handle(CODE_IPC.recentFolders, { page, run: () => codeBridge.folders.recentFoldersChecked() })
  ipc.handle(CODE_IPC.forgetFolder, {
    page,
    read: membersOf,
    run: ({ folderId }, { owner }) =>
      codeBridge.folderChanges.forgetFolder(folderId, gestures.take(owner, 'forget-folder')),
  })
  ipc.handle(CODE_IPC.relocateFolder, {
    page,
    read: membersOf,
    run: ({ folderId }, { owner }) =>
      codeBridge.folderChanges.relocateFolder(owner, folderId, gestures.take(owner, 'relocate-folder')),
  })
  ipc.handle(CODE_IPC.copyFolderPath, {
    page,
    read: membersOf,
    person: clickedFor('copy-folder-path', 'code.copyPathGesture'),
    run: ({ folderId }) => {
      const path = codeBridge.folders.resolveFolder(folderId)
      return platform.copyText(found(path, 'unknown_folder', 'Dossier inconnu : choisissez-le à nouveau.'))
    },
  })

  ipc.handle(CODE_IPC.revealFolder, {
    page,
    read: membersOf,
    person: clickedToOpen('code.revealGesture'),
    run: ({ folderId }) => codeBridge.outside.revealFolder(folderId),
  })
  ipc.handle(CODE_IPC.openInEditor, {
    page,
    read: membersOf,
    person: clickedToOpen('code.editorGesture'),
    run: ({ folderId }) => codeBridge.outside.openInEditor(folderId),
  })
  ipc.handle(CODE_IPC.openTerminal, {
    page,
    read: membersOf,
    person: clickedToOpen('code.terminalGesture'),
    run: ({ folderId }) => codeBridge.outside.openTerminal(folderId),
  })
  ipc.handle(CODE_IPC.revealTrash, {
    page,
    person: clickedFor('trash', 'code.trashGesture'),
    run: async () => {
      if (!(await openers.openTrash())) throw new BridgeError('refused', t(context.lang, 'code.trashUnavailable'))
    },
  })

  ipc.handle(CODE_IPC.start, {
    page,
    read: membersOf,
    person: mayStartAgent,
    run: ({ folderId, workspaceId, allowUntrusted }, { owner }) =>
      codeBridge.start(owner, folderId, workspaceId, { allowUntrusted }),
  })
  ipc.handle(CODE_IPC.requestTrust, {
    page,
    read: membersOf,
    person: clicked('code.trustGesture'),
    run: ({ connId }, { owner }) => codeBridge.waiting.requestTrust(owner, connId),
  })
  ipc.handle(CODE_IPC.stop, {
    page: pageOfCode,
    read: membersOf,
    run: ({ connId }, { owner }) => codeBridge.stop(owner, connId),
  })
  ipc.handle(CODE_IPC.remoteShare, {
    page,
    read: membersOf,
    run: ({ connId, sessionId }, { owner }) =>
      codeBridge.remote.shareRemote(owner, connId, sessionId, gestures.take(owner, 'remote-share')),
  })
  ipc.handle(CODE_IPC.remoteStop, {
    page: pageOfCode,
    read: membersOf,
    run: ({ connId }, { owner }) => codeBridge.remote.stopRemote(owner, connId),
  })
  ipc.on(CODE_IPC.send, {
    page,
    read: membersOf,
    run: ({ connId, text }, { owner }) => codeBridge.toAgent.send(owner, connId, text),
  })
  ipc.on(CODE_IPC.connectorRecorded, {
    page: pageOfCode,
    read: membersOf,
    run: ({ connId, requestId, ok }, { owner }) =>
      codeBridge.permissions.connectorRecorded(owner, connId, requestId, ok),
  })
}
