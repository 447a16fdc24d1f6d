import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { app, dialog } from 'electron'

import { APP_ID, PRODUCT_NAME } from '../shared/config.ts'
import { messageOf } from '../shared/core/messageOf.ts'
import { resolveSite, stagingGateUrl } from '../shared/site/site.ts'
import { pickLang } from '../shared/texts/language.ts'
import { t } from '../shared/texts/messages.ts'
import { HandOver, instanceData, type Launched, readWishes, startsUnsandboxed, userDataFolder } from './core/launch.ts'
import { log } from './core/log.ts'
import { patiently } from './core/wholeFile.ts'
import { registerShellScheme } from './system/shellPages.ts'

/** The application can't keep anything in its data folder. */
class DataFolderError extends Error {
  readonly folder: string

  constructor(folder: string, cause: unknown) {
    super(messageOf(cause))
    this.folder = folder
  }
}

function makeDataFolder(folder: string): void {
  try {
    // It holds copies of files that may be the person's alone.
    mkdirSync(folder, { recursive: true, mode: 0o700 })
    tryToWrite(folder)
  } catch (error) {
    throw new DataFolderError(folder, error)
  }
}

/**
 * Throws where no file can be made, which access rights don't tell on every system. The platform could not lock the folder
 * either, and would take that for another running instance.
 */
function tryToWrite(folder: string): void {
  // Windows keeps the name of a deleted file as long as another program reads it, so each process has a name of its own.
  const trial = join(folder, `write-test-${process.pid}`)
  patiently(() => writeFileSync(trial, ''))
  try {
    rmSync(trial)
  } catch (error) {
    log.warn('fichier d’essai non supprimé', error)
  }
}

/** Without a window a process that failed to start would go on unseen, so it says what happened and ends. */
function failStart(error: unknown): void {
  log.error('démarrage en échec', error)
  const lang = pickLang(app.getPreferredSystemLanguages())
  const text =
    error instanceof DataFolderError
      ? t(lang, 'start.dataFolder', { folder: error.folder, reason: error.message })
      : String(error)
  dialog.showErrorBox(PRODUCT_NAME, text)
  app.exit(1)
}

/** Everything that must be settled before the platform is ready. Nothing when another instance runs: it takes over. */
function prepare(): Launched | undefined {
  const installed = app.isPackaged
  const site = resolveSite(process.env, installed)
  const gateUrl = stagingGateUrl(process.env, installed, site.origin)
  // Programs that the application starts must not inherit the key.
  delete process.env.KIVOAI_DESKTOP_STAGING_KEY

  const dataFolder = userDataFolder(process.env, app.getPath('appData'), installed)
  makeDataFolder(dataFolder)
  app.setPath('userData', dataFolder)
  // Windows shows the notices of a name only when a shortcut has it, which the installer makes.
  if (process.platform === 'win32' && installed) app.setAppUserModelId(APP_ID)
  // An AppImage starts without the sandbox where the system closes it. Then the process that all pages are forked from has none,
  // and a page that asks for one anyway never shows. Each page asks for its own.
  if (!startsUnsandboxed(process.argv)) app.enableSandbox()
  registerShellScheme()

  const wishes = readWishes(process.argv)
  if (!app.requestSingleInstanceLock(instanceData(wishes))) return undefined
  return { installed, site, gateUrl, handOver: new HandOver(wishes) }
}

/**
 * Settles what must be settled early, and calls `start` once the platform is ready, unless another instance runs.
 * To be called while the main script loads, so that nothing the system hands over is missed.
 */
export function launch(start: (launched: Launched) => void): void {
  process.on('uncaughtException', (error) => log.warn('erreur non interceptée', error))
  process.on('unhandledRejection', (reason) => log.warn('promesse rejetée sans suite', reason))
  try {
    const launched = prepare()
    if (!launched) {
      app.quit()
      return
    }
    const { handOver } = launched
    app.on('second-instance', (_event, argv, _folder, data) => handOver.secondLaunch(argv, data))
    app.on('open-url', (event, url) => {
      event.preventDefault()
      handOver.onLink(url)
    })
    app.on('open-file', (event, path) => {
      event.preventDefault()
      handOver.onAttach([path])
    })
    app
      .whenReady()
      .then(() => start(launched))
      .catch(failStart)
  } catch (error) {
    // The platform starts only where it can write, and before that some systems have no box to show.
    if (error instanceof DataFolderError) app.setPath('userData', mkdtempSync(join(tmpdir(), 'kivo-desktop-')))
    app.whenReady().then(() => failStart(error))
  }
}
