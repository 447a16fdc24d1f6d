import { t } from '../../shared/texts/messages.ts'
import type { Application } from '../application.ts'
import { windowIconPath } from '../core/paths.ts'
import type { LocalWindowOptions } from '../windows/localWindow.ts'
import { paletteOf } from '../windows/windowColors.ts'

export function aboutWindowOptions({ context, windows }: Application): LocalWindowOptions {
  const { appVersion, devtools, lang, paths, settings, shellSession } = context
  const colors = () => paletteOf(settings.get())
  return {
    lang,
    shellSession,
    devtools,
    bridgeScript: paths.shellBridgeScript,
    icon: windowIconPath(paths, process.platform),
    page: 'about',
    title: t(lang, 'about.title'),
    size: { width: 380, height: 420 },
    colors,
    parent: () => windows.current()?.win,
    state: () => ({
      kind: 'about',
      lang,
      colors: colors(),
      labels: {
        title: t(lang, 'about.title'),
        version: t(lang, 'about.version', { version: appVersion }),
        rights: t(lang, 'about.copyright', { year: new Date().getFullYear() }),
        help: t(lang, 'menu.helpCenter'),
        whatsNew: t(lang, 'menu.whatsNew'),
        contact: t(lang, 'menu.contact'),
        licenses: t(lang, 'about.licenses'),
        copy: t(lang, 'about.copy'),
        copied: t(lang, 'about.copied'),
        close: t(lang, 'about.close'),
      },
    }),
    onClosed: () => {},
  }
}
