import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'

const made: string[] = []
process.on('exit', () => {
  for (const folder of made) rmSync(folder, { recursive: true, force: true, maxRetries: 3 })
})

/**
 * Creates a folder that is removed when the process exits. A test's own cleanup would be too early: it runs in the
 * order of registration, so an application that was started later would still write there. The removal would then fail,
 * and the application would never be stopped.
 */
export function newFolder(name: string): string {
  const folder = mkdtempSync(join(tmpdir(), `kivo-${name}-`))
  made.push(folder)
  return folder
}
