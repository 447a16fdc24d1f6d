import { mkdirSync, rmSync, writeFileSync } from 'node:fs'
import { homedir } from 'node:os'
import { dirname, join } from 'node:path'
import { APP_ID, PRODUCT_NAME, PROTOCOL } from '../../shared/config.ts'
import type { Environment } from '../core/findPrograms.ts'

/** The files that make Linux desktops recognise the application. */

const FILE = `${APP_ID}.desktop`

/**
 * Quotes a program's path for the line `Exec`. Four characters need a backslash in quotes, and a single percent sign
 * would start one of that line's codes.
 */
const program = (path: string) => `"${path.replace(/["\\$`]/g, '\\$&')}"`.replaceAll('%', '%%')

/** Returns the file that makes the desktop start the application at login. */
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
 * Returns the file that lets the application open its own links, and through which the desktop recognises its windows
 * and global shortcuts. An installed package brings such a file, an AppImage doesn't.
 */
export function linkHandlerFile(env: Environment = process.env, home = homedir()): string {
  return join(dataFolder(env, home), 'applications', FILE)
}

/** Returns where the icon is copied to. The one in an AppImage is only readable while the application runs. */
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
