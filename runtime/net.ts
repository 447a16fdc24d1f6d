/*
 * Serves network calls through Node's globals and `ClientRequest`, reading the online state anew
 * for each question or fetch.
 */
import type { ClientRequestConstructorOptions, Net } from 'electron'
import { ClientRequest } from './request.ts'
import { system } from './system.ts'

export const net = {
  isOnline: () => system.online,
  /** Uses Node's own `fetch`, which has the same interface. */
  async fetch(url: string, init?: RequestInit): Promise<Response> {
    // The method is async, so being offline reaches the caller as a rejected promise.
    if (!system.online) throw new TypeError('net::ERR_INTERNET_DISCONNECTED')
    return globalThis.fetch(url, init)
  },
  request: (options: ClientRequestConstructorOptions | string) => new ClientRequest(options),
  WebSocket: globalThis.WebSocket as unknown as Net['WebSocket'],
}
