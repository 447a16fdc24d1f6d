/*
 * Checks with the TypeScript compiler that this runtime offers what the application uses of
 * Electron. The test writes a temporary project in which the module `electron` means a shim: the
 * runtime's exports, plus types for the names that its index doesn't mention. It then compiles the
 * application's sources against the shim and searches the compiler's output for missing members.
 */
import assert from 'node:assert/strict'
import { spawnSync } from 'node:child_process'
import { globSync, mkdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { test } from 'node:test'

const root = join(import.meta.dirname, '..')

/** Types that are classes of this runtime. All others are Electron's own types. */
const OURS: Record<string, string> = {
  NativeImage: 'native-image.ts',
  Session: 'session.ts',
  WebContents: 'web-contents.ts',
  WebFrameMain: 'frames.ts',
}

/** Members that the application calls only on other systems, or for spelling, which this runtime doesn't check. */
const ELSEWHERE =
  /'(replaceMisspelling|addWordToSpellCheckerDictionary|getJumpListSettings|setJumpList|setTitle|setLoginItemSettings|setOverlayIcon|isInApplicationsFolder|moveToApplicationsFolder|dock|askForMediaAccess|getMediaAccessStatus|executableWillLaunchAtLogin)'/

/** Returns the names that the application and this runtime import from Electron. */
function importedNames(): Set<string> {
  // From `type Session as Other` this keeps `Session`, the name on Electron's side. A trailing
  // comma gives an empty name, which the test's filter for capitals drops.
  const names = globSync(['src/**/*.ts', 'runtime/**/*.ts'], { cwd: root }).flatMap((file) =>
    [...readFileSync(join(root, file), 'utf8').matchAll(/import (?:type )?\{([^}]*)\} from 'electron'/g)].flatMap(
      ([, list = '']) => list.split(',').map((name) => name.replace('type ', '').split(' as ')[0]?.trim() ?? ''),
    ),
  )
  return new Set(names)
}

test('every member of the platform that the application calls exists here', (t) => {
  // The folder must lie two levels below the root, because the generated files reach the sources
  // through `../../`. The process id keeps parallel runs apart.
  const folder = join(root, `.test-output/platform-${process.pid}`)
  mkdirSync(folder, { recursive: true })
  t.after(() => rmSync(folder, { recursive: true, force: true }))
  const write = (name: string, text: string) => writeFileSync(join(folder, name), text)

  // Electron's types get another module name, because `electron` must mean this runtime for the application.
  const types = readFileSync(join(root, 'node_modules/electron/electron.d.ts'), 'utf8')
  write('electron.d.ts', types.replaceAll("declare module 'electron", "declare module 'real-electron"))
  const index = readFileSync(join(import.meta.dirname, 'index.ts'), 'utf8')
  const has = (name: string) => new RegExp(`\\b${name}\\b`).test(index)
  // Only capitalised names get a substitute type. A missing lower-case export such as a module
  // object gets none, so the compiler reports it.
  const others = [...importedNames()].filter((name) => /^[A-Z]/.test(name) && !has(name))
  const lines = others.map((name) =>
    OURS[name]
      ? `export type { ${name} } from '../../runtime/${OURS[name]}'`
      : `export type ${name} = Electron.${name}`,
  )
  // These three are declared with Electron's own types, so their members are not compared with
  // this runtime.
  const bridge = ['contextBridge', 'ipcRenderer', 'webUtils'].map(
    (name) => `export declare const ${name}: Electron.${name[0]?.toUpperCase()}${name.slice(1)}`,
  )
  const head = ["/// <reference path='./electron.d.ts' />", "export * from '../../runtime/index.ts'"]
  write('shim.ts', [...head, ...lines, ...bridge].join('\n'))
  const paths = { electron: ['./shim.ts'] }
  write(
    'tsconfig.json',
    JSON.stringify({ extends: '../../tsconfig.json', compilerOptions: { paths }, include: ['../../src'] }),
  )

  // The exit code is not used, since other compiler errors don't matter here. Running in the root
  // makes the reported paths start with `src`, which the filter below relies on.
  const { stdout } = spawnSync('tsc', ['--noEmit', '--pretty', 'false', '-p', folder], { cwd: root, encoding: 'utf8' })
  const missing = stdout
    .split('\n')
    .filter((line) => /^src.*(does not exist on type|has no exported member)/.test(line))
  const [elsewhere, here] = [
    missing.filter((line) => ELSEWHERE.test(line)),
    missing.filter((line) => !ELSEWHERE.test(line)),
  ]
  assert.deepEqual(here, [])
  // The exempt members are expected to be reported. If none is, the compiler didn't run or didn't
  // reach the sources, and the empty list above would prove nothing.
  assert.ok(elsewhere.length > 0, `The types were not checked:\n${stdout}`)
})
