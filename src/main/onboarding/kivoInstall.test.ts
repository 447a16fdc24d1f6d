/*
 * The tests install small signed releases, mostly shell scripts in place of the real program, into
 * temporary homes and then look at the files left behind. Most go through one helper that always
 * uses the Linux folder layout, even when the platform is Windows, so the steps for Windows can
 * run here as well. Faults are provoked by replacing functions of the file system for a while, and
 * the version that the active agent reports shows whether it survived. Whoever replaces those
 * functions must restore them before the next ordinary install.
 */
import assert from 'node:assert/strict'
import { spawnSync } from 'node:child_process'
import fs, {
  chmodSync,
  existsSync,
  lstatSync,
  mkdirSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  readlinkSync,
  rmSync,
  statSync,
  writeFileSync,
} from 'node:fs'
import { syncBuiltinESMExports } from 'node:module'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { after, type TestContext, test } from 'node:test'
import { parseVersion } from '../../shared/agent/kivoFacts.ts'
import { agentScript, makeRelease, newSigner, writeRelease } from './fixture.ts'
import { binaryVersion, type InstallOptions, installKivoCli, kivoPaths, quietEnv } from './kivoInstall.ts'

const root = mkdtempSync(join(tmpdir(), 'kivo-install-'))
after(() => rmSync(root, { recursive: true, force: true }))

const signer = newSigner()
const keys = [signer.pem]
const newHome = () => mkdtempSync(join(root, 'home-'))
const newRelease = (...release: Parameters<typeof makeRelease>) =>
  writeRelease(mkdtempSync(join(root, 'release-')), makeRelease(...release))
/**
 * Several tests share these two folders, so none may change them; the test that damages a release
 * writes its own.
 */
const [older, newer] = [newRelease(signer, '1.0.0'), newRelease(signer, '1.1.0')]

/**
 * The paths stay those of Linux whatever platform `change` names, so the active file is `kivo`
 * even in the Windows tests.
 */
function install(home: string, bundleDir: string, change: Partial<InstallOptions> = {}) {
  const paths = kivoPaths('linux', {}, home)
  return installKivoCli({ bundleDir, keys, paths, mode: 'install', platform: 'linux', arch: 'x64', ...change })
}

test('the agent lies in the usual places, and elsewhere only for a developer', () => {
  // Without the fourth argument, the first three variables have no effect. LOCALAPPDATA counts on
  // Windows in any case.
  const env = { KIVO_INSTALL_DIR: '/bin2', KIVO_DATA_DIR: '/data2', XDG_DATA_HOME: '/xdg', LOCALAPPDATA: 'L:\\' }
  assert.deepEqual(kivoPaths('linux', env, '/home/me'), {
    bin: '/home/me/.local/bin',
    active: '/home/me/.local/bin/kivo',
    versions: '/home/me/.local/share/kivo/versions',
    state: '/home/me/.local/share/kivo/cli',
    exe: 'kivo',
  })
  assert.deepEqual(kivoPaths('darwin', env, '/home/me', true), {
    bin: '/bin2',
    active: '/bin2/kivo',
    versions: '/xdg/kivo/versions',
    state: '/data2',
    exe: 'kivo',
  })
  assert.deepEqual(kivoPaths('win32', env, 'C:\\Users\\me'), {
    bin: 'L:\\Kivo',
    active: 'L:\\Kivo\\kivo.exe',
    versions: 'L:\\Kivo\\versions',
    state: 'C:\\Users\\me\\.local\\share\\kivo\\cli',
    exe: 'kivo.exe',
  })
  // An empty variable counts as unset, and without LOCALAPPDATA the folder is derived from the
  // home.
  assert.equal(kivoPaths('win32', { KIVO_INSTALL_DIR: '' }, 'C:\\me', true).bin, 'C:\\me\\AppData\\Local\\Kivo')
})

