/*
 * Runs the settings store on real files in temporary folders, through a missing, a damaged and a
 * held settings file, and through failed or interrupted saves. A folder at the path of the
 * settings file stands for a file that another program holds: reading it fails, but not with a
 * `SyntaxError`. Removing it and writing a real file ends that state. Saves are triggered by
 * `flush` or by mocked timers, so no test waits for a real delay of the store.
 */
import assert from 'node:assert/strict'
import { spawnSync } from 'node:child_process'
import fs, {
  existsSync,
  mkdirSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  rmSync,
  statSync,
  writeFileSync,
} from 'node:fs'
import { syncBuiltinESMExports } from 'node:module'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { type TestContext, test } from 'node:test'
import { defaultSettings } from '../../shared/core/settings.ts'
import { initLog } from './log.ts'
import { SettingsStore } from './settingsStore.ts'

/** Creates a data folder with that settings file, and a log that holds only this test's lines. */
function place(t: TestContext, content?: string) {
  const root = mkdtempSync(join(tmpdir(), 'kivo-settings-'))
  t.after(() => rmSync(root, { recursive: true, force: true }))
  // The log lies in `root`, outside `dir`, so a listing of `dir` shows the store's files alone.
  // Without content `dir` doesn't exist yet, and the store has to create it.
  const dir = join(root, 'data')
  const file = join(dir, 'settings.json')
  if (content !== undefined) {
    mkdirSync(dir)
    writeFileSync(file, content)
  }
  // This comes before any store is created, because the constructor may already write a warning.
  initLog(root)
  const logFile = join(root, 'main.log')
  return {
    dir,
    file,
    read: () => JSON.parse(readFileSync(file, 'utf8')),
    warnings: () =>
      existsSync(logFile)
        ? readFileSync(logFile, 'utf8')
            .split('\n')
            .flatMap((line) => / WARN (.*)/.exec(line)?.[1] ?? [])
        : [],
  }
}

test('without a file the defaults hold and nothing is written until something changes', (t) => {
  const { dir, file, warnings } = place(t)
  const store = new SettingsStore(dir)
  assert.deepEqual(store.get(), defaultSettings())
  // Loading creates neither the folder nor the file. The first save does both.
  assert.equal(existsSync(dir), false)
  store.flush()
  assert.equal(readFileSync(file, 'utf8'), `${JSON.stringify(defaultSettings(), null, 2)}\n`)
  assert.deepEqual(warnings(), [])
})

test('the last change decides when all of them are written', (t) => {
  t.mock.timers.enable({ apis: ['setTimeout'] })
  const { dir, file, read } = place(t)
  const store = new SettingsStore(dir)
  const theme = { color: '#101010', mode: 'dark' } as const

  // The next `set` has no delay and restarts the one timer, so the theme is written with `badge`
  // after 1 ms instead of 2000.
  store.set('siteTheme', theme, { delayMs: 2000, quiet: true })
  store.set('badge', false)
  assert.equal(existsSync(file), false)
  t.mock.timers.tick(1)
  assert.deepEqual(read(), { ...defaultSettings(), siteTheme: theme, badge: false })

  // Now the other way round: the later change waits 2000 ms and holds back the earlier one too.
  // The file is removed so that its return shows the moment of the write.
  rmSync(file)
  store.set('badge', true)
  store.set('siteTheme', null, { delayMs: 2000 })
  t.mock.timers.tick(1999)
  assert.equal(existsSync(file), false)
  t.mock.timers.tick(1)
  assert.deepEqual(read(), defaultSettings())

  store.set('badge', false, { delayMs: 500 })
  store.flush()
  rmSync(file)
  t.mock.timers.tick(5000)
  assert.equal(existsSync(file), false, 'writing at once leaves nothing waiting')
})

test('a change made by a listener reaches every listener and the file', (t) => {
  t.mock.timers.enable({ apis: ['setTimeout'] })
  const { dir, read } = place(t)
  const store = new SettingsStore(dir)
  const seen: string[] = []
  const second = ({ badge, closeToTray }: { badge: boolean; closeToTray: boolean }, key: string) => {
    seen.push(`${key} ${badge} ${closeToTray}`)
  }
  // The inner `set` notifies all listeners before the outer loop goes on. `second` therefore hears
  // of `closeToTray` first and of `badge` after it, both times with the record that holds both
  // changes.
  store.onChange((_, key) => {
    if (key === 'badge') store.set('closeToTray', false)
  })
  store.onChange(second)
  // Listeners are kept in a set, so adding the same function again doesn't make it run twice.
  store.onChange(second)
  const before = store.get()
  store.set('badge', false)
  assert.deepEqual(seen, ['closeToTray false false', 'badge false false'])
  store.set('keepAwake', false, { quiet: true })
  assert.equal(seen.length, 2)
  // This value is replaced by the default, as the file shows below, yet the listeners are called.
  store.set('quickShortcut', 'Shift+Q')
  assert.equal(seen.length, 3, 'listeners hear of a refused value too')
  t.mock.timers.tick(1)
  assert.deepEqual(read(), { ...defaultSettings(), badge: false, closeToTray: false, keepAwake: false })
  assert.deepEqual(before, defaultSettings(), 'a record taken earlier stays as it was')
  // The change goes to a nested object, so it throws only if the record is frozen at every depth.
  assert.throws(() => Object.assign(store.get().sitePermissions, { camera: true }), TypeError)
})

