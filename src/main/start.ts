import { join } from 'node:path'
import { app, Menu, nativeTheme, powerMonitor, session } from 'electron'

import { SHELL_PARTITION, SITE_PARTITION } from '../shared/config.ts'
import { buildUserAgent } from '../shared/site/userAgent.ts'
import { pickLang } from '../shared/texts/language.ts'
import { devKivoBin, setKivoPackaged } from './agent/kivoLauncher.ts'
import { tellNotOpened } from './app/notOpened.ts'
import { tellReducedTrust } from './app/reducedTrust.ts'
import { applyTheme } from './app/theme.ts'
import { type AppContext, Application } from './application.ts'
import { type Launched, startsUnsandboxed } from './core/launch.ts'
import { initLog, log } from './core/log.ts'
import { appPaths, notificationIconPath } from './core/paths.ts'
import { adoptLoginPath } from './core/searchPath.ts'
import { SettingsStore } from './core/settingsStore.ts'
import { defaultShell } from './panels/terminalShell.ts'
import { registerQuit } from './quit.ts'
import { Ipc } from './routes/ipc.ts'
import { registerRoutes } from './routes/routes.ts'
import { setupSiteSession } from './site/siteSession.ts'
import { registerLinkScheme } from './system/linkScheme.ts'
import { launchedHidden } from './system/loginItem.ts'
import { serveShell } from './system/shellPages.ts'
import { migrateRecentFolders } from './trust/folderTrust.ts'
import { watchNetworkDrives, watchNetworkMounts } from './trust/networkLocations.ts'
import { guardContents } from './wiring/contents.ts'
import { ipcDeps } from './wiring/ipc.ts'
import { siteSessionOptions } from './wiring/siteSession.ts'

/**
 * How long to wait for a tray icon. A desktop that starts together with the application needs a moment to show icons.
 */
const TRAY_WAIT_MS = 20_000

/**
 * Builds all components and starts them in an order that they rely on. There must be no `await` in this function: the
 * messages of the first page, later launches and system events are then handled after it, when all of their handlers
 * exist.
 */
export function start(launched: Launched): Application {
  const { installed, site, gateUrl, handOver } = launched
  initLog(join(app.getPath('userData'), 'logs'))
  const build = installed ? 'empaquetée' : 'développement'
  log.info('démarrage', app.getVersion(), process.platform, process.arch, site.origin, build)
  if (startsUnsandboxed(process.argv)) log.warn('le système ne permet pas le bac à sable de Chromium')
  watchNetworkMounts(process.platform)
  watchNetworkDrives(process.platform)
  nativeTheme.themeSource = 'system'
  // Electron's default menu would reload and close windows without a question. macOS needs a menu for copy and paste.
  if (process.platform !== 'darwin') Menu.setApplicationMenu(null)
  // Every window listens to both, so many listeners don't mean a leak.
  for (const source of [nativeTheme, powerMonitor]) source.setMaxListeners(0)
  setKivoPackaged(installed)
  if (devKivoBin(process.env, installed)) log.info('Kivo CLI : lanceur de développement (KIVOAI_KIVO_BIN)')

  // Set before the first session is created, because each session copies it.
  app.userAgentFallback = buildUserAgent(app.userAgentFallback, app.getVersion())
  const context = settleContext(launched)
  serveShell(context.shellSession, context.paths.renderer)
  const application = new Application(context)
  const { codeBridge, explorerEntries, folderTrust, moveOffer, trustedFolders, updater, windows } = application
  setupSiteSession(context.siteSession, siteSessionOptions(application))
  takeOverTrust(application)
  readLoginItem(application)
  folderTrust.onChange(() => {
    codeBridge.waiting.trustChanged()
    application.codePanels.trustChanged()
    application.kivoBotPc.checkTrust((folder) => folderTrust.isTrusted(folder))
    application.menus.refresh()
    trustedFolders.refresh()
  })

  nativeTheme.on('updated', () => applyTheme(application))
  app.on('accessibility-support-changed', () => application.codePanels.screenReaderChanged())

  // The first window needs to know whether there is a tray before it may hide.
  application.tray.create()
  // Wayland desktops look up the application's `.desktop` file before they give it a global shortcut.
  if (application.onboarding.protocolWanted()) void registerLinkScheme(notificationIconPath(context.paths))

  // Registered before the first window is created, or its pages would not be guarded.
  const guard = guardContents(application)
  app.on('web-contents-created', (_event, contents) => guard(contents))
  const hidden = startsHidden(application)
  windows.open('/', { prelude: gateUrl, hidden })
  if (hidden) showWithoutTray(application)
  tellReducedTrust(application)
  tellNotOpened(application)
  registerRoutes(new Ipc(ipcDeps(application)), application)
  application.shortcuts.start()
  application.iconMenu.apply()
  context.settings.onChange(() => application.menus.refresh())
  context.settings.onRestored((keys) => application.settingsFlow.restored(keys))
  application.menus.refresh()
  explorerEntries.start()
  application.background.start()
  application.activityPoll.start()
  if (installed && process.platform === 'darwin') void adoptLoginPath(defaultShell().file)

  // Each receiver immediately gets what was queued for it, so everything above must be ready.
  handOver.showMain = () => application.lifecycle.showAll()
  handOver.receiveLinks((link) => application.links.follow(link))
  handOver.receiveFolders((folder) => {
    application.folders.open(folder).catch((error) => log.warn('Explorateur : ouverture en échec', error))
  })
  handOver.receiveFiles((paths) => application.quickHandOver.files(paths))
  handOver.receiveTasks(() => application.quickWindow.show())
  registerQuit(application, handOver)
  updater.setEnabled(context.settings.get().autoUpdate)
  updater.start()
  application.kivoBotPc.start()
  application.onboarding.start()
  application.agentUpdates.start()
  moveOffer.start()
  quitUnattended(installed)
  return application
}

