import { spawn } from 'node:child_process'
import { readFileSync } from 'node:fs'
import { log } from '../core/log.ts'
import { autostartEntry, autostartFile, linkHandlerEntry, linkHandlerFile, writeEntry } from './desktopEntry.ts'
import { ownAppImage } from './launcher.ts'

/**
 * Has the desktop's entries start the file that the application has now: an update may give it another name, and the person
 * may have moved it. An entry that is not there is not wished, and what else the person changed in one stays.
 */
export function followAppImage(image = ownAppImage()): void {
  if (!image) return
  process.env.APPIMAGE = image
  for (const [file, entry] of [
    [autostartFile(), autostartEntry(image)],
    [linkHandlerFile(), linkHandlerEntry(image)],
  ] as const) {
    const exec = entry.match(/^Exec=.*$/m)?.[0] ?? ''
    try {
      const before = readFileSync(file, 'utf8')
      const after = before.replace(/^Exec=.*$/m, () => exec)
      if (after !== before) writeEntry(file, after)
    } catch (error) {
      if ((error as NodeJS.ErrnoException).code !== 'ENOENT') log.warn('entrée du bureau non mise à jour', error)
    }
  }
}

/** Waits for the end of the process in its first argument, ten seconds at most, and becomes the program in the others. */
const START_AFTER = 'for _ in $(seq 100); do kill -0 "$0" 2>/dev/null || break; sleep 0.1; done; exec "$@"'

/**
 * Starts the AppImage once this process has ended. The platform's own way forbids the new process what it needs to mount
 * itself.
 */
export function startAppImageAfterEnd(image: string, args: readonly string[]): void {
  spawn('/bin/sh', ['-c', START_AFTER, String(process.pid), image, ...args], {
    detached: true,
    stdio: 'ignore',
  }).unref()
}
