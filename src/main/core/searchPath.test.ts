/*
 * Checks how folders are appended to the search path, using separate environment objects so that
 * the `PATH` of the test process stays as it is. The Windows cases pass in the platform and the
 * file check. The login shell cases start real shells, each with a start-up file in a temporary
 * home folder.
 */
import assert from 'node:assert/strict'
import { existsSync, mkdirSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { dirname, join } from 'node:path'
import { after, test } from 'node:test'
import { adoptLoginPath, ensureKivoOnPath } from './searchPath.ts'

const root = mkdtempSync(join(tmpdir(), 'kivo-search-path-'))
after(() => rmSync(root, { recursive: true, force: true }))

test('on Windows the folder of an installed agent joins the search path once', () => {
  const folder = 'C:\\Users\\me\\AppData\\Local\\Kivo'
  const installed = (file: string) => file === `${folder}\\kivo.exe`
  for (const [path, expected, test] of [
    ['C:\\Windows', `C:\\Windows;${folder}`, installed],
    ['C:\\Windows', 'C:\\Windows', () => false],
    [`${folder.toUpperCase()}\\;C:\\Windows`, `${folder.toUpperCase()}\\;C:\\Windows`, installed],
  ] as const) {
    const env: NodeJS.ProcessEnv = { LOCALAPPDATA: 'C:\\Users\\me\\AppData\\Local', Path: path }
    // In the third case the folder is present in capitals and with a closing backslash. The
    // comparison ignores both, so nothing is appended.
    ensureKivoOnPath(env, 'win32', test)
    assert.equal(env.Path, expected, path)
  }
})

/** The start-up file of each shell, and the line in it that adds a folder to the search path. */
const SHELLS = [
  ['/bin/bash', '.bash_profile', (folder: string) => `export PATH="${folder}:$PATH"`],
  ['/usr/bin/zsh', '.zprofile', (folder: string) => `export PATH="${folder}:$PATH"`],
  ['/usr/bin/fish', '.config/fish/config.fish', (folder: string) => `set -gx PATH '${folder}' $PATH`],
] as const

for (const [shell, file, line] of SHELLS) {
  const skip = !existsSync(shell) && `${shell} is not installed`
  test(`the folders that only ${shell} knows are found, whatever else it prints`, { skip }, async () => {
    const home = mkdtempSync(join(root, 'home-'))
    const tools = join(home, 'my tools')
    mkdirSync(dirname(join(home, file)), { recursive: true })
    writeFileSync(join(home, file), `echo Welcome\n${line(tools)}\n`)
    // A shell that still ran these files would print `/bye` after the search path. As an absolute
    // path on the last line, it would be taken for the answer.
    for (const name of ['.bash_logout', '.zlogout']) writeFileSync(join(home, name), 'echo /bye\n')
    const env = { HOME: home, PATH: '/usr/local/bin:/usr/bin:/bin' }
    await adoptLoginPath(shell, env, 'darwin')
    assert.deepEqual(env.PATH.split(':').slice(0, 3), ['/usr/local/bin', '/usr/bin', '/bin'])
    assert.ok(env.PATH.split(':').includes(tools), env.PATH)
  })
}

test('a shell that fails changes nothing', async () => {
  // The first ends with a code other than 0. The second cannot be started, so it has no code at
  // all.
  for (const shell of ['/bin/false', '/nowhere/sh']) {
    const env = { HOME: root, PATH: '/usr/bin' }
    await adoptLoginPath(shell, env, 'darwin')
    assert.equal(env.PATH, '/usr/bin', shell)
  }
})
