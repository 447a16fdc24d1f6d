import { existsSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import type { TestContext } from 'node:test'

/** The system's browser, for one test: it only writes down what it is to open. */
export function systemBrowser(t: TestContext): { env: Record<string, string>; opened: () => string[] } {
  const folder = mkdtempSync(join(tmpdir(), 'kivo-browser-'))
  t.after(() => rmSync(folder, { recursive: true, force: true }))
  const file = join(folder, 'opened')
  writeFileSync(join(folder, 'xdg-open'), `#!/bin/sh\necho "$1" >> '${file}'\n`, { mode: 0o755 })
  return {
    env: { PATH: `${folder}:${process.env.PATH}` },
    opened: () => (existsSync(file) ? readFileSync(file, 'utf8').trim().split('\n') : []),
  }
}
