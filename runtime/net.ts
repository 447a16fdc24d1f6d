import type { Net } from 'electron'
import { system } from './system.ts'

export const net = {
  isOnline: () => system.online,
  /** Node's own speaks the same way. */
  WebSocket: globalThis.WebSocket as unknown as Net['WebSocket'],
} satisfies Partial<Net>
