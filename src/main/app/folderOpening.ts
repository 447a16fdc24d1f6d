import { realpath, stat } from 'node:fs/promises'

import { codeLink } from '../../shared/agent/codeNotify.ts'
import {
  chooseFolderWindow,
  codeLocalPath,
  type FolderRefusal,
  type FolderWindow,
  OPEN_FOLDER_RATE,
  resolveOpenFolder,
  windowForFolderPath,
} from '../../shared/app/openFolder.ts'
import { plainRealPath } from '../../shared/core/pathRules.ts'
import { t } from '../../shared/texts/messages.ts'
import type { Application } from '../application.ts'
import { log } from '../core/log.ts'
import { noticeOptions } from '../core/native.ts'
import { RateLimit } from '../core/rateLimit.ts'

const files = { realPath: async (path: string) => plainRealPath(await realpath(path)), stat }

/** Opens folders on the Code page for requests that don't come from a page, and finds the windows that show them. */
export class FolderOpening {
  readonly #application: Application
  /** Limits how often a folder may be opened from outside, for all senders together. */
  readonly #rate = new RateLimit({
    withGesture: OPEN_FOLDER_RATE.max,
    withoutGesture: OPEN_FOLDER_RATE.max,
    windowMs: OPEN_FOLDER_RATE.windowMs,
  })
  /** True while a dialog explains why a folder or a window was not opened. */
  #telling = false

  constructor(application: Application) {
    this.#application = application
  }

  #folderWindows(): FolderWindow[] {
    const { codeBridge, windows } = this.#application
    return windows.all.flatMap(({ site, siteContentsId: id }) =>
      id === undefined ? [] : [{ id, url: site.webContents.getURL(), folderIds: codeBridge.ownerFolderIds(id) }],
    )
  }

  /** Opens a folder that comes from the system, another start of the application, or a menu. */
  async open(raw: string): Promise<void> {
    const { codeBridge, lifecycle, windows } = this.#application
    if (!this.#rate.allow(0, true)) {
      log.warn('Explorateur : trop de dossiers d’un coup, ignoré')
      return
    }
    const folder = await resolveOpenFolder(raw, process.platform, files)
    if (!folder.ok) {
      log.warn('Explorateur : dossier refusé', folder.reason)
      lifecycle.showMain()
      await this.#tellRefused(folder.reason)
      return
    }
    if (lifecycle.quitting) return

    const folderId = codeBridge.folders.adoptFolder(folder.path)
    const target = codeLocalPath(folderId)
    const current = windows.current()
    const choice = chooseFolderWindow(folderId, this.#folderWindows(), current?.siteContentsId, !windows.isFull)
    log.info('Explorateur : dossier ouvert dans Code', choice.action)
    if (choice.action === 'too_many') {
      current?.showAndFocus()
      await this.#tellRefused('too_many')
      return
    }
    const window = 'id' in choice ? windows.windowOf(choice.id) : windows.open(target)
    const owner = window?.siteContentsId
    if (!window || owner === undefined) return
    codeBridge.grants.grantStart(owner, folderId)
    if (choice.action === 'navigate') await window.navigate(target)
    else window.showAndFocus()
  }

  #tellRefused(reason: FolderRefusal | 'too_many'): Promise<void> {
    const { lang } = this.#application.context
    const why = t(lang, reason === 'too_many' ? 'window.tooMany' : `openFolder.${reason}`)
    return this.#tell(t(lang, 'openFolder.title'), why)
  }

  /** Explains why something was not opened. Skipped while such a dialog is open. */
  async #tell(title: string, why = ''): Promise<void> {
    if (this.#telling) return
    this.#telling = true
    const { context, platform, windows } = this.#application
    const window = windows.current()
    try {
      const notice = noticeOptions(title, why, t(context.lang, 'common.ok'))
      await platform.showQuestion(window?.visible ? window.win : undefined, notice)
    } finally {
      this.#telling = false
    }
  }

  /** Lets the person choose a folder, and opens it on the Code page. */
  async choose(): Promise<void> {
    const { context, platform, windows } = this.#application
    const { lang } = context
    const folder = await platform.chooseFolder(windows.current()?.win, {
      title: t(lang, 'menu.openFolderTitle'),
      buttonLabel: t(lang, 'code.chooseFolderButton'),
    })
    if (folder !== undefined) await this.open(folder)
  }

  /** Focuses the window that shows or holds the folder of a site path. Returns false if there is none. */
  focusWindowOf(target: string): boolean {
    const id = windowForFolderPath(target, this.#folderWindows())
    const window = id === undefined ? undefined : this.#application.windows.windowOf(id)
    if (!window) return false
    log.info('Code : dossier déjà ouvert dans une fenêtre, mise au premier plan')
    window.showAndFocus()
    return true
  }

  /** Focuses the window that shows the folder of a site path, or opens a new window. For keys and menus. */
  openWindow(path = '/'): void {
    const { context, windows } = this.#application
    if (this.focusWindowOf(path)) return
    if (windows.isFull) void this.#tell(t(context.lang, 'window.tooMany'))
    else windows.open(path)
  }

  /** Shows a folder and session on the Code page. It never reloads the page, because that would stop its agents. */
  openPlace(owner: number, folderId: string, sessionId: string | null): void {
    const { windows } = this.#application
    const window = windows.windowOf(owner) ?? windows.current()
    window?.openInPage(codeLink(folderId, sessionId)).then((changed) => {
      if (changed) return
      log.info('Code : la page n’a pas changé de dossier d’elle-même (fenêtre seulement au premier plan)')
    })
  }

  /** Asks the person whether a page may start an agent in a trusted folder that they didn't choose in that page. */
  async confirm(owner: number, folder: string): Promise<boolean> {
    const { approvals, gestures, pages } = this.#application
    const wasReloaded = pages.takeReload(owner)
    const invited = gestures.take(owner, 'folder') || wasReloaded
    return approvals.folder({ owner, folder, invited })
  }
}
