import { type SpawnOptions, spawn } from 'node:child_process'
import { windowsSystemExe } from '../../shared/core/systemPaths.ts'
import { childEnv } from './childEnv.ts'
import { ensureKivoOnPath } from './searchPath.ts'

/** Starts a program of the person's own, which lives on by itself. Rejects when it could not start. */
export function startProgram(file: string, args: readonly string[], cwd: string): Promise<void> {
  return started(file, args, { cwd, detached: true })
}

/**
 * Starts a console program of Windows in a window of its own, which lives on by itself. Started directly, it would have
 * neither a window nor an input. The arguments are not quoted: they must be words of ours, never a path.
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
    // It stays: an error without a listener would end the application.
    child.on('error', reject)
  })
  child.unref()
}
