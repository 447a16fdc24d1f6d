/*
 * Builds the options of the local window for the `about` page: the base that local windows share,
 * then its own page, title, size and state. The texts are translated in the main process and
 * travel to the page inside the state.
 */
import { t } from '../../shared/texts/messages.ts'
import type { Application } from '../application.ts'
import type { LocalWindowOptions } from '../windows/localWindow.ts'
import { localWindowBase } from './localWindow.ts'

export function aboutWindowOptions(application: Application): LocalWindowOptions {
  const { appVersion } = application.context
  const base = localWindowBase(application)
  const { colors, lang } = base
  return {
    ...base,
    page: 'about',
    title: t(lang, 'about.title'),
    size: { width: 380, height: 420 },
    state: () => ({
      kind: 'about',
      lang,
      colors: colors(),
      copies: application.about.copies,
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
