import { join } from 'node:path'
import { app, Menu, nativeTheme, powerMonitor, session } from 'electron'

import { SHELL_PARTITION, SITE_PARTITION } from '../shared/config.ts'
import { buildUserAgent } from '../shared/site/userAgent.ts'
import { pickLang } from '../shared/texts/language.ts'
import { devKivoBin, setKivoPackaged } from './agent/kivoLauncher.ts'
import type { Launched } from './core/launch.ts'
import { initLog, log } from './core/log.ts'
import { appPaths } from './core/paths.ts'
import { SettingsStore } from './core/settingsStore.ts'
import { registerQuit } from './quit.ts'
import { absentRoutes } from './routes/absent.ts'
import { registerCodeRoutes } from './routes/code.ts'
import { registerDesktopRoutes } from './routes/desktop.ts'
import { Road } from './routes/road.ts'
import { registerShellRoutes } from './routes/shell.ts'
import { registerSiteRoutes } from './routes/site.ts'
import { setupSiteSession } from './site/siteSession.ts'
import { type Basis, Slots } from './slots.ts'
import { launchedHidden } from './system/launchAtLogin.ts'
import { serveShell } from './system/shellPages.ts'
import { watchNetworkDrives, watchNetworkMounts } from './trust/networkLocations.ts'
import { showMain } from './wiring/actions.ts'
import { codeRoutesDeps } from './wiring/codeRoutes.ts'
import { guardContents } from './wiring/contents.ts'
import { desktopRoutesDeps } from './wiring/desktopRoutes.ts'
import { addExplorerMenu } from './wiring/explorerMenu.ts'
import { tellReducedTrust } from './wiring/folderTrust.ts'
import { followLink } from './wiring/links.ts'
import { offerToMove } from './wiring/moveOffer.ts'
import { openFolderFromSystem } from './wiring/openFolder.ts'
import { roadDeps } from './wiring/road.ts'
import { shellRoutesDeps } from './wiring/shellRoutes.ts'
import { siteRoutesDeps } from './wiring/siteRoutes.ts'
import { siteSessionOptions } from './wiring/siteSession.ts'

/**
 * Builds every long-lived component once, in an order that others rely on. There is no `await` in here: the messages of
 * the first page, further launches and system events are handled after this pass, when all that answers them stands.
 */
export function start(launched: Launched): Slots {
  const { installed, site, gateUrl, handOver } = launched
  initLog(join(app.getPath('userData'), 'logs'))
  const build = installed ? 'empaquetée' : 'développement'
  log.info('démarrage', app.getVersion(), process.platform, process.arch, site.origin, build)
  watchNetworkMounts(process.platform)
  watchNetworkDrives(process.platform)
  nativeTheme.themeSource = 'system'
  // The platform's own menu would reload and close windows without asking. A Mac needs one for copying and pasting.
  if (process.platform !== 'darwin') Menu.setApplicationMenu(null)
  // Every window listens to both; ten of them are no leak.
  for (const source of [nativeTheme, powerMonitor]) source.setMaxListeners(0)

  // Before the first session, for each takes it over as it is made.
  app.userAgentFallback = buildUserAgent(app.userAgentFallback, app.getVersion())
  const basis = settleBasis(launched)
  serveShell(basis.shellSession, basis.paths.renderer)
  const slots = new Slots(basis)
  setupSiteSession(basis.siteSession, siteSessionOptions(slots))

  // Before the first window, or its pages would go unguarded.
  const guard = guardContents(slots)
  app.on('web-contents-created', (_event, contents) => guard(contents))
  setKivoPackaged(installed)
  if (devKivoBin(process.env, installed)) log.info('Kivo CLI : lanceur de développement (KIVOAI_KIVO_BIN)')
  slots.folderTrust.onChange(() => {
    slots.codeBridge.trustChanged()
    slots.codePanels?.trustChanged()
    slots.menus?.refresh()
    slots.trustedFolders.refresh()
  })

  slots.windows.open('/', { prelude: gateUrl, hidden: startsHidden(slots) })
  tellReducedTrust(slots)

  const road = new Road(roadDeps(slots))
  registerSiteRoutes(road, siteRoutesDeps(slots))
  registerShellRoutes(road, shellRoutesDeps(slots))
  registerCodeRoutes(road, codeRoutesDeps(slots, slots.codeBridge))
  registerDesktopRoutes(road, desktopRoutesDeps(slots))
  road.answer(absentRoutes)
  addExplorerMenu(slots)

  // Last, for what waited is handled at once.
  handOver.showMain = () => showMain(slots)
  handOver.receiveLinks((link) => followLink(slots, link))
  handOver.receiveFolders((folder) => {
    openFolderFromSystem(slots, folder).catch((error) => log.warn('Explorateur : ouverture en échec', error))
  })
  registerQuit(slots)
  offerToMove(slots)
  quitUnattended(installed)
  return slots
}

function settleBasis({ installed, site }: Launched): Basis {
  const dataFolder = app.getPath('userData')
  const settings = new SettingsStore(dataFolder)
  const forced = installed ? undefined : process.env.KIVOAI_DESKTOP_LANG
  return {
    lang: pickLang(forced ? [forced] : [settings.get().siteLang, ...app.getPreferredSystemLanguages()]),
    site,
    installed,
    devtools: !installed,
    appVersion: app.getVersion(),
    dataFolder,
    paths: appPaths(app.getAppPath()),
    settings,
    siteSession: session.fromPartition(SITE_PARTITION),
    shellSession: session.fromPartition(SHELL_PARTITION),
  }
}

/** Only an application that can be brought back without a window may start without one. */
function startsHidden({ basis: { settings }, tray }: Slots): boolean {
  const canComeBack = process.platform === 'darwin' || tray?.available === true
  return canComeBack && settings.get().startHidden && launchedHidden(process.argv)
}

/** Ends a run that nobody watches. */
function quitUnattended(installed: boolean): void {
  const ms = Number(process.env.KIVOAI_DESKTOP_AUTOQUIT_MS)
  if (!installed && process.env.KIVOAI_DESKTOP_TEST === '1' && ms > 0) setTimeout(() => app.quit(), ms)
}
