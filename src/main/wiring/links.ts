import { deepLinkPath, parseDeepLink } from '../../shared/core/deepLink.ts'
import { log } from '../core/log.ts'
import type { Slots } from '../slots.ts'
import { mainWindow, showMain } from './actions.ts'

/** Follows a link of the application's own scheme. A link that says nothing still shows the application. */
export function followLink(slots: Slots, raw: string): void {
  const link = parseDeepLink(raw)
  if (!link) log.warn('lien kivoai:// ignoré')
  if (link?.kind === 'relay' && !slots.authSessions.deliver(link.url)) {
    log.info('retour de connexion sans session en cours')
  }
  const path = link && deepLinkPath(link)
  if (path === undefined) showMain(slots)
  else mainWindow(slots)?.navigate(path)
}
