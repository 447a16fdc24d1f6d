/*
 * Checks how the application changes the person's Path and the entries of the Explorer, by means
 * of a registry in a temporary folder. `SystemRoot` points to that folder, so application and
 * tests both run the script written here as `reg.exe`, which passes the command to Wine or to
 * `registry/reg.ts`. The tests share this registry and the environment, so their order matters:
 * the first one expects that there is no Path yet. `refuse` makes a command fail until it is
 * called again.
 */
import assert from 'node:assert/strict'
import { execFileSync, spawnSync } from 'node:child_process'
import { existsSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { after, test } from 'node:test'
import { ExplorerEntries } from '../src/main/app/explorerEntries.ts'
import { SettingsFlow } from '../src/main/app/settingsFlow.ts'
import type { Application } from '../src/main/application.ts'
import { addToWindowsUserPath, parseRegExport, readUserPath } from '../src/main/onboarding/kivoPath.ts'
import { ExplorerMenu, regPort, regPortSync, runExplorerMenuSetup } from '../src/main/system/explorerMenu.ts'
import {
  EXPLORER_BACKGROUND_KEY,
  EXPLORER_FILE_KEY,
  EXPLORER_FOLDER_KEY,
  EXPLORER_MENU_KEYS,
} from '../src/main/system/explorerMenuEntries.ts'
import { regExportText } from '../src/shared/core/regExport.ts'
import { windowsSystemExe } from '../src/shared/core/systemPaths.ts'

/**
 * Tests the changes in the person's registry. It uses Wine's registry if Wine is installed (Debian's package `wine64`),
 * otherwise a replacement that exports in the same format. `REG_REFUSES` names a command that fails.
 */
const folder = mkdtempSync(join(tmpdir(), 'kivo-registry-'))
const WINE = '/usr/lib/wine/wine64'
/**
 * On Windows this text is the reason shown for skipping, and the setup below is left out too.
 * Elsewhere the value is false and the tests run.
 */
const skip = process.platform === 'win32' && 'the registry of this computer is a person’s own'
/**
 * For Wine, an export needs its Unix path behind the drive `Z:`, so the script rebuilds the
 * arguments of that command. The others pass unchanged.
 */
const program = existsSync(WINE)
  ? `[ "$1" != export ] || set -- export "$2" "Z:$3" /y\nexec ${WINE} reg "$@"`
  : `exec "${process.execPath}" "${join(import.meta.dirname, 'registry/reg.ts')}" "$@"`

if (!skip) {
  Object.assign(process.env, {
    SystemRoot: join(folder, 'windows'),
    REG_STORE: join(folder, 'store.json'),
    WINEPREFIX: folder,
    WINEDEBUG: '-all',
  })
  // The refusal comes before the real program, so a refused command changes nothing, even if its
  // exit code is 0.
  const script = `#!/bin/sh\n[ "$1" != "$REG_REFUSES" ] || exit "$REG_CODE"\n${program}\n`
  writeFileSync(windowsSystemExe('reg.exe'), script, { mode: 0o755 })
  // The first call creates the registry, which takes longer than the application's timeout.
  reg('add', 'HKCU\\Environment', '/v', 'TEMP', '/t', 'REG_SZ', '/d', 'C:\\Temp', '/f')
}
after(() => {
  // Wine's server keeps the registry of this folder in use, so it is stopped, and its end awaited,
  // before the folder is deleted.
  if (existsSync(WINE)) spawnSync('/usr/lib/wine/wineserver64', ['-k', '-w'])
  rmSync(folder, { recursive: true, force: true })
})

function reg(...args: string[]): void {
  // This throws if the exit code is not 0, so a preparation that failed can't go unnoticed.
  execFileSync(windowsSystemExe('reg.exe'), args, { stdio: 'ignore' })
}

function exported(key: string): string {
  const file = join(folder, 'export.reg')
  reg('export', key, file, '/y')
  return regExportText(readFileSync(file))
}

/**
 * Child processes inherit the changed environment, so this also affects the commands that the
 * application starts.
 */
function refuse(command: string, code: number): void {
  Object.assign(process.env, { REG_REFUSES: command, REG_CODE: String(code) })
}

const KIVO = 'C:\\Users\\Zoé\\AppData\\Local\\Kivo'
const env = { LocalAppData: 'C:\\Users\\Zoé\\AppData\\Local' }

test('the agent’s folder comes last in the person’s Path, which keeps its entries and its type', { skip }, () => {
  assert.equal(readUserPath(), undefined)
  assert.deepEqual(addToWindowsUserPath(KIVO, env), { status: 'added' })
  assert.deepEqual(readUserPath(), { type: 'REG_EXPAND_SZ', value: KIVO })

  // Sixty entries with an accent make a value that the export spreads over many lines of
  // hexadecimal bytes, which the reader has to join again.
  const long = Array.from({ length: 60 }, (_, place) => `%USERPROFILE%\\outils ${place}\\é`).join(';')
  // The third item is the expected Path, or undefined if the folder is already there. Empty
  // entries at the end are dropped: `…%x%;;` becomes `…%x%;` and the folder. An entry counts as
  // the same folder despite variables, spaces around it, upper or lower case and a slash at the
  // end.
  for (const [type, before, after] of [
    ['REG_SZ', 'C:\\a b;C:\\%x%;;', `C:\\a b;C:\\%x%;${KIVO}`],
    ['REG_EXPAND_SZ', long, `${long};${KIVO}`],
    ['REG_EXPAND_SZ', 'C:\\Program Files\\"q"\\', `C:\\Program Files\\"q"\\;${KIVO}`],
    ['REG_EXPAND_SZ', 'C:\\a; %LOCALAPPDATA%\\kivo\\ ;C:\\b', undefined],
    ['REG_SZ', `${KIVO.toLowerCase()}/`, undefined],
  ] as const) {
    // The name is written `PATH` here and `Path` in the next test, because names in the registry
    // ignore case.
    reg('add', 'HKCU\\Environment', '/v', 'PATH', '/t', type, '/d', before, '/f')
    assert.deepEqual(addToWindowsUserPath(KIVO, env), { status: after ? 'added' : 'present' }, before)
    assert.deepEqual(readUserPath(), { type, value: after ?? before })
  }
  // The other values of the key must survive the changes to the Path.
  assert.equal(parseRegExport(exported('HKCU\\Environment'), 'temp')?.value.startsWith('C:\\'), true)
})

test('a Path that cannot be read or written stays as it is', { skip }, () => {
  const failed = (detail: string) => ({ status: 'failed', detail })
  // A number, a list and a text with a line break are no usable Path. The whole key is compared
  // before and after, so nothing may be written in these cases.
  for (const [type, data] of [
    ['REG_DWORD', '7'],
    ['REG_MULTI_SZ', 'C:\\a'],
    ['REG_SZ', 'C:\\a\nC:\\b'],
  ] as const) {
    reg('add', 'HKCU\\Environment', '/v', 'Path', '/t', type, '/d', data, '/f')
    const before = exported('HKCU\\Environment')
    assert.deepEqual(addToWindowsUserPath(KIVO, env), failed('Le PATH de l’utilisateur n’a pas pu être lu.'))
    assert.equal(exported('HKCU\\Environment'), before)
  }

  reg('add', 'HKCU\\Environment', '/v', 'Path', '/t', 'REG_SZ', '/d', 'C:\\a', '/f')
  // With code 0 the command claims success without having done anything. The missing export, or
  // the old value found after `add`, must still lead to a failure.
  for (const [command, code, detail] of [
    ['export', 1, 'Le PATH de l’utilisateur n’a pas pu être lu.'],
    ['export', 0, 'Le PATH de l’utilisateur n’a pas pu être lu.'],
    ['add', 1, 'Le PATH de l’utilisateur n’a pas pu être modifié.'],
    ['add', 0, 'Le PATH de l’utilisateur n’a pas été écrit comme prévu.'],
  ] as const) {
    refuse(command, code)
    assert.deepEqual(addToWindowsUserPath(KIVO, env), failed(detail))
  }
  refuse('', 0)
  assert.deepEqual(readUserPath(), { type: 'REG_SZ', value: 'C:\\a' })
})

test('the entries of the Explorer follow the application, and go when the person wants', { skip }, async () => {
  const exe = 'C:\\Users\\Zoé\\Kivo Desktop\\Kivo Desktop.exe'
  const french = new ExplorerMenu({ port: regPort, exe, lang: 'fr' })
  assert.equal(french.value, 'unknown')
  // Synchronising does not create entries that are absent. It only finds out the state, which was
  // unknown until then.
  assert.equal(await french.sync(), 'absent')
  assert.equal(french.value, 'off')
  // Concurrent calls are carried out in their order.
  assert.deepEqual(await Promise.all([french.set(false), french.set(true), french.sync()]), [true, true, 'current'])
  assert.equal(french.value, 'on')

  const text = exported(EXPLORER_FILE_KEY)
  assert.match(text, /^@="Demander à Kivo AI"\r$/m)
  // An export puts a backslash before each quote and backslash. The command itself has quotes
  // around the program and `%1`, as both may contain spaces.
  assert.ok(text.includes('@="\\"C:\\\\Users\\\\Zoé\\\\Kivo Desktop\\\\Kivo Desktop.exe\\" --attach \\"%1\\""'))

  // A path that differs only in case needs no rewriting, while another program or language does.
  assert.equal(await new ExplorerMenu({ port: regPort, exe: exe.toUpperCase(), lang: 'fr' }).sync(), 'current')
  const english = new ExplorerMenu({ port: regPort, exe: 'D:\\Kivo.exe', lang: 'en' })
  assert.equal(await english.sync(), 'rewritten')
  assert.match(exported(EXPLORER_BACKGROUND_KEY), /^@="Open in Kivo Desktop"\r$/m)

  // With one key gone, synchronising has to write, and the refused `add` makes it fail. The value
  // stays `on`, since the other entries are still there.
  reg('delete', EXPLORER_FOLDER_KEY, '/f')
  refuse('add', 1)
  assert.equal(await english.sync(), 'failed')
  assert.equal(english.value, 'on')
  assert.equal(await english.set(true), false)
  refuse('', 0)

  const setup = { available: true, exe, lang: 'fr' } as const
  // The exit codes tell the outcomes apart: 11 if the menu is not available, 0 on success and 30
  // if the registry refuses.
  assert.equal(runExplorerMenuSetup(true, { ...setup, available: false }), 11)
  assert.equal(runExplorerMenuSetup(true, setup), 0)
  assert.equal(await french.sync(), 'current')
  refuse('add', 1)
  assert.equal(runExplorerMenuSetup(true, setup), 30)
  refuse('', 0)
  assert.equal(runExplorerMenuSetup(false, setup), 0)
  for (const key of EXPLORER_MENU_KEYS) assert.equal(regPortSync.read(key), null)
})

test('the last of several quick changes decides whether the Explorer has the entries', { skip }, async () => {
  const explorerMenu = new ExplorerMenu({ port: regPort, exe: 'C:\\Kivo.exe', lang: 'fr' })
  // Only the members needed here are given, hence the casts below. Both objects share one
  // `ExplorerMenu`, so their changes meet in the same place.
  const application = { explorerMenu, menus: { refresh: () => {} }, onboarding: { push: () => {} } }
  const explorerEntries = new ExplorerEntries(application as unknown as Application)
  const flow = new SettingsFlow({ ...application, explorerEntries } as unknown as Application)
  await explorerMenu.set(true)
  for (const changes of [
    [false, true],
    [false, true, false],
  ]) {
    // All changes start without waiting for each other. From entries that are on, `false, true`
    // must end on and `false, true, false` must end off.
    await Promise.all(changes.map((on) => flow.apply({ explorerMenu: on })))
    const last = changes.at(-1)
    assert.deepEqual([regPortSync.read(EXPLORER_FILE_KEY) !== null, explorerEntries.value], [last, last], `${changes}`)
  }
})
