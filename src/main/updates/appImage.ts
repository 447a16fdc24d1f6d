import { accessSync, constants, readFileSync, statSync } from 'node:fs'
import { dirname } from 'node:path'
import type { AppUpdater } from 'electron-updater'
import type { Lifecycle } from '../app/lifecycle.ts'
import { writeWhole } from '../core/wholeFile.ts'

/** The members of `electron-updater` for installing, which its types leave out. */
interface Installer {
  readonly installerPath: string | null
  doInstall(options: { readonly isForceRunAfter: boolean }): boolean
}

const RIGHTS = 0o777

/** Returns true when the person can replace the image. An administrator may have put it there for all users. */
export function canReplace(image: string): boolean {
  try {
    accessSync(dirname(image), constants.W_OK)
    return true
  } catch {
    return false
  }
}

/**
 * Makes an update replace that AppImage atomically and under its old name, because the system starts it from there. By
 * default, `electron-updater` deletes the old file before it has the new one, and starts the new version too early,
 * while this process still runs.
 */
export function installInPlace(library: AppUpdater, image: string, lifecycle: Pick<Lifecycle, 'startAgain'>): void {
  const installer = library as unknown as Installer
  installer.doInstall = ({ isForceRunAfter }) => {
    // `statSync` throws if the person has removed the image. Nothing is installed then.
    const { mode } = statSync(image)
    writeWhole(image, readFileSync(installer.installerPath ?? ''), { mode: mode & RIGHTS })
    if (isForceRunAfter) lifecycle.startAgain()
    return true
  }
}
