import { spawn } from 'node:child_process'
import { app } from 'electron'

import { withoutAppImage } from '../core/childEnv.ts'
import { launcherPath, ownAppImage } from './launcher.ts'

/** Waits until that process has ended, a minute at most, and becomes the program that follows. */
const AFTER = `n=0
while kill -0 "$0" 2>/dev/null && [ $n -lt 600 ]; do sleep 0.1; n=$((n + 1)); done
exec "$@"`

/** Starts the application again once this process has ended: two would write to the same files. */
export function startNext(args: string[]): void {
  const image = process.platform === 'linux' ? ownAppImage() : undefined
  if (image === undefined) {
    app.relaunch({ execPath: launcherPath(), args })
    return
  }
  // The platform's own helper lies in the image, which goes with this process, and may not mount another one.
  const env = withoutAppImage(process.env)
  spawn('/bin/sh', ['-c', AFTER, String(process.pid), image, ...args], { detached: true, stdio: 'ignore', env }).unref()
}
