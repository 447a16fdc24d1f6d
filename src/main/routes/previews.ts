import { PREVIEW_IPC } from '../../shared/previews/channels.ts'
import { t } from '../../shared/texts/messages.ts'
import type { Application } from '../application.ts'
import { all, type Checks, membersOf } from './checks.ts'
import { BridgeError, type Check, type Ipc } from './ipc.ts'

/** What the site's Code page asks of its previews. */
export function registerPreviewRoutes(ipc: Ipc, application: Application, checks: Checks): void {
  const { context, pages, previews } = application
  const inWindow: Check = ({ sender }) => {
    if (!pages.isInMainWindow(sender)) {
      throw new BridgeError('refused', 'L’aperçu n’existe que dans une fenêtre de l’appli.')
    }
  }
  const page = all(inWindow, ({ sender }) => {
    if (!pages.showsCode(sender)) throw new BridgeError('refused', t(context.lang, 'code.onlyCodePage'))
  })
  const mayOpen: Check = ({ sender }) => {
    if (!pages.mayOpen(sender)) throw new BridgeError('refused', t(context.lang, 'preview.openRefused'))
  }

  ipc.handle(PREVIEW_IPC.show, { page, read: membersOf, run: (payload, { sender }) => previews.show(sender, payload) })
  ipc.on(PREVIEW_IPC.setBounds, {
    page: checks.mainWindow,
    read: membersOf,
    run: ({ previewId, bounds }, { sender }) => previews.setBounds(sender, previewId, bounds),
  })
  ipc.handle(PREVIEW_IPC.navigate, {
    page,
    read: membersOf,
    run: ({ previewId, target }, { sender }) => previews.navigate(sender, previewId, target),
  })
  ipc.handle(PREVIEW_IPC.reload, {
    page,
    read: membersOf,
    run: ({ previewId }, { sender }) => previews.reload(sender, previewId),
  })
  ipc.handle(PREVIEW_IPC.back, {
    page,
    read: membersOf,
    run: ({ previewId }, { sender }) => previews.back(sender, previewId),
  })
  ipc.handle(PREVIEW_IPC.setDevice, {
    page,
    read: membersOf,
    run: ({ previewId, device }, { sender }) => previews.setDevice(sender, previewId, device),
  })
  ipc.handle(PREVIEW_IPC.capture, {
    page,
    read: membersOf,
    run: ({ previewId }, { sender }) => previews.capture(sender, previewId),
  })
  ipc.handle(PREVIEW_IPC.openExternal, {
    page,
    read: membersOf,
    person: mayOpen,
    run: ({ previewId }, { sender }) => previews.openExternal(sender, previewId),
  })
  ipc.handle(PREVIEW_IPC.hide, {
    page: inWindow,
    read: membersOf,
    run: ({ previewId }, { sender }) => previews.hide(sender, previewId),
  })
  ipc.handle(PREVIEW_IPC.pick, {
    page,
    read: membersOf,
    run: ({ previewId }, { sender }) => previews.pickElement(sender, previewId),
  })
  ipc.handle(PREVIEW_IPC.pickCancel, {
    page: inWindow,
    read: membersOf,
    run: ({ previewId }, { sender }) => previews.cancelPickElement(sender, previewId),
  })
}
