import { isAbsolute, relative } from 'node:path'
import type { Environment } from '../core/findPrograms.ts'

/**
 * Returns the AppImage that this process runs from. Child processes inherit `APPIMAGE`: in the terminal of an editor
 * that is an AppImage, it names the editor's file. An update would then replace the editor.
 */
export function ownAppImage(env: Environment = process.env, exe: string = process.execPath): string | undefined {
  const { APPIMAGE, APPDIR } = env
  if (!APPIMAGE) return undefined
  if (!APPDIR) return APPIMAGE
  const inside = relative(APPDIR, exe)
  return inside.startsWith('..') || isAbsolute(inside) ? undefined : APPIMAGE
}

/** Returns the file that the system must start, which is not always the running executable. */
export function launcherPath(env: Environment = process.env, exe: string = process.execPath): string {
  return env.PORTABLE_EXECUTABLE_FILE || ownAppImage(env, exe) || exe
}
