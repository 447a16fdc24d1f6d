import { spawn } from 'node:child_process'
import { join } from 'node:path'
import type { RelaunchOptions } from 'electron'
import { isPackaged } from './system.ts'

/** The message with which an ending instance asks its parent for a restart: the main file and the arguments. */
export interface Successor {
  relaunch: string[]
}

let successor: (() => Promise<void>) | undefined

/** Plans a restart for the end of this process. Only the last plan counts. */
export function planRelaunch(mainFile: string, { args = process.argv.slice(1), execPath }: RelaunchOptions = {}): void {
  const launch = join(import.meta.dirname, 'launch.ts')
  // If the application is not installed, its arguments begin with the main file, as on its command line.
  const command = isPackaged() ? [mainFile, ...args] : args
  const isOther = execPath !== undefined && execPath !== process.execPath
  successor = () =>
    new Promise((done) => {
      if (process.connected && !isOther) {
        process.send?.({ relaunch: command } satisfies Successor, () => done())
        return
      }
      // The new process starts as the last step of this one, so that the two never use the same files.
      process.once('exit', () => {
        spawn(execPath ?? process.execPath, isOther ? args : [launch, ...command], { stdio: 'inherit', detached: true })
      })
      done()
    })
}

/** Carries out the planned restart. Called when everything else has ended. */
export async function relaunch(): Promise<void> {
  await successor?.()
}
