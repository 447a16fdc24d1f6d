import { mkdirSync, rmSync, writeFileSync } from 'node:fs'
import { homedir } from 'node:os'
import { dirname, join } from 'node:path'
import { APP_ID, PRODUCT_NAME, PROTOCOL } from '../../shared/config.ts'
import type { Environment } from '../core/findPrograms.ts'

/** The files by which Linux desktops know the application. */

const FILE = `${APP_ID}.desktop`

/**
 * A program as the line `Exec` names it: in its quotes these four keep their meaning only behind a backslash, and a percent
 * sign alone would begin one of the codes of that line.
 */
const program = (path: string) => `"${path.replace(/["\\$`]/g, '\\$&')}"`.replaceAll('%', '%%')

/** Has the desktop start the application when the person logs in. */
export function autostartFile(env: Environment = process.env, home = homedir()): string {
  return join(env.XDG_CONFIG_HOME || join(home, '.config'), 'autostart', FILE)
}

export function autostartEntry(launcher: string): string {
  return [
    '[Desktop Entry]',
    'Type=Application',
    `Name=${PRODUCT_NAME}`,
    `Exec=${program(launcher)} --hidden`,
    'X-GNOME-Autostart-enabled=true',
    'Terminal=false',
    '',
  ].join('\n')
}

const dataFolder = (env: Environment, home: string) => env.XDG_DATA_HOME || join(home, '.local/share')

/**
 * Has links of the application's scheme lead to it, and tells the desktop whose its windows and global shortcuts are. An
 * installed package brings such a file, an AppImage has none.
 */
export function linkHandlerFile(env: Environment = process.env, home = homedir()): string {
  return join(dataFolder(env, home), 'applications', FILE)
}

/** The icon in an AppImage is gone when the application ends, so the desktop has one of its own. */
export function desktopIconFile(env: Environment = process.env, home = homedir()): string {
  return join(dataFolder(env, home), 'icons', `${APP_ID}.png`)
}

export function linkHandlerEntry(launcher: string, icon: string): string {
  return [
    '[Desktop Entry]',
    'Type=Application',
    `Name=${PRODUCT_NAME}`,
    `Exec=${program(launcher)} %u`,
    `Icon=${icon.replaceAll('\\', '\\\\')}`,
    `MimeType=x-scheme-handler/${PROTOCOL};`,
    'NoDisplay=true',
    'Terminal=false',
    '',
  ].join('\n')
}

export function writeEntry(file: string, content: string | Buffer): void {
  mkdirSync(dirname(file), { recursive: true })
  writeFileSync(file, content)
}

export function removeEntry(file: string): void {
  rmSync(file, { force: true })
}

export const LINK_HANDLER_NAME = FILE
