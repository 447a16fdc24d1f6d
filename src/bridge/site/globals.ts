/*
 * Joins constants and member descriptions into a tree with two roots, `KivoAI` and
 * `__kivoaiDesktop`. `makeHost` in host.ts later numbers the members and carries out their calls.
 * Building the tree already needs a working `line`, because `notificationFamily` subscribes to the
 * settings at once.
 */
import { SITE } from '../../shared/channels.ts'
import type { KivoAI } from '../../shared/site/kivoAI.ts'
import {
  BRIDGE_CAPABILITIES,
  BRIDGE_VERSION,
  type BridgeConfig,
  RUNTIME_NAME,
  type Surface,
} from '../../shared/site/siteBridge.ts'
import { codeFamily } from './code.ts'
import { desktopFamily, setBadge } from './desktop.ts'
import type { Line } from './host.ts'
import { ask, type Family, type FamilyOf, tell } from './members.ts'
import { notificationFamily } from './notifications.ts'

/** Returns the globals of the site's pages. */
export function siteGlobals(config: BridgeConfig, surface: Surface, line: Line): Family {
  // `openAuthSession` overrides `gives`, so the page gets the whole reply. With `ask` alone, a
  // reply without `ok: true` would reject.
  const kivoAI: FamilyOf<KivoAI> = {
    isNative: true,
    platform: 'desktop',
    shell: RUNTIME_NAME,
    os: config.os,
    version: BRIDGE_VERSION,
    appVersion: config.appVersion,
    capabilities: BRIDGE_CAPABILITIES,
    openExternal: tell(SITE.openExternal, (url) => ({ url }), 'text'),
    openAuthSession: { ...ask(SITE.authSession, (url) => ({ url }), 'text'), gives: 'reply' },
    setBadge,
    appHydrated: tell(SITE.ready, () => ({ source: 'site' })),
    code: codeFamily,
    desktop: desktopFamily(config.os, surface),
  }
  return {
    KivoAI: kivoAI,
    __kivoaiDesktop: notificationFamily(config.notifications, line),
  }
}
