import { spawn } from 'node:child_process'
import { join } from 'node:path'
import type { RelaunchOptions } from 'electron'
import { isPackaged } from './system.ts'

/** What an instance that ends tells whoever attends it: the main file and the arguments to start once more. */
export interface Successor {
  relaunch: string[]
}

let successor: (() => Promise<void>) | undefined

/** Only the last wish counts. */
export function planRelaunch(mainFile: string, { args = process.argv.slice(1), execPath }: RelaunchOptions = {}): void {
  const launch = join(import.meta.dirname, 'launch.ts')
  // The arguments of an application that is not installed begin with its main file, as on its command line.
  const command = isPackaged() ? [mainFile, ...args] : args
  const isOther = execPath !== undefined && execPath !== process.execPath
  successor = () =>
    new Promise((done) => {
      if (process.connected && !isOther) {
        process.send?.({ relaunch: command } satisfies Successor, () => done())
        return
      }
      // The last of all that happens in this process, so that both never touch the same files.
      process.once('exit', () => {
        spawn(execPath ?? process.execPath, isOther ? args : [launch, ...command], { stdio: 'inherit', detached: true })
      })
      done()
    })
}

/** Called when everything else has ended. */
export async function relaunch(): Promise<void> {
  await successor?.()
}
