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

/** The error when the application can't write to its data folder. */
class DataFolderError extends Error {
  readonly folder: string

  constructor(folder: string, cause: unknown) {
    super(messageOf(cause))
    this.folder = folder
  }
}

function makeDataFolder(folder: string): void {
  try {
    // The folder holds copies of files that only the person may read.
    mkdirSync(folder, { recursive: true, mode: 0o700 })
    tryToWrite(folder)
  } catch (error) {
    throw new DataFolderError(folder, error)
  }
}

/**
 * Throws when no file can be created in the folder, because permissions alone don't prove that on every system.
 * Electron could not lock such a folder and would take that for another running instance.
 */
function tryToWrite(folder: string): void {
  // Each process uses its own name, because Windows blocks the name of a deleted file while another program reads it.
  const trial = join(folder, `write-test-${process.pid}`)
  patiently(() => writeFileSync(trial, ''))
  try {
    rmSync(trial)
  } catch (error) {
    log.warn('fichier d’essai non supprimé', error)
  }
}

/** Shows why the start failed and ends the process, which would otherwise run on without a window. */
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

/** Decides everything that must be set before Electron is ready. Returns nothing when another instance takes over. */
function prepare(): Launched | undefined {
  const installed = app.isPackaged
  const site = resolveSite(process.env, installed)
  const gateUrl = stagingGateUrl(process.env, installed, site.origin)
  // Programs that the application starts must not inherit the key.
  delete process.env.KIVOAI_DESKTOP_STAGING_KEY

  const dataFolder = userDataFolder(process.env, app.getPath('appData'), installed)
  makeDataFolder(dataFolder)
  app.setPath('userData', dataFolder)
  // Windows shows notifications for an id only when a shortcut has that id. The installer creates it.
  if (process.platform === 'win32' && installed) app.setAppUserModelId(APP_ID)
  // Where the system forbids the sandbox, an AppImage starts without it. All pages are then forked from a process
  // without a sandbox, and a page that requires one would never appear. Elsewhere, every page gets a sandbox.
  if (!startsUnsandboxed(process.argv)) app.enableSandbox()
  registerShellScheme()

  const wishes = readWishes(process.argv)
  if (!app.requestSingleInstanceLock(instanceData(wishes))) return undefined
  return { installed, site, gateUrl, handOver: new HandOver(wishes) }
}

/**
 * Prepares the process and calls `start` when Electron is ready, unless another instance runs. Must be called while the
 * main script loads, so that nothing is missed that the system hands over.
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
    // Electron becomes ready only if it can write to its folder, and some systems can't show a box before that.
    if (error instanceof DataFolderError) app.setPath('userData', mkdtempSync(join(tmpdir(), 'kivo-desktop-')))
    app.whenReady().then(() => failStart(error))
  }
}
