/*
 * Runs the launcher's functions against real child processes: the development agent with chosen
 * faults, or one-line Node scripts that stand in for it. Before the first test, the process
 * environment is pointed at a throwaway home, and the launcher reads that environment again at
 * each start, so child processes inherit it. The tests share this home, its data folder and its
 * temporary folder, so what one test leaves there is visible to the next. Pure functions, such as
 * those that list places or filter variables, get their environment as an argument instead.
 */
import assert from 'node:assert/strict'
import { once } from 'node:events'
import { mkdirSync, mkdtempSync, readdirSync, readFileSync, realpathSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { after, test } from 'node:test'
import { LineDecoder } from '../../shared/agent/lines.ts'
import {
  canPinFolder,
  devKivoBin,
  findKivo,
  kivoEnvFor,
  kivoLockUnrestricted,
  kivoLogout,
  kivoPlaces,
  kivoStarts,
  kivoUseWorkspace,
  type LauncherCommand,
  readKivoStatus,
  readKivoVersion,
  runKivo,
  spawnAgent,
  testKivoCommand,
} from './kivoLauncher.ts'

const AGENT = join(import.meta.dirname, '../../../dev/agent/kivo')
/**
 * The real path is needed because a child's `process.cwd()` has its symbolic links resolved, and
 * the protocol test compares that with a folder below this one.
 */
const home = realpathSync(mkdtempSync(join(tmpdir(), 'kivo-launcher-')))
process.env.KIVO_DATA_DIR = join(home, 'data')
process.env.HOME = home
// Set after `home` exists, since `tmpdir()` reads this variable on each call. Short commands run
// in this folder, so it must be created before any of them starts.
process.env.TMPDIR = join(home, 'tmp')
mkdirSync(process.env.TMPDIR)
after(() => rmSync(home, { recursive: true, force: true }))

/** Returns the development agent, with the faults that it must show. */
function kivo(...words: string[]): LauncherCommand {
  return { file: AGENT, args: words.map((word) => `--with=${word}`) }
}

/** Returns a short script in place of the agent. */
function program(script: string): LauncherCommand {
  // The final `--` ends Node's own options. Without it, Node itself would answer an argument such
  // as `--version`, and the script would not see it.
  return { file: process.execPath, args: ['--eval', script, '--'] }
}

/** Returns the processes that run with this test's data folder, whichever process started them. */
function running(): string[] {
  return readdirSync('/proc').filter((pid) => {
    try {
      // Children are recognised by the throwaway path in their inherited environment, so a
      // grandchild whose parent has died is found too.
      return /^\d+$/.test(pid) && pid !== String(process.pid) && readFileSync(`/proc/${pid}/environ`).includes(home)
    } catch {
      // A process may end between the listing and the read, or belong to another user. Neither
      // counts as one of ours.
      return false
    }
  })
}

test('the agent is looked for in its usual places, then along the search path', () => {
  const env = { PATH: '/a:relative::/b', LOCALAPPDATA: '' }
  assert.deepEqual(kivoPlaces(env, 'linux', '/home/me'), [
    '/home/me/.local/bin/kivo',
    '/usr/local/bin/kivo',
    '/opt/homebrew/bin/kivo',
    '/a/kivo',
    '/b/kivo',
  ])
  // The platform is an argument, so Windows rules are checked on any system: `Path` in another
  // case is accepted, the relative `tools` is dropped, and a missing LOCALAPPDATA falls back to
  // the home folder.
  assert.deepEqual(kivoPlaces({ Path: 'C:\\Tools;tools' }, 'win32', 'C:\\Users\\me'), [
    'C:\\Users\\me\\AppData\\Local\\Kivo\\kivo.exe',
    'C:\\Tools\\kivo.exe',
  ])
})

test('only a file counts as an agent', () => {
  const installed = join(home, '.local/bin/kivo')
  mkdirSync(installed, { recursive: true })
  // Compares with this path instead of expecting null, because the computer that runs the test may
  // have an agent in `/usr/local/bin`.
  assert.notEqual(findKivo({})?.file, installed)
  rmSync(installed, { recursive: true })
  writeFileSync(installed, '')
  assert.deepEqual(findKivo({}), { file: installed, args: [] })
})

test('a test can name the agent or take it away, never in an installed build', () => {
  const named = (KIVOAI_KIVO_COMMAND: string) => ({ KIVOAI_DESKTOP_TEST: '1', KIVOAI_KIVO_COMMAND })
  assert.deepEqual(testKivoCommand(named('["node","a"]'), false), { file: 'node', args: ['a'] })
  // Null and undefined differ: null makes `kivoCommand` report no agent, whereas undefined lets it
  // go on to search the disk.
  for (const value of ['none', '[]', '[1]', '"node"', 'node']) assert.equal(testKivoCommand(named(value), false), null)
  assert.equal(testKivoCommand(named('none'), true), undefined)
  assert.equal(testKivoCommand(named(''), false), undefined)
  assert.equal(testKivoCommand({ KIVOAI_KIVO_COMMAND: 'none' }, false), undefined)

  assert.deepEqual(devKivoBin({ KIVOAI_KIVO_BIN: AGENT }, false), { file: AGENT, args: [], inDevelopment: true })
  assert.equal(devKivoBin({ KIVOAI_KIVO_BIN: AGENT }, true), undefined)
  assert.equal(devKivoBin({ KIVOAI_KIVO_BIN: 'dev/agent/kivo' }, false), undefined)
  assert.equal(devKivoBin({ KIVOAI_KIVO_BIN: home }, false), undefined)
})

test('an agent inherits nothing that is meant for the application', () => {
  const always = { NO_COLOR: '1', FORCE_COLOR: '0' }
  const own = {
    Kivoai_Desktop_Debug: '1',
    ELECTRON_RUN_AS_NODE: '1',
    node_options: '-r x',
    KIVO_APP_CONFIRM_KEY: 'k',
    KIVO_UNRESTRICTED: '1',
    OPENCODE_SERVER_PASSWORD: 'p',
    FORCE_COLOR: '3',
  }
  const tests = { XDG_CONFIG_HOME: '/x', KIVO_BASE_URL: 'http://localhost' }
  const passed = { KIVOAI_SITE: 'staging', HOME: '/home/me' }
  assert.deepEqual(kivoEnvFor({ ...own, ...tests, ...passed }, false), { ...tests, ...passed, ...always })
  assert.deepEqual(kivoEnvFor({ ...own, ...tests, ...passed }, true), { ...passed, ...always })
  // The inherited key is dropped, but extras are merged last, so a key given for this start gets
  // through.
  assert.equal(kivoEnvFor(own, true, { KIVO_APP_CONFIRM_KEY: 'new' }).KIVO_APP_CONFIRM_KEY, 'new')
})

test('a short command always comes back, with what it said', async () => {
  const says = "console.log(process.cwd()); console.error('é'); process.exit(3)"
  assert.deepEqual(await runKivo(program(says), [], 5_000), {
    code: 3,
    stdout: `${realpathSync(tmpdir())}\n`,
    stderr: 'é\n',
  })
  // Three ways to fail at the start: a missing file, a folder, and a path below a regular file.
  for (const file of [join(home, 'missing'), home, join(AGENT, 'below')]) {
    const { error, ...rest } = await runKivo({ file, args: [] }, [], 5_000)
    assert.deepEqual(rest, { code: null, stdout: '', stderr: '' })
    assert.match(error ?? '', /ENOENT|EACCES|ENOTDIR/)
  }

  // Writes 1,048,577 bytes, one more than the limit, then stays alive. The null code therefore
  // comes from being killed, and the output is cut to exactly 1,048,576.
  const flood = await runKivo(
    program("process.stdout.write('x'.repeat(1048577)); setInterval(() => {}, 1e3)"),
    [],
    9_000,
  )
  assert.equal(flood.code, null)
  assert.equal(flood.stdout.length, 1_048_576)
})

test('a hung command ends at its limit with all that it started', { skip: process.platform !== 'linux' }, async () => {
  const start = performance.now()
  const { code } = await runKivo(kivo('hang', 'ignore-signals', 'grandchild'), ['--version'], 1_000)
  assert.equal(code, null)
  assert.ok(performance.now() - start < 15_000)
  assert.deepEqual(running(), [])
})

test('what a command leaves behind does not delay its answer', async () => {
  // The grandchild holds the inherited output pipes open for 20 seconds. Waiting for them to close
  // would exceed the 15 seconds allowed below.
  const leaves = `
    const { spawn } = require('node:child_process')
    spawn(process.execPath, ['--eval', 'setTimeout(() => {}, 20_000)'], { stdio: 'inherit' }).unref()
    console.log('Kivo CLI 1.2.3')`
  const start = performance.now()
  assert.equal(await readKivoVersion(program(leaves)), '1.2.3')
  assert.ok(performance.now() - start < 15_000)
})

test('the version and the account are read, whatever the age of the agent', async () => {
  assert.equal(await readKivoVersion(kivo()), '0.7.0')
  assert.equal(await readKivoVersion(program("console.error('Kivo CLI v0.2.9')")), '0.2.9')
  assert.equal(await readKivoVersion(program("console.log('autre chose')")), null)

  const account = { state: 'ready', version: '0.7.0', workspace: 'Atelier · Pro', email: 'camille@kivoai.example' }
  assert.deepEqual(await readKivoStatus(kivo()), {
    ...account,
    access: 'active',
    userId: 'u_camille',
    cliStatus: 'active',
  })
  assert.deepEqual(await readKivoStatus(kivo('words'), '0.7.0'), { ...account, access: 'accès complet' })
  // The agent reported 0.7.0 above, so getting 0.2.0 back shows that a version passed in is used
  // without asking the agent again.
  assert.deepEqual(await readKivoStatus(kivo('words', 'signed-out'), '0.2.0'), {
    state: 'signed-out',
    version: '0.2.0',
  })
  assert.deepEqual(await readKivoStatus(program('process.exit(1)')), { state: 'error' })
})

test('an agent starts even if it is slow or its version can’t be read, but not if it fails', async () => {
  const missing = { file: join(home, 'missing'), args: [] }
  // In order: exit code 0 with unreadable text, still running after the 5-second limit, exit code
  // 1, and no such file. The first two count as started.
  const agents = [program("console.log('autre chose')"), kivo('hang'), program('process.exit(1)'), missing]
  assert.deepEqual(await Promise.all(agents.map(kivoStarts)), [true, true, false, false])
})

test('an old agent can be held to a folder only when a probe shows it', async () => {
  // This program fails at every command, so true shows that a sufficient version is accepted
  // without a probe.
  assert.equal(await canPinFolder(program('process.exit(1)'), '0.3.0'), true)
  assert.equal(await canPinFolder(kivo(), '0.2.9'), false)
  assert.equal(await canPinFolder({ ...kivo(), inDevelopment: true }, '0.2.9'), true)
  // With `words` the agent answers in plain text, not JSON, so the probe finds no support.
  assert.equal(await canPinFolder({ ...kivo('words'), inDevelopment: true }, '0.2.9'), false)
  // The probe's profile folder must be gone. This also requires that earlier tests left nothing in
  // the shared temporary folder.
  assert.deepEqual(readdirSync(tmpdir()), [])
})

test('workspace, lock and sign-out tell whether they took effect', async () => {
  assert.deepEqual(await kivoUseWorkspace(kivo(), 'w1'), { ok: true, message: '' })
  assert.deepEqual(await kivoUseWorkspace(kivo(), 'autre'), {
    ok: false,
    message: 'Le workspace autre n’est pas l’un des vôtres.',
  })
  assert.equal(await kivoLockUnrestricted(kivo()), true)
  // Exit code 0 is not enough: the confirmation line must also carry a number after its keyword.
  assert.equal(await kivoLockUnrestricted(program("console.log('KIVO_UNRESTRICTED_LOCKED')")), false)
  assert.equal(await kivoLogout(kivo()), true)
  assert.equal((await readKivoStatus(kivo())).state, 'signed-out')
  assert.equal(await kivoLogout(program('process.exit(1)')), false)
  // Removes the signed-out state, which outlives the process that wrote it, so that later tests
  // don't inherit it.
  rmSync(join(home, 'data'), { recursive: true })
})

test('protocol mode runs in the folder, knows its key, and ends when its input closes', async () => {
  const folder = join(home, 'project')
  mkdirSync(folder)
  const script = `
    const line = JSON.stringify({ cwd: process.cwd(), key: process.env.KIVO_APP_CONFIRM_KEY, args: process.argv.slice(1) })
    console.log(line)
    process.stdin.resume()`
  const child = spawnAgent(program(script), folder, 'w1', 'the key', true)
  const decoder = new LineDecoder()
  const [chunk] = await once(child.stdout.setEncoding('utf8'), 'data')
  const args = ['acp', '--pin-folder', '--workspace', 'w1', '--allow-unrestricted']
  assert.deepEqual(decoder.push(chunk), [{ cwd: folder, key: 'the key', args }])
  child.stdin.end()
  // Exit code 0 and no signal: the script ended by itself once its input closed, without being
  // killed.
  assert.deepEqual(await once(child, 'close'), [0, null])

  // A program that can't start doesn't make `spawnAgent` throw. The error arrives later as an
  // event, so a caller must listen for it straight away.
  const missing = spawnAgent({ file: join(home, 'missing'), args: [] }, folder)
  const [error] = await once(missing, 'error')
  assert.equal(error.code, 'ENOENT')
})
