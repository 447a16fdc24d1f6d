/*
 * Passes the site's allowed origins and the application's platform to the auth sessions.
 */
import type { Application } from '../application.ts'
import type { AuthSessionsDeps } from '../site/authSessions.ts'

export function authSessionsDeps({ context, platform }: Application): AuthSessionsDeps {
  return { allowedOrigins: context.site.allowedOrigins, platform }
}
