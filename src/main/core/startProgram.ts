import { spawn } from 'node:child_process'
import { childEnv } from './childEnv.ts'

/** Starts a program of the person's own, which lives on by itself. Rejects when it could not start. */
export async function startProgram(file: string, args: readonly string[], cwd: string): Promise<void> {
  const child = spawn(file, args, { cwd, env: childEnv(), detached: true, stdio: 'ignore', windowsHide: false })
  await new Promise<void>((resolve, reject) => {
    child.once('spawn', resolve)
    // It stays: an error without a listener would end the application.
    child.on('error', reject)
  })
  child.unref()
}
