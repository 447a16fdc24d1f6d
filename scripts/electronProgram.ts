import { spawn, spawnSync } from 'node:child_process'
import { existsSync, readFileSync } from 'node:fs'
import { join } from 'node:path'

const DOWNLOAD_MS = 10 * 60_000

function installedProgram(folder: string): string | undefined {
  const name = join(folder, 'path.txt')
  const program = existsSync(name) ? join(folder, 'dist', readFileSync(name, 'utf8').trim()) : undefined
  return program && existsSync(program) ? program : undefined
}

/**
 * Returns the program of the package `electron` in this folder, or undefined if it is not available. npm installs the
 * package without its program, so the first call downloads it.
 */
export async function electronProgram(folder: string, env = process.env): Promise<string | undefined> {
  const program = installedProgram(folder)
  if (program) return program
  console.error('Downloading Electron…')
  const install = spawn(process.execPath, [join(folder, 'install.js')], {
    env,
    // The output of the installation goes to standard error, like all progress messages.
    stdio: ['ignore', 2, 2],
    timeout: DOWNLOAD_MS,
  })
  await new Promise((settle) => install.once('error', settle).once('close', settle))
  return installedProgram(folder)
}

/** Returns the switch that Electron needs to start as root, or on a Linux without user namespaces. */
export function sandboxArgs(): string[] {
  if (process.platform !== 'linux') return []
  const isOpen = process.getuid?.() !== 0 && spawnSync('unshare', ['-Ur', 'true']).status === 0
  return isOpen ? [] : ['--no-sandbox']
}
