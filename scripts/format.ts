/** Formats every file and applies the linter's safe fixes. */
import { spawnSync } from 'node:child_process'
import { join } from 'node:path'

const done = spawnSync('biome', ['check', '--write', '--colors=off', ...process.argv.slice(2)], {
  cwd: join(import.meta.dirname, '..'),
  stdio: 'inherit',
})
process.exit(done.status ?? 1)