test('a file cut off in the middle is kept aside when the defaults take its place', (t) => {
  const cut = JSON.stringify({ ...defaultSettings(), badge: false }, null, 2).slice(0, 300)
  const { dir, file, read, warnings } = place(t, cut)
  const store = new SettingsStore(dir)
  assert.deepEqual(store.get(), defaultSettings())
  // Loading leaves the damaged file in place. The copy is made when the first save replaces it.
  assert.equal(readFileSync(file, 'utf8'), cut)
  store.flush()
  // The second save finds a good file. Copying that one too would overwrite the damaged text that
  // was kept aside.
  store.flush()
  assert.deepEqual(read(), defaultSettings())
  assert.equal(readFileSync(`${file}.unreadable`, 'utf8'), cut)
  assert.deepEqual(readdirSync(dir).sort(), ['settings.json', 'settings.json.unreadable'])
  assert.equal(warnings().length, 1)
  assert.match(warnings()[0] ?? '', /^réglages illisibles, valeurs par défaut SyntaxError: /)

  writeFileSync(file, '')
  new SettingsStore(dir).flush()
  assert.equal(readFileSync(`${file}.unreadable`, 'utf8'), '', 'only the last one is kept')
})

test('a file that another program held at the start keeps what it says, with the changes made since on top', (t) => {
  const { dir, file, read, warnings } = place(t)
  mkdirSync(file, { recursive: true })
  const store = new SettingsStore(dir)
  const told: string[] = []
  store.onChange((_, key) => told.push(key))
  store.set('badge', false)
  rmSync(file, { recursive: true })
  // The file contradicts `badge`, which was set since the start, so the change wins. The other two
  // keys were not touched and come from the file.
  writeFileSync(file, JSON.stringify({ badge: true, keepAwake: false, codeSalt: 'ab'.repeat(16) }))
  store.flush()
  const expected = { ...defaultSettings(), badge: false, keepAwake: false, codeSalt: 'ab'.repeat(16) }
  assert.deepEqual([read(), store.get()], [expected, expected])
  // `badge` was reported by `set` and is not reported again, because reading the file late didn't
  // alter its value.
  assert.deepEqual([...told].sort(), ['badge', 'codeSalt', 'keepAwake'])
  // The one warning comes from the failed read at the start. No copy is kept aside, since the file
  // was never damaged.
  assert.deepEqual([readdirSync(dir), warnings().length], [['settings.json'], 1])
})

test('a folder opened while the file was held joins the recent folders', (t) => {
  const { dir, file, read } = place(t)
  mkdirSync(file, { recursive: true })
  const store = new SettingsStore(dir)
  const folder = (path: string, lastOpened: number) => ({ path, lastOpened })
  store.set('codeFolders', [folder('/work/new', 30), folder('/work/shop', 20)])
  rmSync(file, { recursive: true })
  writeFileSync(file, JSON.stringify({ codeFolders: [folder('/work/site', 2), folder('/work/shop', 1)] }))
  store.flush()
  // The two lists are merged: `/work/site` survives from the file, and `/work/shop` appears once,
  // with the later time 20 instead of 1.
  assert.deepEqual(read().codeFolders, [folder('/work/new', 30), folder('/work/site', 2), folder('/work/shop', 20)])
})

test('a salt that was stored before outlives one made while the file was held', (t) => {
  const [old, made] = ['ab'.repeat(16), 'cd'.repeat(16)]
  for (const [stored, codeSalt] of [
    [{ codeSalt: old }, old],
    [{}, made],
  ] as const) {
    const { dir, file, read } = place(t)
    mkdirSync(file, { recursive: true })
    const store = new SettingsStore(dir)
    store.set('codeSalt', made)
    rmSync(file, { recursive: true })
    writeFileSync(file, JSON.stringify(stored))
    store.flush()
    // A stored salt wins even though `codeSalt` was set since the start. If the file has none, the
    // new one stays.
    assert.equal(read().codeSalt, codeSalt)
  }
})

test('a file that another program holds for a moment is waited for', (t) => {
  const { dir, warnings } = place(t, '{"badge": false}')
  const read = fs.readFileSync
  // Two reads fail and the third succeeds. The counter drops at each attempt, from 2 to -1, so the
  // final -1 proves that there were exactly three.
  let failures = 2
  t.mock.method(fs, 'readFileSync', (...args: Parameters<typeof read>) => {
    // The name is compared first, so that reading other files, such as the log, doesn't use up a
    // failure.
    if (String(args[0]).endsWith('settings.json') && failures-- > 0) throw new Error('EBUSY')
    return read(...args)
  })
  // Named imports of `node:fs` keep the original function until this call. It is needed again
  // after the restore, or later tests would still get the replacement.
  syncBuiltinESMExports()
  t.after(() => {
    t.mock.restoreAll()
    syncBuiltinESMExports()
  })
  assert.deepEqual([new SettingsStore(dir).get().badge, failures, warnings()], [false, -1, []])
})

