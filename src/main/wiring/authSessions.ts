import { AUTH_SESSION_TIMEOUT_MS } from '../../shared/config.ts'
import { authSessionUrlAllowed } from '../../shared/site/urls.ts'
import type { Application } from '../application.ts'
import type { AuthSessionsDeps } from '../site/authSessions.ts'

export function authSessionsDeps({ context, platform }: Application): AuthSessionsDeps {
  return {
    // Not the guarded way out, which would hide from the page that no browser could be opened.
    openExternal: (address) => platform.openBrowser(address),
    isAllowedUrl: (address) => authSessionUrlAllowed(address, context.site.allowedOrigins),
    timeoutMs: AUTH_SESSION_TIMEOUT_MS,
  }
}
