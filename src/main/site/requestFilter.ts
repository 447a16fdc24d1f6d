import type { OnBeforeRequestListenerDetails, Session } from 'electron'

import { isRelaySocket } from '../../shared/agent/codeRemote.ts'
import { isAppUrl } from '../../shared/site/urls.ts'
import { log } from '../core/log.ts'

const SOCKETS = ['ws://*/*', 'wss://*/*']

/**
 * Refuses requests of the site's pages: always the sockets by which a page would steer the agent, which is for other
 * devices, and everything from a page that is held. A session has one listener for its requests, so both are decided here.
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
    // Every request that is listened to makes a detour, so most of the time only sockets are.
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
    // A worker that pages share could send for the one that is held.
    return isAppUrl(initiatorOrigin, this.#allowedOrigins) || isAppUrl(referrer, this.#allowedOrigins)
  }
}
