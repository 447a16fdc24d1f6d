import { isAbsolute, relative } from 'node:path'
import type { Environment } from '../core/findPrograms.ts'

/**
 * The AppImage that this process runs from. Programs inherit the variable that names it: started from the terminal of an
 * editor that is an AppImage, the application would take the editor's file for its own, and replace it.
 */
export function ownAppImage(env: Environment = process.env, exe: string = process.execPath): string | undefined {
  const { APPIMAGE, APPDIR } = env
  if (!APPIMAGE) return undefined
  if (!APPDIR) return APPIMAGE
  const inside = relative(APPDIR, exe)
  return inside.startsWith('..') || isAbsolute(inside) ? undefined : APPIMAGE
}

/** The file that the system must start, which is not always the running program. */
export function launcherPath(env: Environment = process.env, exe: string = process.execPath): string {
  return env.PORTABLE_EXECUTABLE_FILE || ownAppImage(env, exe) || exe
}
