import { windowIconPath } from '../core/paths.ts'
import type { AuthorizeWindowDeps } from '../site/authorizeWindow.ts'
import type { Slots } from '../slots.ts'

export function authorizeWindowDeps({ basis, windows, kivoLogin }: Slots): AuthorizeWindowDeps {
  return {
    lang: basis.lang,
    allowedOrigins: basis.site.allowedOrigins,
    devtools: basis.devtools,
    siteSession: basis.siteSession,
    icon: windowIconPath(basis.paths, process.platform),
    parent: () => windows.current()?.win,
    onGivenUp: () => kivoLogin.cancel(),
  }
}
