import { accessSync, constants, readFileSync, statSync } from 'node:fs'
import { dirname } from 'node:path'
import type { AppUpdater } from 'electron-updater'
import type { Lifecycle } from '../app/lifecycle.ts'
import { writeWhole } from '../core/wholeFile.ts'

/** The library's own members for installing, which its types leave out. */
interface Installer {
  readonly installerPath: string | null
  doInstall(options: { readonly isForceRunAfter: boolean }): boolean
}

const RIGHTS = 0o777

/** Whether the person can replace the image. An administrator may have put it there for everybody. */
export function canReplace(image: string): boolean {
  try {
    accessSync(dirname(image), constants.W_OK)
    return true
  } catch {
    return false
  }
}

/**
 * Has an update take the place of that AppImage, whole and under its name: the system starts it from there. The library
 * itself would delete the old file before it has the new one, and start the new version beside this process.
 */
export function installInPlace(library: AppUpdater, image: string, lifecycle: Pick<Lifecycle, 'startAgain'>): void {
  const installer = library as unknown as Installer
  installer.doInstall = ({ isForceRunAfter }) => {
    // Nothing is put where the person has taken the old one away.
    const { mode } = statSync(image)
    writeWhole(image, readFileSync(installer.installerPath ?? ''), { mode: mode & RIGHTS })
    if (isForceRunAfter) lifecycle.startAgain()
    return true
  }
}
