import { isRecord } from '../core/json.ts'

/** What the site's bridge script is started with, and what it tells the site about itself. */

export const BRIDGE_VERSION = '1.0'
export const BRIDGE_CAPABILITIES = [
  'authSession',
  'notifications',
  'badge',
  'navigate',
  'downloads',
  'capture-text',
] as const
export const DESKTOP_BRIDGE_VERSION = 1
export const TITLE_BAR_VERSION = 1
export const CODE_BRIDGE_VERSION = 1

/**
 * The desktop runtime as the site knows it: the `shell` of `KivoAI`, and in the answer to `DESKTOP_IPC.info` the key
 * under which the runtime's version stands.
 */
export const RUNTIME_NAME = 'electron'

/** The window that a page of the site is in. */
export type Surface = 'main' | 'quick'

/** The same for all pages of the site. */
export interface BridgeConfig {
  /** The origins that count as the site. */
  readonly allowed: readonly string[]
  readonly os: string
  readonly appVersion: string
  /** The setting as it is when the view is made; the page is told of later changes. */
  readonly notifications: boolean
}

const SWITCH = '--kivoai-bridge='

/** The start argument of every view that shows the site. */
export function bridgeArgument(config: BridgeConfig): string {
  const bytes = new TextEncoder().encode(JSON.stringify(config))
  const text = btoa(Array.from(bytes, (byte) => String.fromCharCode(byte)).join(''))
  return SWITCH + text.replaceAll('+', '-').replaceAll('/', '_').replace(/=+$/, '')
}

/** Nothing unless the view was started with a sound configuration. */
export function readBridgeConfig(args: readonly string[]): BridgeConfig | undefined {
  const argument = args.find((arg) => arg.startsWith(SWITCH))
  if (argument === undefined) return undefined
  const config = decode(argument.slice(SWITCH.length))
  if (!isRecord(config) || !Array.isArray(config.allowed)) return undefined
  const { allowed, os, appVersion, notifications } = config
  return {
    allowed: allowed.filter((origin) => typeof origin === 'string'),
    os: typeof os === 'string' ? os : '',
    appVersion: typeof appVersion === 'string' ? appVersion : '',
    notifications: notifications !== false,
  }
}

function decode(text: string): unknown {
  try {
    const binary = atob(text.replaceAll('-', '+').replaceAll('_', '/'))
    const bytes = Uint8Array.from(binary, (character) => character.charCodeAt(0))
    return JSON.parse(new TextDecoder('utf-8', { fatal: true }).decode(bytes))
  } catch {
    return undefined
  }
}
