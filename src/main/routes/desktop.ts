import { DESKTOP_IPC } from '../../shared/channels.ts'
import { platformName } from '../../shared/core/desktopSettings.ts'
import { readMembers } from '../../shared/core/payload.ts'
import { type QuietHours, readQuietHours } from '../../shared/core/settingsGuard.ts'
import { RUNTIME_NAME } from '../../shared/site/siteBridge.ts'
import { appPath } from '../../shared/site/urls.ts'
import type { Lang } from '../../shared/texts/language.ts'
import { t } from '../../shared/texts/messages.ts'
import { log } from '../core/log.ts'
import { BridgeError, type Check, type Message, type Road, refused, route } from './road.ts'

export interface DesktopRoutesDeps {
  readonly lang: Lang
  readonly siteOrigin: string
  readonly appVersion: string
  isMainPage(owner: number): boolean
  /** The page shows the settings of this application now. */
  isSettingsPage(owner: number): boolean
  recentGesture(owner: number): boolean
  /** True once for each purpose after the person acted in the page. */
  takeGesture(owner: number, purpose: string): boolean
  allowPageOpen(owner: number): boolean
  canOpenWindow(): boolean
  /** Brings forward the window that already shows what the path names. */
  focusWindowOf(path: string): boolean
  openWindow(path: string): void
  /** The version of an update that the person was told of. */
  updateReady(): string | undefined
  setQuietHours(owner: number, state: QuietHours): void
  openTrustedFolders(): void
}

/** The desktop features that the site's pages may ask for. */
export function registerDesktopRoutes(road: Road, deps: DesktopRoutesDeps): void {
  const openWindow = (path: string) => {
    if (deps.focusWindowOf(path)) return
    if (!deps.canOpenWindow()) throw new BridgeError('too_many', t(deps.lang, 'window.tooMany'))
    deps.openWindow(path)
  }
  const clickedToOpen = ({ sender }: Message) => {
    if (deps.recentGesture(sender) && deps.allowPageOpen(sender)) return
    log.warn('nouvelle fenêtre refusée : aucun geste récent de la personne dans la page')
    throw refused()
  }
  const readWindowPath = (payload: unknown) => {
    const path = appPath(readMembers(payload)?.path ?? '/', deps.siteOrigin)
    if (path === undefined) throw new BridgeError('invalid', 'Adresse invalide.')
    return path
  }

  const settingsPage: Check = ({ sender }) => {
    if (!deps.isMainPage(sender)) throw refused()
    if (!deps.isSettingsPage(sender)) throw new BridgeError('refused', t(deps.lang, 'settings.notHere'))
  }
  const clickedForTrusted: Check = ({ sender }) => {
    if (!deps.takeGesture(sender, 'trusted-open')) throw new BridgeError('refused', t(deps.lang, 'settings.noGesture'))
  }

  road.answer([
    route(DESKTOP_IPC.openWindow, { read: readWindowPath, person: clickedToOpen, run: openWindow }),
    route(DESKTOP_IPC.info, {
      run: () => ({
        appVersion: deps.appVersion,
        platform: platformName(process.platform),
        [RUNTIME_NAME]: process.versions[RUNTIME_NAME] ?? '',
        updateReady: deps.updateReady() ?? null,
      }),
    }),
    route(DESKTOP_IPC.setQuietHours, {
      read: (payload) => readQuietHours(payload, Date.now()),
      run: (state, { sender }) => {
        if (deps.isMainPage(sender)) deps.setQuietHours(sender, state)
      },
    }),
    route(DESKTOP_IPC.trustedOpen, {
      page: settingsPage,
      person: clickedForTrusted,
      run: () => deps.openTrustedFolders(),
    }),
  ])
}
