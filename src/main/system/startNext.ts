import { spawn } from 'node:child_process'
import { app } from 'electron'

import { withoutAppImage } from '../core/childEnv.ts'
import { launcherPath, ownAppImage } from './launcher.ts'

/** A script that waits up to a minute until the process `$0` has ended, and then runs the program in its arguments. */
const AFTER = `n=0
while kill -0 "$0" 2>/dev/null && [ $n -lt 600 ]; do sleep 0.1; n=$((n + 1)); done
exec "$@"`

/** Starts the application again when this process has ended, because two processes would write to the same files. */
export function startNext(args: string[]): void {
  const image = process.platform === 'linux' ? ownAppImage() : undefined
  if (image === undefined) {
    app.relaunch({ execPath: launcherPath(), args })
    return
  }
  // `app.relaunch` doesn't work here: its helper lies in the AppImage, which disappears with this process, and the
  // helper can't mount another one.
  const env = withoutAppImage(process.env)
  spawn('/bin/sh', ['-c', AFTER, String(process.pid), image, ...args], { detached: true, stdio: 'ignore', env }).unref()
}
