import { realpath, stat } from 'node:fs/promises'
import { dialog } from 'electron'

import { codeLink } from '../../shared/agent/codeNotify.ts'
import {
  chooseFolderWindow,
  codeLocalPath,
  type FolderRefusal,
  type FolderWindow,
  resolveOpenFolder,
  windowForFolderPath,
} from '../../shared/app/openFolder.ts'
import { PRODUCT_NAME } from '../../shared/config.ts'
import { t } from '../../shared/texts/messages.ts'
import { log } from '../core/log.ts'
import type { Slots } from '../slots.ts'
import { plainRealPath } from '../trust/trustProbe.ts'
import type { MainWindow } from '../windows/mainWindow.ts'
import { showMain } from './actions.ts'
import { showQuestion } from './native.ts'

/** Folders that reach the Code page from outside a page, and the windows that show them. */

const RELOAD_INVITE_MS = 15_000

const files = { realPath: async (path: string) => plainRealPath(await realpath(path)), stat }

function folderWindows({ codeBridge, windows }: Slots): FolderWindow[] {
  return windows.all.flatMap(({ site, siteContentsId: id }) =>
    id === undefined ? [] : [{ id, url: site.webContents.getURL(), folderIds: codeBridge.ownerFolderIds(id) }],
  )
}

/** Opens a folder that the system, a further launch or a menu handed over. */
export async function openFolderFromSystem(slots: Slots, raw: string): Promise<void> {
  const { codeBridge, folderOpens, windows } = slots
  if (!folderOpens.allow(0, true)) {
    log.warn('Explorateur : trop de dossiers d’un coup, ignoré')
    return
  }
  const folder = await resolveOpenFolder(raw, process.platform, files)
  if (!folder.ok) {
    log.warn('Explorateur : dossier refusé', folder.reason)
    showMain(slots)
    await tellFolderRefused(slots, folder.reason)
    return
  }
  if (slots.quitting) return

  const folderId = codeBridge.adoptFolder(folder.path)
  const target = codeLocalPath(folderId)
  const current = windows.current()
  const choice = chooseFolderWindow(folderId, folderWindows(slots), current?.siteContentsId, !windows.isFull)
  log.info('Explorateur : dossier ouvert dans Code', choice.action)
  if (choice.action === 'too_many') {
    current?.showAndFocus()
    await tellFolderRefused(slots, 'too_many')
    return
  }
  const window = 'id' in choice ? windows.windowOf(choice.id) : windows.open(target)
  const owner = window?.siteContentsId
  if (!window || owner === undefined) return
  codeBridge.grantStart(owner, folderId)
  if (choice.action === 'navigate') await window.navigate(target)
  else window.showAndFocus()
}

/** Says why a folder was not opened, one refusal at a time. */
async function tellFolderRefused(slots: Slots, reason: FolderRefusal | 'too_many'): Promise<void> {
  if (slots.folderNoticeOpen) return
  slots.folderNoticeOpen = true
  const { lang } = slots.basis
  const window = slots.windows.current()
  try {
    await showQuestion(window?.visible ? window.win : undefined, {
      type: 'warning',
      title: PRODUCT_NAME,
      message: t(lang, 'openFolder.title'),
      detail: t(lang, reason === 'too_many' ? 'window.tooMany' : `openFolder.${reason}`),
      buttons: [t(lang, 'common.ok')],
      defaultId: 0,
      cancelId: 0,
      noLink: true,
    })
  } finally {
    slots.folderNoticeOpen = false
  }
}

/** Has the person choose a folder to open on the Code page. */
export async function openFolderDialog(slots: Slots): Promise<void> {
  const { lang } = slots.basis
  const options = {
    title: t(lang, 'menu.openFolderTitle'),
    buttonLabel: t(lang, 'code.chooseFolderButton'),
    properties: ['openDirectory' as const, 'createDirectory' as const],
  }
  const parent = slots.windows.current()?.win
  const { canceled, filePaths } = await (parent
    ? dialog.showOpenDialog(parent, options)
    : dialog.showOpenDialog(options))
  if (!canceled && filePaths[0]) await openFolderFromSystem(slots, filePaths[0])
}

/** Brings forward the window that shows or holds the folder of a path of the site. False when there is none. */
export function focusFolderWindow(slots: Slots, target: string): boolean {
  const id = windowForFolderPath(target, folderWindows(slots))
  const window = id === undefined ? undefined : slots.windows.windowOf(id)
  if (!window) return false
  log.info('Code : dossier déjà ouvert dans une fenêtre, mise au premier plan')
  window.showAndFocus()
  return true
}

/** Shows the window that is already on the folder of that path, or opens a new one on it. */
export function openWindowOrFocus(slots: Slots, path: string): void {
  if (!focusFolderWindow(slots, path)) slots.windows.open(path)
}

/** Leads to a folder and session of the Code page. The page changes by itself: a reload would end its agents. */
export function openCodePlace({ windows }: Slots, owner: number, folderId: string, sessionId: string | null): void {
  const window: MainWindow | undefined = windows.windowOf(owner) ?? windows.current()
  window?.openInPage(codeLink(folderId, sessionId)).then((changed) => {
    if (changed) return
    log.info('Code : la page n’a pas changé de dossier d’elle-même (fenêtre seulement au premier plan)')
  })
}

/** Asks whether a page may start an agent in a trusted folder that the person did not choose there. */
export async function confirmFolder(slots: Slots, owner: number, folder: string): Promise<boolean> {
  const { approvals, gestures, reloadedAt } = slots
  const reload = reloadedAt.get(owner)
  const wasReloaded = reload !== undefined && Date.now() - reload < RELOAD_INVITE_MS
  if (wasReloaded) reloadedAt.delete(owner)
  const invited = gestures.take(owner, 'folder') || wasReloaded
  return approvals.folder({ owner, folder, invited })
}
