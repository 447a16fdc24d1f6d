/*
 * Gathers what the authorize window works with: values of the context such as the site's session,
 * the icon for this system, and the application's own `kivoLogin` and `windows`.
 */
import type { Application } from '../application.ts'
import { windowIconPath } from '../core/paths.ts'
import type { AuthorizeWindowDeps } from '../site/authorizeWindow.ts'

export function authorizeWindowDeps({ context, windows, kivoLogin }: Application): AuthorizeWindowDeps {
  return {
    lang: context.lang,
    allowedOrigins: context.site.allowedOrigins,
    devtools: context.devtools,
    siteSession: context.siteSession,
    icon: windowIconPath(context.paths, process.platform),
    kivoLogin,
    windows,
  }
}