test('a change is stored although another program holds the former file for a moment', (t) => {
  const { dir, read, warnings } = place(t, '{}')
  const rename = fs.renameSync
  // Renaming fails for the first 50 ms of real time. `flush` is synchronous, so it has to repeat
  // the attempt itself before it returns.
  const heldUntil = performance.now() + 50
  // Electron may forbid its main thread to block.
  t.mock.method(Atomics, 'wait', () => {
    throw new TypeError('Atomics.wait cannot be called in this context')
  })
  t.mock.method(fs, 'renameSync', (from: string, to: string) => {
    if (performance.now() < heldUntil) throw Object.assign(new Error('EPERM'), { code: 'EPERM' })
    rename(from, to)
  })
  syncBuiltinESMExports()
  t.after(() => {
    t.mock.restoreAll()
    syncBuiltinESMExports()
  })
  const store = new SettingsStore(dir)
  store.set('badge', false)
  store.flush()
  assert.deepEqual([read().badge, warnings()], [false, []])
})

test('a file that stays held is not replaced, and read again later', (t) => {
  const { dir, file } = place(t)
  mkdirSync(file, { recursive: true })
  t.mock.timers.enable({ apis: ['setTimeout'] })
  const store = new SettingsStore(dir)
  const restored: string[] = []
  store.onRestored((keys) => restored.push(...keys))
  store.set('closeToTray', false)
  // The change asks for no delay, but after a failed read each save waits at least 1000 ms. At 999
  // ms nothing has been tried yet.
  t.mock.timers.tick(999)
  assert.ok(statSync(file).isDirectory())
  rmSync(file, { recursive: true })
  writeFileSync(file, '{"badge": false}')
  t.mock.timers.tick(1)
  // `closeToTray` is missing from the restored keys because the change made meanwhile kept its
  // value.
  assert.deepEqual([restored, store.get().closeToTray], [['badge'], false])
})

test('a file that can be read is replaced without a copy, whatever it holds', (t) => {
  // Valid JSON is enough to count as readable. The invalid `keepAwake` falls back to its default
  // and the unknown key is dropped, without a warning.
  const { dir, read, warnings } = place(t, '{"badge": false, "keepAwake": "no", "other": 1}')
  new SettingsStore(dir).flush()
  assert.deepEqual(read(), { ...defaultSettings(), badge: false })
  assert.deepEqual(readdirSync(dir), ['settings.json'])
  assert.deepEqual(warnings(), [])
})

test('a folder that cannot be written leaves the settings in memory, and the next change tries again', (t) => {
  const { dir, read, warnings } = place(t)
  const store = new SettingsStore(dir)
  // The store was created before this, so its start succeeded and only saving fails. No retry is
  // scheduled in this case, so the next change has to bring the next attempt.
  writeFileSync(dir, 'a file stands where the folder should be')
  store.set('badge', false)
  store.flush()
  assert.equal(store.get().badge, false)
  assert.match(warnings().join(), /^réglages non enregistrés Error: E/)
  rmSync(dir)
  store.set('closeToTray', false)
  store.flush()
  // Each save writes the whole record, so the change that failed before is stored along with the
  // new one.
  assert.deepEqual(read(), { ...defaultSettings(), badge: false, closeToTray: false })
})

test('a process killed before the new file takes its place leaves the former one whole', (t) => {
  const { dir, read, warnings } = place(t)
  const store = new SettingsStore(dir)
  store.set('badge', false)
  store.flush()
  // The child process kills itself at the point where it would rename the finished temporary file.
  // Only a separate process can be ended like this without ending the test.
  const killed = spawnSync(process.execPath, [
    '--input-type=module',
    '--eval',
    `import fs from 'node:fs'
    import { syncBuiltinESMExports } from 'node:module'
    import { SettingsStore } from ${JSON.stringify(new URL('./settingsStore.ts', import.meta.url).href)}
    fs.renameSync = () => process.kill(process.pid, 'SIGKILL')
    syncBuiltinESMExports()
    const store = new SettingsStore(${JSON.stringify(dir)})
    store.set('closeToTray', false)
    store.flush()`,
  ])
  assert.equal(killed.signal, 'SIGKILL', String(killed.stderr))
  // The temporary file stays behind. The next start reads `settings.json` and ignores it, and the
  // next save leaves no trace of it.
  assert.deepEqual(readdirSync(dir).sort(), ['settings.json', 'settings.json.tmp'])
  const next = new SettingsStore(dir)
  assert.deepEqual(next.get(), { ...defaultSettings(), badge: false })
  next.set('keepAwake', false)
  next.flush()
  assert.deepEqual(read(), { ...defaultSettings(), badge: false, keepAwake: false })
  assert.deepEqual(readdirSync(dir), ['settings.json'])
  assert.deepEqual(warnings(), [])
})
