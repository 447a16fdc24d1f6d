/*
 * Tests the start command from outside, as real processes: with a picture, without a display, and
 * while packages are being installed. The installation test runs a copy of the start script in a
 * folder of its own, where a shell script takes the place of npm. The two sides meet only through
 * files there: `calls` records each run, `busy` exists during one, and `stay` prolongs it.
 */
import assert from 'node:assert/strict'
import { type ChildProcess, spawn, spawnSync } from 'node:child_process'
import { once } from 'node:events'
import { copyFileSync, existsSync, mkdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { test } from 'node:test'
import { newFolder } from '../src/main/core/testFolder.ts'
import { soon } from './soon.ts'

const root = join(import.meta.dirname, '..')

test('the command of the README starts the application, and a picture of it shows the site', () => {
  const picture = join(root, '.test-output', 'start.png')
  mkdirSync(join(root, '.test-output'), { recursive: true })
  // A picture from an earlier run would otherwise pass for a new one.
  rmSync(picture, { force: true })
  const done = spawnSync('npm', ['start', '--', '--screenshot', picture], { cwd: root, encoding: 'utf8' })
  assert.equal(done.status, 0, done.stderr)
  // The signature of a PNG file has these letters after its first byte.
  assert.equal(readFileSync(picture).subarray(1, 4).toString(), 'PNG')
})

test('without a display any browser shows the application, until Ctrl+C', {
  skip: process.platform !== 'linux',
}, async (t) => {
  const env = { ...process.env, DISPLAY: '', WAYLAND_DISPLAY: '', XDG_CONFIG_HOME: newFolder('start') }
  // A terminal sends the signal to all processes of the command.
  const child = spawn('npm', ['start'], { cwd: root, env, detached: true, stdio: ['ignore', 'pipe', 'ignore'] })
  // A process that a signal ended has no exit code, so both fields count.
  const hasEnded = () => child.exitCode !== null || child.signalCode !== null
  // `detached` made the child the leader of a process group, and a negative number addresses that
  // whole group.
  const interrupt = () => hasEnded() || process.kill(-(child.pid ?? 0), 'SIGINT')
  t.after(interrupt)
  let said = ''
  child.stdout.setEncoding('utf8').on('data', (text) => {
    said += text
  })
  const address = () => /http:\S+/.exec(said)?.[0]
  await soon('an address', () => address() !== undefined)
  const answer = await fetch(address() ?? '', { headers: { 'Accept-Language': 'en-GB' } })
  assert.match(await answer.text(), /<title>Kivo Desktop/)
  interrupt()
  await once(child, 'exit')
  await assert.rejects(fetch(address() ?? ''))
})

/**
 * A replacement for npm that only detects another one at work, and cleans up when it is stopped. While the file `stay`
 * exists, it doesn't end.
 */
const NPM = `#!/bin/sh
echo "$*" >> calls
trap 'rmdir busy; exit 1' INT
mkdir busy || { echo together >> calls; exit 1; }
rm -rf node_modules
sleep 1.5
while [ -e stay ]; do sleep 0.1; done
mkdir -p node_modules/esbuild
rmdir busy
`

test('one start installs at a time, whatever became of the one before', {
  skip: process.platform !== 'linux',
}, async (t) => {
  const project = newFolder('installing')
  mkdirSync(join(project, 'scripts'))
  copyFileSync(join(root, 'scripts/run.mjs'), join(project, 'scripts/run.mjs'))
  writeFileSync(join(project, 'package-lock.json'), '{}')
  writeFileSync(join(project, 'hello.mjs'), `console.log('hello')`)
  writeFileSync(join(project, 'npm'), NPM, { mode: 0o755 })
  const begin = () => {
    // The project folder comes first in the path, so its `npm` is found before the real one.
    const env = { ...process.env, PATH: `${project}:${process.env.PATH}` }
    const child = spawn(process.execPath, ['scripts/run.mjs', 'hello.mjs'], { cwd: project, env, stdio: 'ignore' })
    t.after(() => child.kill('SIGKILL'))
    return child
  }
  // A child that has already ended sends no further `exit` event, so its stored code is used
  // first.
  const codeOf = async (child: ChildProcess) => child.exitCode ?? (await once(child, 'exit'))[0]
  const calls = () => readFileSync(join(project, 'calls'), 'utf8').trim().split('\n')

  const both = [begin(), begin()]
  assert.deepEqual(await Promise.all(both.map(codeOf)), [0, 0])
  assert.equal(calls().length, 1)
  const stay = join(project, 'stay')
  /** Resolves while npm is at work. */
  const install = async () => {
    // Without this folder the next start has to install again.
    rmSync(join(project, 'node_modules'), { recursive: true })
    writeFileSync(stay, '')
    const child = begin()
    await soon('an installation', () => existsSync(join(project, 'busy')))
    return child
  }
  for (const signal of ['SIGINT', 'SIGKILL'] as const) {
    // `busy` exists by now, so the signal hits the start in the middle of an installation. The
    // next start must still install and end with 0.
    const stopped = await install()
    stopped.kill(signal)
    rmSync(stay)
    assert.equal(await codeOf(begin()), 0, signal)
  }
  // As on a full disk, the start can no longer say that it installs.
  const silenced = await install()
  rmSync(join(project, '.cache'), { recursive: true })
  rmSync(stay)
  assert.equal(await codeOf(silenced), 0)
  // One call for the pair, two for each of the two signals, and one for the last start. An overlap
  // would have added a line `together`.
  assert.equal(calls().length, 6)
  for (const call of calls()) assert.match(call, /^ci .*--include=dev/)
})
