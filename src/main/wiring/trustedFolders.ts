import { t } from '../../shared/texts/messages.ts'
import type { Application } from '../application.ts'
import { windowIconPath } from '../core/paths.ts'
import type { TrustedFoldersViewDeps } from '../trust/trustedFolders.ts'
import { LocalWindow } from '../windows/localWindow.ts'
import { paletteOf } from '../windows/windowColors.ts'

export function trustedFoldersDeps({ context, folderTrust, windows }: Application): TrustedFoldersViewDeps {
  const { lang, settings, paths, shellSession, devtools } = context
  const colors = () => paletteOf(settings.get())
  return {
    lang,
    colors,
    list: () => folderTrust.list(),
    remove: (path) => folderTrust.remove(path),
    clear: () => folderTrust.clear(),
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
        parent: () => windows.current()?.win,
      }),
  }
}
