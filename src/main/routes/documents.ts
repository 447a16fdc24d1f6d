import { CODE_IPC, SHELL } from '../../shared/channels.ts'
import { t } from '../../shared/texts/messages.ts'
import type { Application } from '../application.ts'
import { type Checks, found, membersOf } from './checks.ts'
import { BridgeError, type Ipc } from './ipc.ts'

/** Registers the requests that open a project's documents, each in its own window. */
export function registerDocumentRoutes(ipc: Ipc, application: Application, checks: Checks): void {
  const { codeBridge, context, documents } = application

  ipc.handle(CODE_IPC.openDocument, {
    page: checks.codePage,
    read: membersOf,
    person: checks.clickedFor('document', 'doc.gesture'),
    run: async ({ connId, path }, { owner }) => {
      const folder = found(codeBridge.connections.connFolder(owner, connId), 'refused', 'Session inconnue.')
      const read = await documents.read(folder, path)
      if (read.ok) return documents.open(owner, read.file)
      const { message } = read
      throw new BridgeError(read.code, 'key' in message ? t(context.lang, message.key) : message.text)
    },
  })

  ipc.onShell(SHELL.docAction, { run: (_, { sender, payload }) => documents.action(sender, payload) })
}
