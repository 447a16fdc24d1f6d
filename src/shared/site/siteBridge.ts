import { isRecord } from '../core/json.ts'

/** The configuration of the site's bridge script, and the versions and features that the script reports to the site. */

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
 * The name under which the site knows the desktop runtime. It is the value of `KivoAI.shell`, and in the reply to
 * `DESKTOP_IPC.info` the key of the runtime's version.
 */
export const RUNTIME_NAME = 'electron'

/** The kind of window that shows the site's page. */
export type Surface = 'main' | 'quick'

/** The configuration of the bridge script. It is the same for all pages of the site. */
export interface BridgeConfig {
  /** The origins that count as the site. */
  readonly allowed: readonly string[]
  readonly os: string
  readonly appVersion: string
  /** The setting at the time when the view is created. Later changes are sent to the page. */
  readonly notifications: boolean
}

const SWITCH = '--kivoai-bridge='

/**
 * Returns the start argument for a view that shows the site. The bridge script doesn't read `surface`, because one
 * process may render the pages of several windows.
 */
export function bridgeArgument(config: BridgeConfig & { readonly surface: Surface }): string {
  const bytes = new TextEncoder().encode(JSON.stringify(config))
  const text = btoa(Array.from(bytes, (byte) => String.fromCharCode(byte)).join(''))
  return SWITCH + text.replaceAll('+', '-').replaceAll('/', '_').replace(/=+$/, '')
}

/** Returns the configuration from the start arguments, or undefined when it is missing or invalid. */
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