test('a release is installed once, replaces an older one, and never a newer one', () => {
  const home = newHome()
  const { active, bin, state, versions } = kivoPaths('linux', {}, home)
  // An upgrade doesn't install an agent where there is none.
  assert.deepEqual(install(home, older, { mode: 'upgrade' }), { status: 'absent' })
  assert.deepEqual(install(home, older), { status: 'installed', version: '1.0.0', target: 'linux-x64', active })
  // The next install must clear away the first three names, while `kivo-else` has to stay.
  for (const name of ['.kivo.new-1-2', 'kivo.exe.old-1-2', 'kivo-agent', 'kivo-else'])
    writeFileSync(join(bin, name), '')

  // The version is there already, but its file is not executable.
  mkdirSync(join(versions, '1.1.0'))
  writeFileSync(join(versions, '1.1.0/kivo'), agentScript('1.1.0'))
  // The same inode after the upgrade proves that the existing file was made executable and used,
  // not written again.
  const unchanged = statSync(join(versions, '1.1.0/kivo')).ino
  const upgrade = { status: 'installed', version: '1.1.0', target: 'linux-x64', previous: '1.0.0', active }
  assert.deepEqual(install(home, newer, { mode: 'upgrade', now: () => 7 }), upgrade)
  assert.equal(readlinkSync(active), join(versions, '1.1.0/kivo'))
  // `statSync` follows the link, so this compares the program itself.
  assert.equal(statSync(active).ino, unchanged)
  assert.equal(binaryVersion(active, process.env), '1.1.0')
  assert.deepEqual(readdirSync(bin).sort(), ['kivo', 'kivo-else'])
  assert.deepEqual(readdirSync(versions).sort(), ['1.0.0', '1.1.0'])

  // Only the owner may enter the state folder.
  assert.equal(statSync(state).mode & 0o777, 0o700)
  assert.equal(readFileSync(join(state, 'channel'), 'utf8'), 'public')
  // The text is compared as a whole, so the order of the keys and the line feed at the end count
  // too. The 7 comes from the clock passed in above.
  assert.equal(
    readFileSync(join(state, 'install.json'), 'utf8'),
    '{"version":"1.1.0","previous":"1.0.0","channel":"latest","target":"linux-x64","activatedAt":7}\n',
  )
  const kept = { status: 'kept', version: '1.1.0', active }
  // The installed version is kept even if the release has no build for this computer.
  for (const mode of ['install', 'upgrade'] as const)
    assert.deepEqual(install(home, older, { mode, arch: 'arm64' }), kept)
})

test('an install leaves alone what another is putting in place at the same time', () => {
  const home = newHome()
  const { bin } = kivoPaths('linux', {}, home)
  mkdirSync(bin, { recursive: true })
  // The names hold a time in milliseconds and then a process id. These two belong to another
  // process and are at most a minute old, so they may still be in use.
  const others = [`.kivo.new-${Date.now()}-1`, `kivo.exe.old-${Date.now() - 60_000}-1`]
  // These may go: one is an hour old, one bears this process's own id, and one has no time that
  // could be read.
  const left = [`kivo.exe.old-${Date.now() - 3_600_000}-1`, `kivo.exe.new-${Date.now()}-${process.pid}`, 'kivo.old-x']
  for (const name of [...others, ...left]) writeFileSync(join(bin, name), '')
  assert.equal(install(home, older).status, 'installed')
  assert.deepEqual(readdirSync(bin).sort(), [...others, 'kivo'].sort())
})

test('an install removes the program that a killed one had half written', () => {
  const home = newHome()
  const { versions } = kivoPaths('linux', {}, home)
  const options = { bundleDir: older, keys, paths: kivoPaths('linux', {}, home), mode: 'install', arch: 'x64' }
  // The child kills itself at its first rename, when the program is written under its temporary
  // name but hasn't got its final one. Syncing the exports makes the replaced function reach
  // modules that import it by name.
  const killed = spawnSync(process.execPath, [
    '--input-type=module',
    '--eval',
    `import fs from 'node:fs'
    import { syncBuiltinESMExports } from 'node:module'
    import { installKivoCli } from ${JSON.stringify(new URL('./kivoInstall.ts', import.meta.url).href)}
    fs.renameSync = () => process.kill(process.pid, 'SIGKILL')
    syncBuiltinESMExports()
    installKivoCli({ ...${JSON.stringify(options)}, platform: 'linux' })`,
  ])
  assert.equal(killed.signal, 'SIGKILL', String(killed.stderr))
  // The temporary name ends with the id of the process that wrote it.
  assert.deepEqual(readdirSync(join(versions, '1.0.0')), [`kivo.part-${killed.pid}`])
  // Another installation still writes this one.
  const other = `kivo.part-${process.ppid}`
  // The parent of this process is still running, unlike the killed child, and that is what tells
  // the two files apart.
  writeFileSync(join(versions, '1.0.0', other), '')
  // This installs 1.1.0, yet the folder of 1.0.0 is cleaned as well.
  assert.equal(install(home, newer).status, 'installed')
  assert.deepEqual(readdirSync(join(versions, '1.0.0')), [other])
})

