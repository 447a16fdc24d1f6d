/*
 * Follows the automatic update of the agent through its decisions, its saved state and its lock.
 * `home` builds a separate folder with a pretend agent, whose version, settings and update results
 * a test changes between checks. Each check then reads the state file that the one before it
 * wrote, so the order of the calls within a test matters. The clock stands still unless a test
 * moves it, which makes the waiting times exact.
 */
import assert from 'node:assert/strict'
import { spawnSync } from 'node:child_process'
import { existsSync, mkdirSync, readFileSync, utimesSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { afterEach, beforeEach, mock, test } from 'node:test'
import { newFolder } from '../core/testFolder.ts'
import { KivoCliAutoUpdate, type KivoCliAutoUpdateDeps, takeKivoUpdateLock } from './kivoCliAuto.ts'
import { kivoLayout } from './kivoCliAutoPlan.ts'
import type { InstallOutcome } from './kivoInstall.ts'

const HOUR = 3_600_000
const DAY = 24 * HOUR
/**
 * Holds the reason on Windows and false elsewhere, which lets the test run.
 */
const skip = process.platform === 'win32' && 'the places of these tests are those of the other systems'

// Only `Date` is replaced. File times stay real, so a new lock can look slightly younger than now
// and still counts as held.
beforeEach(() => mock.timers.enable({ apis: ['Date'], now: Date.now() }))
afterEach(() => mock.timers.reset())

/** Creates a home folder with an agent where its installer puts it. */
function home(version: string) {
  const folder = newFolder('auto')
  const env: Record<string, string> = { HOME: folder }
  const layout = kivoLayout(env, process.platform, folder)
  const write = (file: string, text: string) => {
    mkdirSync(join(file, '..'), { recursive: true })
    writeFileSync(file, text)
  }
  // An empty file is enough, because the version comes from `agent` and only the place of the file
  // decides whether the agent is managed.
  write(layout.active, '')
  // `started` counts how often the version was asked for, which in real use means starting the
  // agent.
  const agent = { version, file: layout.active, bundled: null as string | null, started: 0 }
  const world = { enabled: true, update: 0 as number | null, next: version }
  let outcome: InstallOutcome = { status: 'failed', reason: 'disque plein' }
  const told: string[] = []
  const stateFile = join(folder, 'kivo-cli-update.json')
  const deps: KivoCliAutoUpdateDeps = {
    enabled: () => world.enabled,
    kivoCommand: () => ({ file: agent.file, args: [] }),
    kivoEnv: () => env,
    readKivoVersion: async () => {
      agent.started++
      return agent.version
    },
    installQueue: { bundledKivoVersion: () => agent.bundled },
    onboarding: {
      upgradeKivoFromBundle: async () => {
        if (outcome.status === 'installed') agent.version = outcome.version
        return outcome
      },
    },
    kivoUpdate: async () => {
      agent.version = world.next
      return { code: world.update, stdout: '', stderr: '' }
    },
    onUpdated: (newer) => told.push(newer),
    stateFile,
    appVersion: '1',
  }
  const state = () => (existsSync(stateFile) ? JSON.parse(readFileSync(stateFile, 'utf8')) : undefined)
  const installs = (given: InstallOutcome) => {
    outcome = given
  }
  const auto = new KivoCliAutoUpdate(deps)
  return { ...{ agent, auto, deps, env, folder, installs, layout, state, told, world, write } }
}

test('the agent updates itself once a day, and sooner after a failure', { skip }, async () => {
  const { agent, auto, state, told, world } = home('0.7.0')
  world.next = '0.8.0'
  assert.deepEqual(await auto.check('démarrage'), { do: 'update' })
  assert.deepEqual([told, state().nextAt - Date.now()], [['0.8.0'], DAY])
  mock.timers.tick(HOUR)
  assert.deepEqual(await auto.check('jour'), { do: 'skip', reason: 'notYet' })
  // This is 25 hours after the first check, one hour past `nextAt`, so the update is due again.
  mock.timers.tick(DAY)
  world.update = null
  const [one, two] = await Promise.all([auto.check('jour'), auto.check('réglage')])
  // Both calls got the decision object of one shared check, so the failure is also recorded only
  // once.
  assert.equal(one, two)
  assert.deepEqual([told.length, state().nextAt - Date.now(), agent.version], [1, HOUR, '0.8.0'])
  // The clock was a year ahead until here.
  mock.timers.setTime(Date.now() - 365 * DAY)
  // The saved `nextAt` now lies more than a year ahead, and the check must run all the same
  // instead of waiting for it.
  assert.deepEqual(await auto.check('jour'), { do: 'update' })
})

test('the shipped copy is installed where it is newer, and rests after a failure', { skip }, async () => {
  const { agent, auto, installs, state, told } = home('0.7.0')
  await auto.check('démarrage')
  agent.bundled = '0.9.0'
  // The hourly check leaves the shipped copy alone; only the other reasons, such as the start,
  // count as a moment to install it.
  assert.equal((await auto.check('jour'))?.do, 'skip')
  assert.deepEqual(await auto.check('démarrage'), { do: 'copy', from: '0.7.0', to: '0.9.0' })
  const { nextAt, copyFailed } = state()
  // `nextAt` keeps its full day because the daily check was not due. Only the failed copy is
  // added, with a rest of its own.
  assert.deepEqual([nextAt - Date.now(), copyFailed], [DAY, { version: '0.9.0', retryAt: Date.now() + DAY }])
  assert.deepEqual(await auto.check('démarrage'), { do: 'skip', reason: 'notYet' })

  // The rest belongs to version 0.9.0, so another version is tried at once.
  agent.bundled = '0.9.1'
  installs({ status: 'installed', version: '0.9.1', target: 't', active: 'a', previous: '0.7.0' })
  assert.equal((await auto.check('démarrage'))?.do, 'copy')
  assert.deepEqual([told, state().copyFailed], [['0.9.1'], undefined])
})

test('an agent is left alone where somebody said so, or where it is somebody else’s', { skip }, async () => {
  const cases: [string, (at: ReturnType<typeof home>) => void][] = [
    ['setting', ({ world }) => Object.assign(world, { enabled: false })],
    ['env', ({ env }) => Object.assign(env, { KIVO_DISABLE_AUTOUPDATE: '1' })],
    ['ci', ({ env }) => Object.assign(env, { CI: 'true' })],
    ['apiKey', ({ env }) => Object.assign(env, { KIVO_API_KEY: 'k' })],
    ['kivoSetting', ({ layout, write }) => write(layout.settings, '{"updates":{"auto":false}}')],
    ['copy', ({ agent, folder }) => Object.assign(agent, { file: join(folder, 'bin/kivo') })],
  ]
  for (const [reason, change] of cases) {
    const at = home('0.7.0')
    change(at)
    assert.deepEqual(await at.auto.check('démarrage'), { do: 'skip', reason })
    // The skip is decided before the agent would be started, and it leaves no state file behind.
    assert.deepEqual([at.agent.started, at.state()], [0, undefined], reason)
  }
  const beta = home('0.7.0')
  beta.agent.bundled = '0.9.0'
  // With the beta channel on record, the newer shipped copy is passed over and the agent's own
  // update runs.
  beta.write(beta.layout.record, '{"channel":"beta"}')
  assert.deepEqual(await beta.auto.check('démarrage'), { do: 'update' })
})

test('two programs never update the agent at once, and a crash does not stop updates for ever', { skip }, async () => {
  const { agent, auto, folder, installs, layout, state } = home('0.7.0')
  const stateFolder = join(layout.record, '..')
  const release = takeKivoUpdateLock(stateFolder)
  assert.ok(release)
  // The lock is a file that must not exist yet, so even the same process cannot take it twice.
  assert.equal(takeKivoUpdateLock(stateFolder), undefined)
  assert.deepEqual(await auto.check('démarrage'), { do: 'skip', reason: 'locked' })
  assert.equal(state().nextAt - Date.now(), HOUR)

  const old = new Date(Date.now() - 20 * 60_000)
  // A lock this old counts as left behind by a crash, so the next check removes it and takes its
  // own.
  utimesSync(join(stateFolder, 'update.lock'), old, old)
  agent.bundled = '0.9.0'
  installs({ status: 'kept', version: '0.9.0', active: 'a' })
  assert.equal((await auto.check('démarrage'))?.do, 'copy')
  assert.equal(existsSync(join(stateFolder, 'update.lock')), false)
  assert.ok(folder)
})

test('an application that quits during an installation does not keep the lock', () => {
  const folder = newFolder('lock')
  // The lock is released by a listener for the end of the process, so a separate process has to
  // end for this to be seen.
  const { status, stdout, stderr } = spawnSync(
    process.execPath,
    [
      '--input-type=module',
      '--eval',
      `import { existsSync } from 'node:fs'
      import { takeKivoUpdateLock } from ${JSON.stringify(new URL('./kivoCliAuto.ts', import.meta.url).href)}
      takeKivoUpdateLock(${JSON.stringify(folder)})
      console.log(existsSync(${JSON.stringify(join(folder, 'update.lock'))}))
      process.exit()`,
    ],
    { encoding: 'utf8' },
  )
  // The printed `true` proves that the lock was there before the exit; otherwise its absence
  // afterwards would prove nothing.
  assert.deepEqual([status, stdout], [0, 'true\n'], stderr)
  assert.equal(existsSync(join(folder, 'update.lock')), false)
})
