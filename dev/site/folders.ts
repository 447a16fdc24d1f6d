/*
 * Lists the recent folders and leads to the address of the one that the person opens, picks or
 * finds again. The list is drawn from `recentFolders` at the start and after each change that the
 * application reports. The buttons of a row therefore don't edit the list themselves.
 */
import type { FolderView } from '../../src/shared/agent/codeBridge.ts'
import type { CodeApi } from '../../src/shared/site/kivoAI.ts'
import { desktopApp } from './bridge.ts'
import { button, h, type Site, sayBeside } from './elements.ts'

export const pathOf = (folderId: string) => `/code?local=${folderId}`

/**
 * Shows the folders that the person has worked in, with a button to open others. `isOpen` says whether a folder's panels are
 * still there, even if the folder itself is gone.
 */
export function foldersPage(site: Site, agents: CodeApi, isOpen: (folderId: string) => boolean): HTMLElement {
  const list = h('ul', { className: 'folders', ariaLabel: site.t('recentFolders') })
  // Both the picker and the search for a moved folder may give `null`, and the person then stays
  // on this page.
  const openFolder = (folder: FolderView | null) => folder && site.go(pathOf(folder.folderId))
  const row = ({ folderId, label, missing }: FolderView) => {
    const text = missing ? `${label} · ${site.t('folderGone')}` : label
    // A missing folder loses its link, unless its conversation is still open in this page and can
    // be shown.
    const name = missing && !isOpen(folderId) ? h('span', {}, text) : h('a', { href: pathOf(folderId) }, text)
    const find = button(site.t('findFolder'), () => agents.relocateFolder(folderId).then(openFolder))
    const copy = button(site.t('copyPath'), async () => {
      await agents.copyFolderPath(folderId)
      sayBeside(copy, site.t('copied'), 'status')
    })
    const forget = button(site.t('forgetFolder'), () => agents.forgetFolder(folderId))
    // The buttons have the same names in each row, so the label tells a screen reader which folder
    // they concern.
    for (const each of [find, copy, forget]) each.ariaLabel = `${each.textContent} : ${label}`
    return h('li', {}, name, missing ? find : copy, forget)
  }
  const fill = async () => list.replaceChildren(...(await agents.recentFolders()).map(row))
  // Nothing tells this page that it was left, so the listener removes itself at the first change
  // after that.
  const off = agents.onFoldersChanged(() => {
    if (list.isConnected) fill()
    else off()
  })
  const open = button(site.t('openFolder'), () => agents.pickFolder().then(openFolder), 'primary')
  const choices = h('div', { className: 'choices' }, open)
  const hint = h('p', { className: 'hint' }, site.t('codeBody'))
  const page = h('main', { className: 'settings' }, h('h1', {}, site.t('codeTitle')), hint, choices, list)
  fill().catch((error: Error) => hint.replaceChildren(error.message))
  agents.status().then(({ installed, signedIn }) => {
    if (!installed) {
      hint.replaceChildren(site.t('noAgent'))
      choices.append(button(site.t('installAgent'), async () => desktopApp()?.desktop.openSetup('kivoCli')))
    } else if (!signedIn)
      choices.append(button(site.t('linkAgent'), () => agents.signIn().then(() => site.go('/code'))))
  })
  return page
}
