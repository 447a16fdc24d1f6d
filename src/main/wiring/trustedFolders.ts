import { t } from '../../shared/texts/messages.ts'
import { windowIconPath } from '../core/paths.ts'
import type { Slots } from '../slots.ts'
import { TrustedFoldersView } from '../trust/trustedFolders.ts'
import { LocalWindow } from '../windows/localWindow.ts'
import { paletteOf } from '../windows/windowColors.ts'

export function createTrustedFolders(slots: Slots): TrustedFoldersView {
  const { lang, settings, paths, shellSession, devtools } = slots.basis
  const colors = () => paletteOf(settings.get())
  return new TrustedFoldersView({
    lang,
    colors,
    list: () => slots.folderTrust.list(),
    remove: (path) => slots.folderTrust.remove(path),
    clear: () => slots.folderTrust.clear(),
    window: (content) =>
      new LocalWindow({
        ...content,
        lang,
        shellSession,
        devtools,
        bridgeScript: paths.shellBridgeScript,
        icon: windowIconPath(paths, process.platform),
        page: 'trusted',
        title: t(lang, 'trusted.title'),
        size: { width: 600, height: 520, minWidth: 420, minHeight: 320 },
        colors,
        parent: () => slots.windows.current()?.win,
      }),
  })
}
