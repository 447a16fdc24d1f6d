import type { OnBeforeRequestListenerDetails, Session } from 'electron'

import { isRelaySocket } from '../../shared/agent/codeRemote.ts'
import { isAppUrl } from '../../shared/site/urls.ts'
import { log } from '../core/log.ts'

const SOCKETS = ['ws://*/*', 'wss://*/*']

/**
 * Blocks requests of the site's pages: sockets for the remote control of an agent, which only other devices may use,
 * and every request of a held page. Electron allows only one request listener per session, so both rules are here.
 */
export class RequestFilter {
  readonly #session: Session
  readonly #allowedOrigins: readonly string[]
  readonly #held = new Set<number>()

  constructor(session: Session, allowedOrigins: readonly string[]) {
    this.#session = session
    this.#allowedOrigins = allowedOrigins
  }

  start(): void {
    // The listener slows every request that it matches, so it matches only sockets while no page is held.
    const urls = this.#held.size > 0 ? ['<all_urls>'] : SOCKETS
    this.#session.webRequest.onBeforeRequest({ urls }, (details, answer) => answer({ cancel: this.#refuses(details) }))
  }

  hold(owner: number): void {
    this.#held.add(owner)
    this.start()
  }

  release(owner: number): void {
    if (this.#held.delete(owner)) this.start()
  }

  #refuses({ url, webContentsId, initiatorOrigin, referrer }: OnBeforeRequestListenerDetails): boolean {
    if (isRelaySocket(url)) {
      log.warn('site : socket vers la page d’un relais de Code refusée (l’appli ne pilote jamais une session)')
      return true
    }
    if (this.#held.size === 0) return false
    if (webContentsId !== undefined) return this.#held.has(webContentsId)
    // The request comes from a worker that pages may share. It could send data for the held page.
    return isAppUrl(initiatorOrigin, this.#allowedOrigins) || isAppUrl(referrer, this.#allowedOrigins)
  }
}
