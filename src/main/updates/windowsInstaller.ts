import type { AppUpdater } from 'electron-updater'
import type { Lifecycle } from '../app/lifecycle.ts'

/** The member of `electron-updater` that runs the installer, which its types leave out. */
interface Installer {
  doInstall(options: { readonly isForceRunAfter: boolean }): boolean
}

/**
 * Leaves an update to the next quit when the application starts again right after this one. The installer ends every
 * process of the application, and after a quit it starts none, so the person's new window would disappear.
 */
export function spareNextStart(library: AppUpdater, lifecycle: Pick<Lifecycle, 'nextStart'>): void {
  const installer = library as unknown as Installer
  const install = installer.doInstall.bind(installer)
  installer.doInstall = (options) => {
    const mustWait = !options.isForceRunAfter && lifecycle.nextStart !== undefined
    return !mustWait && install(options)
  }
}
