import { deepLinkPath, parseDeepLink } from '../../shared/core/deepLink.ts'
import type { Application } from '../application.ts'
import { log } from '../core/log.ts'

/** Opens links with the application's own scheme. */
export class Links {
  readonly #application: Application

  constructor(application: Application) {
    this.#application = application
  }

  /** Opens a link. An invalid link only shows the application. */
  follow(raw: string): void {
    const { authSessions, lifecycle } = this.#application
    const link = parseDeepLink(raw)
    if (!link) log.warn('lien kivoai:// ignoré')
    if (link?.kind === 'relay' && !authSessions.deliver(link.url)) log.info('retour de connexion sans session en cours')
    const path = link && deepLinkPath(link)
    if (path === undefined) lifecycle.showMain()
    else lifecycle.mainWindow()?.navigate(path)
  }
}
