import { existsSync, readFileSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { newFolder } from '../src/main/core/testFolder.ts'

/** Replaces the system's browser for one test by a program that only records the addresses it must open. */
export function systemBrowser(): { env: Record<string, string>; opened: () => string[] } {
  const folder = newFolder('browser')
  const file = join(folder, 'opened')
  writeFileSync(join(folder, 'xdg-open'), `#!/bin/sh\necho "$1" >> '${file}'\n`, { mode: 0o755 })
  return {
    env: { PATH: `${folder}:${process.env.PATH}` },
    // The text after the last line break is an address that is still being written.
    opened: () => (existsSync(file) ? readFileSync(file, 'utf8').split('\n').slice(0, -1) : []),
  }
}
