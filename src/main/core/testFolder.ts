import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'

const made: string[] = []
process.on('exit', () => {
  for (const folder of made) rmSync(folder, { recursive: true, force: true, maxRetries: 3 })
})

/**
 * A new folder that goes with the process. No sooner: a test cleans up in the order in which it asked for it, so an
 * application that was started later would still write there, and the failed removal would keep it from being ended.
 */
export function newFolder(name: string): string {
  const folder = mkdtempSync(join(tmpdir(), `kivo-${name}-`))
  made.push(folder)
  return folder
}