test('an agent that does not tell its version is replaced', () => {
  for (const mode of ['install', 'upgrade'] as const) {
    const home = newHome()
    const { active, bin, state } = kivoPaths('linux', {}, home)
    mkdirSync(bin, { recursive: true })
    // A file is there but gives no version, so even an upgrade replaces it instead of reporting
    // `absent`.
    writeFileSync(active, 'no program')
    // The agent works even where its state cannot be written.
    mkdirSync(join(state, '..'), { recursive: true })
    // A plain file where the state folder should be makes every write below it fail.
    writeFileSync(state, '')
    // There is no `previous`, since the replaced file told no version.
    const outcome = { status: 'installed', version: '1.0.0', target: 'linux-x64', active }
    assert.deepEqual(install(home, older, { mode }), outcome)
    assert.ok(lstatSync(active).isSymbolicLink())
  }
})

test('the next build is tried when the best one does not start here', () => {
  // The first build exits with an error at once, so only the second can be used.
  const builds = { 'linux-x64': '#!/bin/sh\nexit 1', 'linux-x64-baseline': agentScript('2.0.0') }
  const home = newHome()
  const outcome = install(home, newRelease(signer, '2.0.0', builds))
  assert.equal(outcome.status === 'installed' && outcome.target, 'linux-x64-baseline')

  const { versions, active } = kivoPaths('linux', {}, home)
  // The second build of 3.0.0 starts but calls itself 3.0.1, which counts as a failure too. The
  // reason names the build that was tried last.
  const dead = newRelease(signer, '3.0.0', { ...builds, 'linux-x64-baseline': agentScript('3.0.1') })
  assert.deepEqual(install(home, dead), {
    status: 'failed',
    reason: 'Kivo CLI 3.0.0 (linux-x64-baseline) ne démarre pas sur cet ordinateur.',
  })
  // The folder of the failed version is removed, and the active agent still points to 2.0.0.
  assert.deepEqual(readdirSync(versions), ['2.0.0'])
  assert.equal(binaryVersion(active, process.env), '2.0.0')
})

test('an agent that is too slow to tell its version is not lost', () => {
  const home = newHome()
  const { active } = kivoPaths('linux', {}, home)
  install(home, newer)
  // With no version to read, the agent looks broken and is installed anew, which fails for the
  // same reason. The failed attempt must not delete the folder of 1.1.0, because the active link
  // leads there.
  assert.equal(install(home, newer, { readVersion: () => null }).status, 'failed')
  assert.equal(binaryVersion(active, process.env), '1.1.0')
})

test('a folder that holds no sound release for this computer says why', () => {
  const home = newHome()
  // The rows follow the checks: no release at all, no key that fits the signature, a signed
  // manifest whose version `1.0` is not valid, and a sound release without a build for this
  // computer.
  for (const [folder, change, reason] of [
    [join(root, 'nowhere'), {}, 'Kivo CLI n’est pas fourni avec cette version de Kivo Desktop.'],
    [older, { keys: [] }, 'La copie de Kivo CLI fournie avec Kivo Desktop n’est pas authentique.'],
    [newRelease(signer, '1.0'), {}, 'La copie de Kivo CLI fournie avec Kivo Desktop est illisible.'],
    [older, { arch: 'arm64' }, 'Kivo CLI n’est pas fourni pour cet ordinateur (linux-arm64).'],
  ] as const) {
    assert.deepEqual(install(home, folder, change), { status: 'unavailable', reason })
  }
  // Not even an empty folder is created before the release has passed these checks.
  assert.deepEqual(readdirSync(home), [])
})

