/*
 * Tests how `Openers` picks and starts editors, terminals, the trash and the file manager. Each
 * test builds its own computer: a temporary home folder with real files, a recorded file manager
 * and, unless a test replaces them, the real functions that start programs. Platforms are
 * simulated through `platform`, but the scripts used as programs need a Unix-like system.
 */
import assert from 'node:assert/strict'
import { existsSync, mkdirSync, mkdtempSync, readFileSync, rmSync, symlinkSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { type TestContext, test } from 'node:test'
import { setTimeout as pause } from 'node:timers/promises'
import { defaultSettings } from '../../shared/core/settings.ts'
import { isFile } from '../core/findPrograms.ts'
import { startInConsole, startProgram } from '../core/startProgram.ts'
import { isProgram, Openers, type OpenersDeps } from './openers.ts'

/** Builds a computer whose programs all lie in the person's home folder, and records the calls to its file manager. */
function computer(t: TestContext, deps: Partial<OpenersDeps> = {}) {
  const home = mkdtempSync(join(tmpdir(), 'kivo-openers-'))
  t.after(() => rmSync(home, { recursive: true, force: true }))
  const asked: string[] = []
  const openers = new Openers({
    platform: 'linux',
    env: {},
    home,
    settings: { get: defaultSettings },
    // Ignores what is installed on the machine that runs the tests. It doesn't look at the execute
    // permission, so a file that can't start still counts as a program.
    isProgram: (file) => file.startsWith(home) && isFile(file),
    start: startProgram,
    startInConsole,
    // A text that isn't empty is how Electron's `shell.openPath` reports an error.
    openPath: async (path) => {
      asked.push(`open ${path}`)
      return 'no program for this'
    },
    showItemInFolder: (path) => asked.push(`show ${path}`),
    ...deps,
  })
  const install = (name: string, mode: number) => {
    mkdirSync(join(home, '.local/bin'), { recursive: true })
    writeFileSync(join(home, '.local/bin', name), '#!/bin/sh\n', { mode })
  }
  return { home, openers, asked, install }
}

test('what does not start is told as such, or replaced by what does', async (t) => {
  const { openers, asked, install } = computer(t)
  assert.deepEqual(openers.availableEditors(), [])
  // Without the execute permission the editor is listed, but its start fails, so the path goes to
  // the file manager and the result is `files`.
  install('code', 0o644)
  assert.deepEqual(openers.availableEditors(), ['vscode'])
  assert.equal(await openers.openInEditor('/a'), 'files')
  assert.deepEqual(asked, ['open /a'])
  install('cursor', 0o755)
  // Every program exists on this separate computer, so the missing folder is what leads to `null`.
  assert.equal(await computer(t, { isProgram: () => true }).openers.openTerminal('/nowhere'), null)
  // The same object listed only `vscode` before, so a program installed later is found without a
  // restart.
  assert.deepEqual(openers.availableEditors(), ['vscode', 'cursor'])

  const tried: string[] = []
  const start = async (file: string) => {
    tried.push(file)
    if (file === 'gio') throw new Error('not installed')
  }
  assert.equal(await computer(t, { start }).openers.openTrash(), true)
  assert.deepEqual(tried, ['gio', 'xdg-open'])
  assert.equal(await computer(t, { platform: 'darwin' }).openers.openTrash(), false)
})

test('a folder that a Mac would start as a program is only shown', async (t) => {
  const { openers, asked } = computer(t, { platform: 'darwin' })
  await openers.revealFolder('/Users/me/shop')
  await openers.revealFolder('/Users/me/Shop.app')
  assert.deepEqual(asked, ['open /Users/me/shop', 'show /Users/me/Shop.app'])
})

test('on Windows, PowerShell gets a window of its own, in the folder', async (t) => {
  const { home, openers } = computer(t, { platform: 'win32', env: {}, isProgram: () => true })
  // On Linux, a file may have a name that looks like a Windows path.
  const { SystemRoot } = process.env
  t.after(() => {
    if (SystemRoot === undefined) delete process.env.SystemRoot
    else process.env.SystemRoot = SystemRoot
  })
  // `cmd.exe` is looked up through the process's own `SystemRoot`. PowerShell's path follows the
  // empty `env` above and therefore still begins with `C:\Windows`.
  process.env.SystemRoot = join(home, 'Windows')
  const seen = join(home, 'seen')
  // Backslashes don't separate folders here, so this is a single file in the home folder and no
  // `Windows` folder is needed. The script records its working folder and then each argument on a
  // line of its own.
  writeFileSync(`${process.env.SystemRoot}\\System32\\cmd.exe`, `#!/bin/sh\nprintf '%s\\n' "$PWD" "$@" > '${seen}'\n`, {
    mode: 0o755,
  })
  const dir = join(home, 'a & b;c')
  mkdirSync(dir)
  assert.equal(await openers.openTerminal(dir), 'powershell')
  const powershell = 'C:\\Windows\\System32\\WindowsPowerShell\\v1.0\\powershell.exe'
  // The folder appears only as the working folder, never in the command line, where `cmd.exe`
  // would read its `&` as the end of a command. The last empty text comes from the final line
  // break.
  const expected = [dir, '/d', '/s', '/c', `"start "" "${powershell}" -NoExit -NoLogo"`, '']
  // Opening the terminal doesn't wait for the script to end. The shell creates the file before it
  // writes to it, so the loop also waits for content, for about 5 seconds at most (100 × 50 ms).
  for (let waited = 0; waited < 100 && !(existsSync(seen) && readFileSync(seen, 'utf8')); waited++) await pause(50)
  assert.deepEqual(readFileSync(seen, 'utf8').split('\n'), expected)
})

test('on Windows, a program may be a link that cannot be followed', (t) => {
  const { home } = computer(t)
  const file = join(home, 'wt.exe')
  // A name with nothing behind it is still refused, so the exception below covers only links that
  // exist.
  assert.equal(isProgram(file, 'win32'), false)
  symlinkSync(join(home, 'nowhere'), file)
  // Following the link fails, so only Windows accepts it. A folder is no program there either.
  assert.deepEqual([isProgram(file, 'win32'), isProgram(file, 'linux'), isProgram(home, 'win32')], [true, false, false])
})
