/*
 * Starts the built application with setup switches, each time as a process of its own, and
 * compares its exit code and printed JSON with the expected ones. Three applications are built
 * once in a temporary folder: two accept the signer of their releases 1.2.3 and 1.3.0, and one
 * accepts nobody. The tests choose one through `from`, give it a home folder, and then look at the
 * files or ask a real shell for `kivo`.
 */
import assert from 'node:assert/strict'
import { execFile } from 'node:child_process'
import { existsSync, mkdirSync, mkdtempSync, readdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { basename, join } from 'node:path'
import { after, test } from 'node:test'
import { build } from '../scripts/build.ts'
import { agentScript, makeRelease, newSigner, type Signer, writeRelease } from '../src/main/onboarding/fixture.ts'
import { preferredTargets } from '../src/main/onboarding/kivoRelease.ts'

/**
 * The applications and the home folders all lie below this folder, so one removal at the end
 * clears them.
 */
const root = mkdtempSync(join(tmpdir(), 'kivo-setup-'))
after(() => rmSync(root, { recursive: true, force: true }))

const signer = newSigner()
const [target = ''] = preferredTargets(process.platform, process.arch)
const RUNTIME = join(import.meta.dirname, '../runtime/launch.ts')
/**
 * False lets the tests run; a text skips them and is shown as the reason.
 */
const skip = process.platform === 'win32' && 'the agent of these tests is a shell script'

/** Builds an installed application that trusts these signers and includes this version of the agent. */
async function makeApp(name: string, trusted: readonly Signer[], version: string): Promise<string> {
  const resources = join(root, name, 'resources')
  const app = join(resources, 'app.asar')
  const keys = trusted.map(({ owner, pem }) => ({ owner, pem }))
  await build({ dist: join(app, 'dist'), keys: { kivoCli: { keys } } })
  writeFileSync(join(app, 'package.json'), '{ "name": "kivo", "type": "module" }')
  // The release is signed by `signer` whatever `trusted` holds, so an empty list gives an
  // application that refuses its own release with code 20.
  writeRelease(join(resources, 'kivo-cli'), makeRelease(signer, version, { [target]: agentScript(version) }))
  return app
}

/**
 * The builds end before the first test is registered. If the tests are skipped, the three names
 * are undefined, hence the `??` further down.
 */
const [app, nextApp, strictApp] = skip
  ? []
  : await Promise.all([
      makeApp('app', [signer], '1.2.3'),
      makeApp('next', [signer], '1.3.0'),
      makeApp('strict', [], '1.2.3'),
    ])

const newHome = () => mkdtempSync(join(root, 'home-'))

interface Ended {
  code: number
  output: string
}

/**
 * Resolves even when the program fails, so that a test can compare the exit code. `env` is spread
 * last, so a caller can replace `PATH`.
 */
function run(program: string, args: readonly string[], env: Record<string, string>): Promise<Ended> {
  const options = { env: { PATH: '/usr/bin:/bin', ELECTRON_FORCE_IS_PACKAGED: 'true', ...env }, timeout: 60_000 }
  return new Promise((settle) => {
    execFile(program, args, options, (error, output) => settle({ code: error ? Number(error.code) : 0, output }))
  })
}

/**
 * Turns each word of `action` into a switch of its own, so two words ask for two actions in one
 * start. `from` is kept out of the environment.
 */
function setUp(home: string, action: string, { from = app, ...env }: Record<string, string | undefined> = {}) {
  const args = [
    RUNTIME,
    join(from ?? '', 'dist/main/index.js'),
    ...action.split(' ').map((one) => `--kivoai-setup=${one}`),
  ]
  return run(process.execPath, args, { HOME: home, SHELL: '/bin/sh', ...(env as Record<string, string>) })
}

for (const [shell, startUp] of [
  ['/bin/bash', '.bashrc'],
  ['/usr/bin/zsh', '.zshrc'],
  ['/usr/bin/fish', '.config/fish/conf.d/kivo.fish'],
] as const) {
  const reason = skip || (!existsSync(shell) && `${shell} is not installed`)
  test(`the installer installs the agent, and a new ${basename(shell)} finds it`, { skip: reason }, async () => {
    const home = newHome()
    const [active, file] = [join(home, '.local/bin/kivo'), join(home, startUp)]
    // A login shell reads only this file, which normally loads the other one.
    if (shell === '/bin/bash') writeFileSync(join(home, '.bash_profile'), '. ~/.bashrc\n')
    const { code, output } = await setUp(home, 'install-kivo-cli', { SHELL: shell })
    const kivo = { status: 'installed', version: '1.2.3', target, active }
    assert.equal(output, `${JSON.stringify({ kivo, path: { status: 'added', file } })}\n`)
    assert.equal(code, 0)
    // `PATH` holds just the system folders here, so the shell depends on the changed start-up file
    // to find `kivo`.
    assert.deepEqual(await run(shell, ['-lic', 'kivo --version'], { HOME: home }), {
      code: 0,
      output: 'Kivo CLI 1.2.3\n',
    })
  })
}

test('the installer learns from the exit code what became of each action', { skip }, async () => {
  const home = newHome()
  const active = join(home, '.local/bin/kivo')
  const installed = { status: 'installed', version: '1.2.3', target, active }
  const upgraded = { status: 'installed', version: '1.3.0', target, previous: '1.2.3', active }
  // The rows share one home folder and need this order: with nothing installed an upgrade gives
  // 11, the first install gives 0, the same version again gives 10, and 1.3.0 over 1.2.3 gives 0
  // with `previous`.
  for (const [action, env, code, result] of [
    ['upgrade-kivo-cli', {}, 11, { kivo: { status: 'absent' } }],
    [
      'install-kivo-cli',
      { from: strictApp },
      20,
      {
        kivo: {
          status: 'unavailable',
          reason: 'La copie de Kivo CLI fournie avec Kivo Desktop n’est pas authentique.',
        },
      },
    ],
    ['install-kivo-cli install-kivo-cli', {}, 2, undefined],
    ['explorer-menu-on install-kivo-cli', {}, 2, undefined],
    ['explorer-menu-on', {}, 11, undefined],
    ['install-kivo-cli', { KIVO_NO_MODIFY_PATH: '1', KIVO_INSTALL_DIR: join(home, 'else') }, 0, { kivo: installed }],
    ['install-kivo-cli', {}, 10, { kivo: { status: 'kept', version: '1.2.3', active } }],
    ['upgrade-kivo-cli', { from: nextApp }, 0, { kivo: upgraded }],
  ] as const) {
    const output = result ? `${JSON.stringify(result)}\n` : ''
    assert.deepEqual(await setUp(home, action, env), { code, output }, `${action} ${JSON.stringify(env)}`)
  }
  // Neither `else` nor a start-up file was created, so the folder in `KIVO_INSTALL_DIR` had no
  // effect.
  assert.deepEqual(readdirSync(home), ['.local'])

  const blocked = newHome()
  // A folder stands where the start-up file for `/bin/sh` belongs, so that file can't be written.
  mkdirSync(join(blocked, '.profile'))
  assert.equal((await setUp(blocked, 'install-kivo-cli')).code, 1)
  const full = newHome()
  // A plain file named `.local` prevents the creation of folders below it.
  writeFileSync(join(full, '.local'), '')
  const { code, output } = await setUp(full, 'install-kivo-cli')
  assert.equal(JSON.parse(output).kivo.status, 'failed')
  assert.equal(code, 30)
})

test('the application installs through a process of its own, one install after the other', { skip }, async () => {
  const home = newHome()
  const { code, output } = await run(process.execPath, [RUNTIME, join(import.meta.dirname, 'installKivo/main.ts')], {
    HOME: home,
    PATH: process.env.PATH ?? '',
    SHELL: '/bin/sh',
    STORY_APP: app ?? '',
    STORY_RELEASE: join(app ?? '', '../kivo-cli'),
  })
  const [active, file] = [join(home, '.local/bin/kivo'), join(home, '.profile')]
  // The script prints both results on one line, then the worker's answer to a malformed request.
  const [results, refusal] = output.trim().split('\n')
  assert.deepEqual(JSON.parse(results ?? ''), [
    { kivo: { status: 'installed', version: '1.2.3', target, active }, path: { status: 'added', file } },
    { kivo: { status: 'kept', version: '1.2.3', active } },
  ])
  assert.equal(refusal, '{"kivo":{"status":"failed","reason":"Demande invalide."}}')
  assert.equal(code, 0)
  assert.match(readFileSync(file, 'utf8'), /kivo cli/)
  assert.deepEqual(await run('/bin/sh', ['-lc', 'kivo --version'], { HOME: home }), {
    code: 0,
    output: 'Kivo CLI 1.2.3\n',
  })
})
