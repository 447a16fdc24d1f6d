import { CODE_IPC } from '../../shared/channels.ts'
import { type MessageKey, t } from '../../shared/texts/messages.ts'
import type { Application } from '../application.ts'
import { all, type Checks, found, membersOf } from './checks.ts'
import { BridgeError, type Ipc } from './ipc.ts'

/** What the site's Code page may ask and tell of the agents. */
export function registerCodeRoutes(ipc: Ipc, application: Application, checks: Checks): void {
  const { codeBridge, context, gestures, openers, pages, platform, windowWork } = application
  const { clicked, clickedFor, codePage: page, mayStartAgent, pageOfCode } = checks
  /** A click counts for a few seconds, in which a page could start the same program hundreds of times. */
  const clickedToOpen = (key: MessageKey) =>
    all(clicked(key), ({ sender }) => {
      if (!pages.mayOpen(sender)) throw new BridgeError('busy', t(context.lang, 'code.tooManyOpenings'))
    })

  ipc.handle(CODE_IPC.status, { page, run: () => codeBridge.account.status() })
  ipc.handle(CODE_IPC.signIn, {
    page,
    person: clickedFor('sign-in', 'code.signInGesture'),
    run: () => codeBridge.account.signIn(),
  })
  ipc.handle(CODE_IPC.signOut, { page, run: () => codeBridge.account.signOut() })

  ipc.handle(CODE_IPC.pickFolder, { page, run: (_, { sender }) => codeBridge.folderChanges.pickFolder(sender) })
  ipc.handle(CODE_IPC.recentFolders, { page, run: () => codeBridge.folders.recentFoldersChecked() })
  ipc.handle(CODE_IPC.forgetFolder, {
    page,
    read: membersOf,
    run: ({ folderId }, { sender }) =>
      codeBridge.folderChanges.forgetFolder(folderId, gestures.take(sender, 'forget-folder')),
  })
  ipc.handle(CODE_IPC.relocateFolder, {
    page,
    read: membersOf,
    run: ({ folderId }, { sender }) =>
      codeBridge.folderChanges.relocateFolder(sender, folderId, gestures.take(sender, 'relocate-folder')),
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
    run: ({ folderId, workspaceId, allowUntrusted }, { sender }) =>
      codeBridge.start(sender, folderId, workspaceId, { allowUntrusted }),
  })
  ipc.handle(CODE_IPC.requestTrust, {
    page,
    read: membersOf,
    person: clicked('code.trustGesture'),
    run: ({ connId }, { sender }) => codeBridge.waiting.requestTrust(sender, connId),
  })
  ipc.handle(CODE_IPC.stop, {
    page: pageOfCode,
    read: membersOf,
    run: async ({ connId }, { sender }) => {
      if (await windowWork.mayStop(sender, connId)) await codeBridge.stop(sender, connId)
    },
  })
  ipc.handle(CODE_IPC.remoteShare, {
    page,
    read: membersOf,
    run: ({ connId, sessionId }, { sender }) =>
      codeBridge.remote.shareRemote(sender, connId, sessionId, gestures.take(sender, 'remote-share')),
  })
  ipc.handle(CODE_IPC.remoteStop, {
    page: pageOfCode,
    read: membersOf,
    run: ({ connId }, { sender }) => codeBridge.remote.stopRemote(sender, connId),
  })
  ipc.on(CODE_IPC.send, {
    page,
    read: membersOf,
    run: ({ connId, text }, { sender }) => codeBridge.toAgent.send(sender, connId, text),
  })
  ipc.on(CODE_IPC.connectorRecorded, {
    page: pageOfCode,
    read: membersOf,
    run: ({ connId, requestId, ok }, { sender }) =>
      codeBridge.permissions.connectorRecorded(sender, connId, requestId, ok),
  })
}
