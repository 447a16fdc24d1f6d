/*
 * Gives the view of trusted folders its texts, colours, trust store and window.
 */
import { t } from '../../shared/texts/messages.ts'
import type { Application } from '../application.ts'
import type { TrustedFoldersViewDeps } from '../trust/trustedFolders.ts'
import { LocalWindow } from '../windows/localWindow.ts'
import { localWindowBase } from './localWindow.ts'

export function trustedFoldersDeps(application: Application): TrustedFoldersViewDeps {
  const { folderTrust } = application
  const base = localWindowBase(application)
  const { colors, lang } = base
  return {
    lang,
    colors,
    folderTrust,
    // The page, title and size come after the spreads, so neither the base nor the content can
    // replace them.
    window: (content) =>
      new LocalWindow({
        ...base,
        ...content,
        page: 'trusted',
        title: t(lang, 'trusted.title'),
        size: { width: 600, height: 520, minWidth: 420, minHeight: 320 },
      }),
  }
}
