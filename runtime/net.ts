import type { Net } from 'electron'
import { system } from './system.ts'

export const net = {
  isOnline: () => system.online,
  /** Node's own two speak the same way. */
  async fetch(url: string, init?: RequestInit): Promise<Response> {
    if (!system.online) throw new TypeError('net::ERR_INTERNET_DISCONNECTED')
    return globalThis.fetch(url, init)
  },
  WebSocket: globalThis.WebSocket as unknown as Net['WebSocket'],
}
