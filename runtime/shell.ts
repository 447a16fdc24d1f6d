import { spawn } from 'node:child_process'
import { existsSync } from 'node:fs'
import { dirname } from 'node:path'
import type { Shell } from 'electron'
import { openBeside } from './desk-host.ts'
import { hasDisplay } from './system.ts'
import { trashItem } from './trash.ts'

/** How long the program that opens something may run before it counts as successful. Some systems keep it running. */
const OPENED_MS = 3000

/** Opens an address or a file with the program that the person uses for it. */
function open(target: string): Promise<void> {
  return new Promise((resolve, reject) => {
    const command = process.platform === 'darwin' ? 'open' : 'xdg-open'
    const child = spawn(command, [target], { stdio: 'ignore', detached: true })
    const timer = setTimeout(resolve, OPENED_MS)
    child.on('error', reject)
    child.on('exit', (code) => {
      clearTimeout(timer)
      if (code === 0) resolve()
      else reject(new Error(`Failed to open: ${command} ended with ${code}`))
    })
    child.unref()
  })
}

export const shell = {
  trashItem,
  async openExternal(url: string): Promise<void> {
    // Without a display, the person's browser is the one that shows the desk.
    if (hasDisplay() || !openBeside(url)) await open(url)
  },
  async openPath(path: string): Promise<string> {
    if (!existsSync(path)) return 'Failed to open path'
    return open(path).then(
      () => '',
      (error: Error) => error.message,
    )
  },
  showItemInFolder(path: string): void {
    open(dirname(path)).catch(() => {})
  },
} satisfies Partial<Shell>