test('one changed byte anywhere in a release leaves the earlier agent alone', () => {
  const home = newHome()
  const { active } = kivoPaths('linux', {}, home)
  install(home, older)
  const release = makeRelease(signer, '1.1.0')
  const folder = writeRelease(join(root, 'changed'), release)
  const [gz = ''] = Object.keys(release.files)
  // Damage to the manifest or its signature rules out the whole release, while a damaged build is
  // noticed only during the installation, hence the different status.
  for (const [name, status] of [
    ['manifest.json', 'unavailable'],
    ['manifest.json.sig', 'unavailable'],
    [gz, 'failed'],
  ] as const) {
    const file = join(folder, name)
    const bytes = readFileSync(file)
    // The last character of the signature's file is a line feed, which doesn't count.
    const length = name.endsWith('.sig') ? bytes.length - 1 : bytes.length
    for (let place = 0; place < length; place++) {
      const changed = Buffer.from(bytes)
      // Flipping the lowest bit always gives a different byte, for example 122 in place of 123.
      changed[place] = (bytes[place] ?? 0) ^ 1
      writeFileSync(file, changed)
      assert.equal(install(home, folder).status, status, `${name}, byte ${place}`)
    }
    // The file is restored before the next one is damaged, so that each failure comes from a
    // single byte.
    writeFileSync(file, bytes)
  }
  assert.equal(binaryVersion(active, process.env), '1.0.0')
  // The restored release installs, so it was the changed bytes that made the others fail.
  assert.equal(install(home, folder).status, 'installed')
})

/** Calls `before` ahead of each function of the file system. It makes the call fail by throwing. */
function watchFiles(t: TestContext, before: (name: string, args: unknown[]) => void): () => void {
  const names = ['readFileSync', 'writeFileSync', 'copyFileSync', 'renameSync', 'mkdirSync', 'symlinkSync'] as const
  const mocks = [...names, 'chmodSync', 'rmSync', 'readdirSync'].map((name) => {
    const original = Reflect.get(fs, name)
    // If `before` throws, the real function is not called, so the failing step leaves nothing on
    // the disk.
    return t.mock.method(fs, name as 'rmSync', (...args: unknown[]) => {
      before(name, args)
      return original(...args)
    })
  })
  // Named imports of `node:fs` see the replacements only after this call, and the originals only
  // after the one below.
  syncBuiltinESMExports()
  return () => {
    for (const { mock } of mocks) mock.restore()
    syncBuiltinESMExports()
  }
}

/**
 * This constant keeps the original function even while the named import is replaced, so reading a
 * version neither counts as a step nor fails.
 */
const { readFileSync: readAnyway } = fs
/** Reads the version from the file's text, because Windows programs cannot run here. */
const readVersion = (file: string) => (existsSync(file) ? parseVersion(readAnyway(file, 'utf8')) : null)

test('an upgrade that fails at any step leaves an agent that works', (t) => {
  // The pauses between attempts end at once, which keeps the many runs short.
  t.mock.method(Atomics, 'wait', () => 'timed-out')
  const builds = (version: string) => ({ 'linux-x64': agentScript(version), 'windows-x64': agentScript(version) })
  const [before, next] = [newRelease(signer, '1.0.0', builds('1.0.0')), newRelease(signer, '1.1.0', builds('1.1.0'))]
  for (const platform of ['linux', 'win32']) {
    let steps = 0
    // Each round lets a later call fail, in a fresh home. The loop ends after the first round with
    // fewer calls than `failing`: if an undisturbed upgrade makes 12 calls, round 13 meets no
    // fault, and 12 >= 13 stops the loop before round 14.
    for (let failing = 1; steps >= failing - 1; failing++) {
      const home = newHome()
      const { active } = kivoPaths('linux', {}, home)
      install(home, before, { platform, readVersion })
      // The count starts after the first installation, so only the calls of the upgrade are
      // numbered.
      steps = 0
      const unwatch = watchFiles(t, (name, args) => {
        steps++
        if (steps === failing) throw new Error(`${name} ${args[0]}`)
      })
      const outcome = install(home, next, { platform, readVersion })
      unwatch()
      // A failed step may or may not stop the upgrade. Either way, the agent in place must be the
      // one that the outcome speaks of.
      const expected = outcome.status === 'installed' ? '1.1.0' : '1.0.0'
      assert.equal(readVersion(active), expected, `${platform}, step ${failing}: ${JSON.stringify(outcome)}`)
    }
    // Guards against a loop that proves nothing because the replaced functions were never called.
    assert.ok(steps > 10, `${steps} steps`)
  }
})

