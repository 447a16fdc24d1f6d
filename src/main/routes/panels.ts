import { CODE_IPC } from '../../shared/channels.ts'
import { readMembers } from '../../shared/core/payload.ts'
import { CODE_PANELS_IPC, PANEL_IPC } from '../../shared/panels/channels.ts'
import {
  readConnId,
  readMount,
  readOpenFileOptions,
  readPanelId,
  readPathText,
  readRadius,
  readRect,
} from '../../shared/panels/readers.ts'
import type { Application } from '../application.ts'
import { type Checks, membersOf } from './checks.ts'
import { BridgeError, type Check, type Ipc, refused } from './ipc.ts'

function readFile(payload: unknown) {
  const { connId: id, path: text, opts } = readMembers(payload) ?? {}
  const connId = readConnId(id)
  const path = readPathText(text)
  return connId && path ? { connId, path, options: readOpenFileOptions(opts) } : undefined
}

const readPanel = (payload: unknown) => readPanelId(readMembers(payload)?.panelId)
const readConnection = (payload: unknown) => readConnId(readMembers(payload)?.connId)

function readPlace(payload: unknown) {
  const panelId = readPanel(payload)
  const bounds = readMembers(payload)?.bounds
  const rect = readRect(bounds)
  return panelId && rect ? { panelId, rect, radius: readRadius(bounds) } : undefined
}

/** Registers the Code page's requests about the panels that lie over it, and the requests of the panels' own pages. */
export function registerPanelRoutes(ipc: Ipc, application: Application, checks: Checks): void {
  const { codePanels, pages } = application
  const page: Check = ({ owner }) => {
    if (!pages.showsCode(owner)) throw refused()
  }

  ipc.handle(CODE_PANELS_IPC.mount, {
    page,
    read: readMount,
    run: (request, { owner }) => codePanels.mount(owner, request),
  })
  ipc.on(CODE_PANELS_IPC.setBounds, {
    page,
    read: readPlace,
    run: ({ panelId, rect, radius }, { owner }) => codePanels.setBounds(owner, panelId, rect, radius),
  })
  ipc.on(CODE_PANELS_IPC.focus, {
    page,
    read: readPanel,
    run: (panelId, { owner }) => codePanels.focus(owner, panelId),
  })
  ipc.on(CODE_PANELS_IPC.unmount, {
    page: checks.mainWindow,
    read: readPanel,
    run: (panelId, { owner }) => codePanels.unmount(owner, panelId),
  })
  ipc.handle(CODE_PANELS_IPC.openFile, {
    page,
    read: readFile,
    run: ({ connId, path, options }, { owner }) => codePanels.openFile(owner, connId, path, options),
  })
  ipc.handle(CODE_PANELS_IPC.reveal, {
    page,
    read: readFile,
    run: ({ connId, path }, { owner }) => codePanels.reveal(owner, connId, path),
  })
  ipc.handle(CODE_PANELS_IPC.newTerminal, {
    page,
    read: readConnection,
    run: (connId, { owner }) => codePanels.newTerminal(owner, connId),
  })
  ipc.on(CODE_PANELS_IPC.setCommitMessage, {
    page,
    read: readMembers,
    run: ({ connId, text }, { owner }) => {
      const id = readConnId(connId)
      if (id) codePanels.setCommitMessage(owner, id, text)
    },
  })
  ipc.handle(CODE_IPC.openInstructions, {
    page: checks.codePage,
    read: membersOf,
    person: checks.clickedFor('instructions', 'code.instructionsGesture'),
    run: ({ connId, scope }, { owner }) => {
      const id = readConnId(connId)
      if (!id) throw new BridgeError('refused', 'Demande invalide.')
      return codePanels.openInstructions(owner, id, scope)
    },
  })

  ipc.handlePanel(PANEL_IPC.call, ({ sender, payload }) => codePanels.call(sender, payload))
  ipc.onPanel(PANEL_IPC.ptyInput, ({ sender, payload }) => codePanels.ptyInput(sender, payload))
}
