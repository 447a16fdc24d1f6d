import { type SpawnOptions, spawn } from 'node:child_process'
import { windowsSystemExe } from '../../shared/core/systemPaths.ts'
import { childEnv } from './childEnv.ts'
import { ensureKivoOnPath } from './searchPath.ts'

/** Starts one of the person's programs, which runs on when the application ends. Rejects when it cannot start. */
export function startProgram(file: string, args: readonly string[], cwd: string): Promise<void> {
  return started(file, args, { cwd, detached: true })
}

/**
 * Starts a Windows console program in its own window, which stays open when the application ends. Started directly, the
 * program would have neither a window nor an input. The arguments are not quoted: only fixed words are safe.
 */
export function startInConsole(file: string, args: readonly string[], cwd: string): Promise<void> {
  const line = `"start "" "${file}" ${args.join(' ')}"`
  return started(windowsSystemExe('cmd.exe'), ['/d', '/s', '/c', line], { cwd, windowsVerbatimArguments: true })
}

async function started(file: string, args: readonly string[], options: SpawnOptions): Promise<void> {
  ensureKivoOnPath()
  const child = spawn(file, args, { ...options, env: childEnv(), stdio: 'ignore', windowsHide: false })
  await new Promise<void>((resolve, reject) => {
    child.once('spawn', resolve)
    // The listener stays, because an error event without a listener would end the application.
    child.on('error', reject)
  })
  child.unref()
}