test('Windows keeps its earlier agent while the new one cannot take its name', (t) => {
  const home = newHome()
  const { active, bin } = kivoPaths('linux', {}, home)
  const meanwhile: unknown[] = []
  // Each pause between attempts records which version a person would find at that moment.
  t.mock.method(Atomics, 'wait', () => {
    meanwhile.push(readVersion(active))
    return 'timed-out'
  })
  const release = (version: string) => newRelease(signer, version, { 'windows-x64': agentScript(version) })
  const options = { platform: 'win32', readVersion, now: () => 5 }
  install(home, release('1.0.0'), options)
  const next = release('1.1.0')
  const unwatch = watchFiles(t, (name, [from]) => {
    // Only moving the new program into place fails; the earlier one can still be moved aside and
    // back.
    if (name === 'renameSync' && String(from).includes('.new-'))
      throw Object.assign(new Error('EPERM'), { code: 'EPERM' })
  })
  const outcome = install(home, next, options)
  unwatch()
  assert.deepEqual(outcome, { status: 'failed', reason: 'Kivo CLI n’a pas pu être mis en place : EPERM' })
  assert.equal(readVersion(active), '1.0.0')
  // The earlier agent was in its place during all four pauses, not just at the end.
  assert.deepEqual(meanwhile, Array(4).fill('1.0.0'))
  // Neither the new program nor a set-aside old one is left over.
  assert.deepEqual(readdirSync(bin), ['kivo'])

  assert.equal(install(home, next, options).status, 'installed')
  // On Windows the active agent is a file of its own, not a link as on Linux.
  assert.ok(lstatSync(active).isFile())
  assert.deepEqual(readdirSync(bin), ['kivo'])
})

test('Windows gets its agent although a virus scanner holds every new program for a moment', (t) => {
  const home = newHome()
  t.mock.method(Atomics, 'wait', () => 'timed-out')
  const release = newRelease(signer, '1.0.0', { 'windows-x64': agentScript('1.0.0') })
  const held = new Map<unknown, number>()
  const unwatch = watchFiles(t, (name, [from]) => {
    // Every watched call with the same first argument counts, not just renames. A path that was
    // written once before has its renames refused at counts 1 and 2 and allowed at 3.
    const times = held.get(from) ?? 0
    held.set(from, times + 1)
    if (name === 'renameSync' && times < 3) throw Object.assign(new Error('EPERM'), { code: 'EPERM' })
  })
  const outcome = install(home, release, { platform: 'win32', readVersion })
  unwatch()
  assert.equal(outcome.status, 'installed', JSON.stringify(outcome))
  assert.equal(readVersion(kivoPaths('linux', {}, home).active), '1.0.0')
})

test('a program is asked for its version alone', () => {
  // The bad NODE_OPTIONS is there to show that it doesn't reach the program.
  const ask = (script: string) => {
    const file = join(mkdtempSync(join(root, 'program-')), 'kivo')
    writeFileSync(file, `#!/bin/sh\n${script}\n`)
    chmodSync(file, 0o755)
    return binaryVersion(file, { ...process.env, NODE_OPTIONS: '--bad' })
  }
  // The script answers only if it gets exactly one argument and no NODE_OPTIONS. The `v` before
  // the number is not part of the result.
  assert.equal(ask('[ $# = 1 ] && [ -z "$NODE_OPTIONS" ] && echo "Kivo CLI v1.2.3" "$1"'), '1.2.3')
  // Text on the error output counts only when the program also fails, as the next case shows.
  assert.equal(ask('echo "Kivo CLI 1.2.3" >&2'), null)
  assert.equal(ask('echo "Kivo CLI 1.2.3" >&2; exit 1'), '1.2.3')
  // A missing program gives null instead of an error.
  assert.equal(binaryVersion(join(root, 'nowhere'), {}), null)
  // The first three names are dropped whatever their case, while `KIVO_X` stays. The last three
  // entries are added to keep the program from updating itself or colouring its output.
  assert.deepEqual(quietEnv({ electron_x: '1', KivoAI_KEY: '1', node_options: '1', PATH: '/bin', KIVO_X: '1' }), {
    PATH: '/bin',
    KIVO_X: '1',
    KIVO_DISABLE_AUTOUPDATE: '1',
    NO_COLOR: '1',
    FORCE_COLOR: '0',
  })
})
