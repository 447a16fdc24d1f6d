import { randomBytes } from 'node:crypto'
import type { Lang } from '../../shared/texts/language.ts'
import { t } from '../../shared/texts/messages.ts'
import { type TrustedAction, trustedRows } from '../../shared/trust/trustedFolders.ts'
import type { TrustedState } from '../../shared/windows/localPage.ts'
import type { Palette } from '../../shared/windows/palette.ts'
import { log } from '../core/log.ts'
import type { LocalWindow } from '../windows/localWindow.ts'
import type { FolderTrust } from './folderTrust.ts'

type TrustedFoldersWindow = Pick<LocalWindow, 'open' | 'push' | 'isPage' | 'close'>

export interface TrustedFoldersViewDeps {
  readonly lang: Lang
  colors(): Palette
  readonly folderTrust: Pick<FolderTrust, 'list' | 'remove' | 'clear'>
  /** Creates the window that draws the list. It calls `state` whenever it needs the current list. */
  window(content: { state(): TrustedState; onClosed(): void }): TrustedFoldersWindow
}

/** The window where the person sees which folders they trust, and can remove them. */
export class TrustedFoldersView {
  readonly #deps: TrustedFoldersViewDeps
  readonly #window: TrustedFoldersWindow
  /** The real path of each row in the last state, by the row's id. */
  #paths: ReadonlyMap<string, string> = new Map()

  constructor(deps: TrustedFoldersViewDeps) {
    this.#deps = deps
    this.#window = deps.window({
      state: () => this.#state(),
      onClosed: () => {
        this.#paths = new Map()
      },
    })
  }

  open(): void {
    if (this.#window.open()) log.info('dossiers de confiance : vue ouverte')
  }

  isView(page: number): boolean {
    return this.#window.isPage(page)
  }

  /** Draws the list again. Must be called after every change of it. */
  refresh(): void {
    this.#window.push()
  }

  close(): void {
    this.#window.close()
  }

  /** Performs an action of the window's own page. Ids from an earlier state are ignored. */
  action(sender: number, action: TrustedAction): void {
    if (!this.isView(sender)) return
    switch (action.kind) {
      case 'close':
        this.close()
        return
      case 'clear':
        this.#deps.folderTrust.clear()
        log.info('dossiers de confiance : tous retirés depuis la vue')
        break
      case 'remove': {
        const path = this.#paths.get(action.id)
        if (path === undefined) return
        this.#deps.folderTrust.remove(path)
        log.info('dossiers de confiance : un dossier retiré depuis la vue')
      }
    }
    this.refresh()
  }

  #state(): TrustedState {
    const { lang, colors, folderTrust } = this.#deps
    const rows = trustedRows(folderTrust.list(), () => `t_${randomBytes(8).toString('hex')}`)
    this.#paths = new Map(rows.map(({ row, path }) => [row.id, path]))
    const n = rows.length
    return {
      kind: 'trusted',
      lang,
      colors: colors(),
      folders: rows.map(({ row }) => row),
      labels: {
        title: t(lang, 'trusted.title'),
        intro: t(lang, 'trusted.intro'),
        empty: t(lang, 'trusted.empty'),
        exact: t(lang, 'trusted.exact'),
        remove: t(lang, 'trusted.remove'),
        // The page inserts the name of each row.
        removeLabel: t(lang, 'trusted.removeLabel'),
        clear: t(lang, 'trusted.clear'),
        clearQuestion: n === 1 ? t(lang, 'trusted.clearQuestionOne') : t(lang, 'trusted.clearQuestion', { n }),
        clearYes: t(lang, 'trusted.clearYes'),
        cancel: t(lang, 'trusted.cancel'),
        close: t(lang, 'trusted.close'),
        hidden: t(lang, 'approval.hidden'),
      },
    }
  }
}
