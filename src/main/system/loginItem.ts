import { existsSync, readFileSync } from 'node:fs'
import { app } from 'electron'

import { log } from '../core/log.ts'
import { autostartEntry, autostartFile, removeEntry, writeEntry } from './desktopEntry.ts'
import { launcherPath } from './launcher.ts'

/** The argument that the system passes when it starts the application at login. */
const HIDDEN_ARG = '--hidden'

const onWindows = () => ({ path: launcherPath(), args: [HIDDEN_ARG] })

/** Returns true when the system started the application at login, so that it must not show a window. */
export function launchedHidden(argv: readonly string[]): boolean {
  if (argv.includes(HIDDEN_ARG)) return true
  if (process.platform !== 'darwin') return false
  try {
    return app.getLoginItemSettings().wasOpenedAtLogin
  } catch {
    return false
  }
}

/** Makes the system start the application at login, or stops that. Returns false if that failed. */
export function setLaunchAtLogin(on: boolean): boolean {
  if (!app.isPackaged) {
    log.info('lancement au démarrage ignoré en développement', on)
    return true
  }
  try {
    if (process.platform !== 'linux') {
      app.setLoginItemSettings({ openAtLogin: on, ...(process.platform === 'win32' && onWindows()) })
    } else if (on) writeEntry(autostartFile(), autostartEntry(launcherPath()))
    else removeEntry(autostartFile())
    return true
  } catch (error) {
    log.warn('lancement au démarrage non modifié', error)
    return false
  }
}

/**
 * Updates the path in the autostart entry when the application was moved. An entry that the person removed doesn't come
 * back, and their other changes stay.
 */
export function followLauncher(file = autostartFile(), launcher = launcherPath()): void {
  if (process.platform !== 'linux' || !existsSync(file)) return
  const line = /^Exec=.*$/m
  const [exec = ''] = line.exec(autostartEntry(launcher)) ?? []
  const entry = readFileSync(file, 'utf8')
  const next = entry.replace(line, () => exec)
  if (next !== entry) writeEntry(file, next)
}

/** Returns true when the system will start the application at login. Only for Windows and macOS. */
export function readLaunchAtLogin(): boolean {
  if (process.platform !== 'win32') return app.getLoginItemSettings().openAtLogin
  // `openAtLogin` stays true when the person turns the entry off in the settings of Windows.
  return app.getLoginItemSettings(onWindows()).executableWillLaunchAtLogin
}
