/** Puts every file into the project's format and mends what the linter can mend safely. */
import { spawnSync } from 'node:child_process'
import { join } from 'node:path'

const done = spawnSync('biome', ['check', '--write', '--colors=off', ...process.argv.slice(2)], {
  cwd: join(import.meta.dirname, '..'),
  stdio: 'inherit',
})
process.exit(done.status ?? 1)
