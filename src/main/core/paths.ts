import { join, sep } from 'node:path'

/** Where the application's own files lie, all under the folder from which Electron runs it. */
export interface AppPaths {
  readonly siteBridgeScript: string
  readonly quickBridgeScript: string
  readonly shellBridgeScript: string
  readonly ocrBridgeScript: string
  readonly panelsBridgeScript: string
  readonly welcomeBridgeScript: string
  readonly pickerScript: string
  readonly renderer: string
  readonly panels: string
  readonly ocr: string
  readonly ocrLicenses: string
  /** The licences of the packages that the application contains. */
  readonly licenses: string
  readonly searchWorker: string
  readonly reviewWorker: string
  readonly onboardingWorker: string
  asset(...parts: string[]): string
}

/** Returns the path of a file that other programs open. In the installed application, it lies beside the archive. */
function unpacked(file: string): string {
  const archive = `.asar${sep}`
  const at = file.indexOf(archive)
  return at < 0 ? file : `${file.slice(0, at)}.asar.unpacked${sep}${file.slice(at + archive.length)}`
}

export function appPaths(appRoot: string): AppPaths {
  const dist = (...parts: string[]) => join(appRoot, 'dist', ...parts)
  return {
    siteBridgeScript: dist('bridge', 'site.cjs'),
    quickBridgeScript: dist('bridge', 'siteQuick.cjs'),
    shellBridgeScript: dist('bridge', 'shell.cjs'),
    ocrBridgeScript: dist('bridge', 'ocr.cjs'),
    panelsBridgeScript: dist('bridge', 'panels.cjs'),
    welcomeBridgeScript: dist('bridge', 'welcome.cjs'),
    pickerScript: dist('bridge', 'picker.cjs'),
    renderer: dist('renderer'),
    panels: dist('panels'),
    ocr: dist('ocr'),
    ocrLicenses: unpacked(dist('ocr', 'LICENSES.txt')),
    licenses: unpacked(dist('LICENSES.txt')),
    searchWorker: dist('main', 'searchWorker.js'),
    reviewWorker: dist('main', 'reviewWorker.js'),
    onboardingWorker: dist('main', 'onboarding-worker.js'),
    asset: (...parts) => join(appRoot, 'assets', ...parts),
  }
}

/** Returns nothing on macOS, which shows the application's own icon by itself. */
export function windowIconPath(paths: AppPaths, platform: NodeJS.Platform): string | undefined {
  if (platform === 'darwin') return undefined
  return platform === 'win32' ? paths.asset('icons', 'icon.ico') : paths.asset('icons', 'linux', '512x512.png')
}

export function trayIconPath(paths: AppPaths, platform: NodeJS.Platform): string {
  if (platform === 'win32') return paths.asset('tray', 'tray.ico')
  return paths.asset('tray', platform === 'darwin' ? 'trayTemplate.png' : 'tray-linux.png')
}

export function notificationIconPath(paths: AppPaths): string {
  return paths.asset('icons', 'linux', '256x256.png')
}
