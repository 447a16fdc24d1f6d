import { PREVIEW_IPC } from '../../shared/previews/channels.ts'
import { t } from '../../shared/texts/messages.ts'
import type { Application } from '../application.ts'
import { all, type Checks, membersOf } from './checks.ts'
import { BridgeError, type Check, type Ipc } from './ipc.ts'

/** Registers the requests of the site's Code page about its previews. */
export function registerPreviewRoutes(ipc: Ipc, application: Application, checks: Checks): void {
  const { context, pages, previews } = application
  const inWindow: Check = ({ owner }) => {
    if (!pages.isInMainWindow(owner)) {
      throw new BridgeError('refused', 'L’aperçu n’existe que dans une fenêtre de l’appli.')
    }
  }
  const page = all(inWindow, ({ owner }) => {
    if (!pages.showsCode(owner)) throw new BridgeError('refused', t(context.lang, 'code.onlyCodePage'))
  })
  const mayOpen: Check = ({ owner }) => {
    if (!pages.mayOpen(owner)) throw new BridgeError('refused', t(context.lang, 'preview.openRefused'))
  }

  ipc.handle(PREVIEW_IPC.show, { page, read: membersOf, run: (payload, { owner }) => previews.show(owner, payload) })
  ipc.on(PREVIEW_IPC.setBounds, {
    page: checks.mainWindow,
    read: membersOf,
    run: ({ previewId, bounds }, { owner }) => previews.setBounds(owner, previewId, bounds),
  })
  ipc.handle(PREVIEW_IPC.navigate, {
    page,
    read: membersOf,
    run: ({ previewId, target }, { owner }) => previews.navigate(owner, previewId, target),
  })
  ipc.handle(PREVIEW_IPC.reload, {
    page,
    read: membersOf,
    run: ({ previewId }, { owner }) => previews.reload(owner, previewId),
  })
  ipc.handle(PREVIEW_IPC.back, {
    page,
    read: membersOf,
    run: ({ previewId }, { owner }) => previews.back(owner, previewId),
  })
  ipc.handle(PREVIEW_IPC.setDevice, {
    page,
    read: membersOf,
    run: ({ previewId, device }, { owner }) => previews.setDevice(owner, previewId, device),
  })
  ipc.handle(PREVIEW_IPC.capture, {
    page,
    read: membersOf,
    run: ({ previewId }, { owner }) => previews.capture(owner, previewId),
  })
  ipc.handle(PREVIEW_IPC.openExternal, {
    page,
    read: membersOf,
    person: mayOpen,
    run: ({ previewId }, { owner }) => previews.openExternal(owner, previewId),
  })
  ipc.handle(PREVIEW_IPC.hide, {
    page: inWindow,
    read: membersOf,
    run: ({ previewId }, { owner }) => previews.hide(owner, previewId),
  })
  ipc.handle(PREVIEW_IPC.pick, {
    page,
    read: membersOf,
    run: ({ previewId }, { owner }) => previews.pickElement(owner, previewId),
  })
  ipc.handle(PREVIEW_IPC.pickCancel, {
    page: inWindow,
    read: membersOf,
    run: ({ previewId }, { owner }) => previews.cancelPickElement(owner, previewId),
  })
}
