/*
 * Runs `canReplace` in a child process, which can give up root for good without changing the test
 * process, and compares the boolean it prints.
 */
import assert from 'node:assert/strict'
import { execFileSync } from 'node:child_process'
import { chmodSync, mkdirSync } from 'node:fs'
import { join } from 'node:path'
import { test } from 'node:test'
import { newFolder } from '../core/testFolder.ts'

/** Calls `canReplace` as a user without administrator rights, because an administrator may write everywhere. */
const ASK = `
  import { canReplace } from ${JSON.stringify(new URL('./appImage.ts', import.meta.url).href)}
  if (process.getuid() === 0) process.setuid(65534)
  console.log(canReplace(process.argv[1]))
`

test('an image is replaced only where the person may write', { skip: process.platform === 'win32' }, () => {
  const folder = newFolder('image')
  // The child's user must pass through this folder to reach either directory, whatever rights it
  // was created with.
  chmodSync(folder, 0o755)
  for (const [name, rights, can] of [
    ['own', 0o777, 'true'],
    ['everybodys', 0o555, 'false'],
  ] as const) {
    mkdirSync(join(folder, name))
    // Set separately because the umask would take bits from a mode given to `mkdirSync`.
    chmodSync(join(folder, name), rights)
    const args = ['--input-type=module', '--eval', ASK, join(folder, name, 'Kivo.AppImage')]
    assert.equal(execFileSync(process.execPath, args, { encoding: 'utf8' }).trim(), can, name)
  }
})
