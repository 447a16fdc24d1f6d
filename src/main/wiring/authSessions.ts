import { shell } from 'electron'

import { AUTH_SESSION_TIMEOUT_MS } from '../../shared/config.ts'
import { authSessionUrlAllowed } from '../../shared/site/urls.ts'
import type { AuthSessionsDeps } from '../site/authSessions.ts'
import type { Basis } from '../slots.ts'

export function authSessionsDeps({ site }: Basis): AuthSessionsDeps {
  return {
    // Not the guarded way out, which would hide from the page that no browser could be opened.
    openExternal: (address) => shell.openExternal(address),
    isAllowedUrl: (address) => authSessionUrlAllowed(address, site.allowedOrigins),
    timeoutMs: AUTH_SESSION_TIMEOUT_MS,
  }
}