/** Trusts the recent folders of an earlier version of the application. */
function takeOverTrust({ context: { settings }, folderTrust }: Application): void {
  const record = {
    migrated: () => settings.get().codeTrustMigrated,
    markMigrated: () => settings.set('codeTrustMigrated', true, { quiet: true }),
  }
  const recent = settings.get().codeFolders.map(({ path }) => path)
  const taken = migrateRecentFolders(folderTrust, record, recent)
  if (taken.length > 0) log.info('confiance des dossiers : dossiers récents repris', taken.length)
}

/** Reads whether the application starts at login. The person can change that in the settings of Windows and macOS. */
function readLoginItem({ context: { installed, settings }, loginItem }: Application): void {
  if (!installed) return
  try {
    if (process.platform === 'linux') {
      loginItem.followLauncher()
      return
    }
    const on = loginItem.read()
    if (on !== settings.get().launchAtLogin) settings.set('launchAtLogin', on, { quiet: true })
  } catch {}
}

function settleContext({ installed, site }: Launched): AppContext {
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

/** Returns true when the first window starts hidden. That requires a way for the person to bring it back. */
function startsHidden({ context: { settings }, tray }: Application): boolean {
  const canComeBack = process.platform === 'darwin' || tray.exists
  return canComeBack && settings.get().startHidden && launchedHidden(process.argv)
}

/** Shows the hidden window if the desktop shows no tray icon that could bring it back. */
function showWithoutTray({ lifecycle, tray, windows }: Application): void {
  if (process.platform === 'darwin') return
  const show = () => {
    if (!tray.available && !windows.all.some(({ visible }) => visible)) lifecycle.showMain()
  }
  setTimeout(show, TRAY_WAIT_MS).unref()
}

/** Ends a test run after the time in `KIVOAI_DESKTOP_AUTOQUIT_MS`. */
function quitUnattended(installed: boolean): void {
  const ms = Number(process.env.KIVOAI_DESKTOP_AUTOQUIT_MS)
  if (!installed && process.env.KIVOAI_DESKTOP_TEST === '1' && ms > 0) setTimeout(() => app.quit(), ms)
}
