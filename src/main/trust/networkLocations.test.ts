/*
 * Checks how `mount` and `net use` output is parsed, and how the mount watcher spaces and repeats
 * its reads. The watcher tests run on a fake clock: `at` sets the time and runs the tasks that are
 * due, while `finish` ends the pending reading with a table or an error. Results land in the mount
 * table that `networkPath.ts` shares between tests.
 */
import assert from 'node:assert/strict'
import { afterEach, test } from 'node:test'
import { knownNetworkMounts, setNetworkMounts } from '../../shared/core/networkPath.ts'
import { mountWatcher, parseNetUse, parseNetworkMounts } from './networkLocations.ts'

// The table outlives a test, so it is emptied before the next one.
afterEach(() => setNetworkMounts({}))

const MOUNTS = `/dev/disk3s1s1 on / (apfs, sealed, local, read-only, journaled)
devfs on /dev (devfs, local, nobrowse)
/dev/disk3s5 on /System/Volumes/Data (apfs, local, journaled, nobrowse)
map auto_home on /System/Volumes/Data/home (autofs, automounted, nobrowse)
//me@server/Team on /Volumes/Team files (smbfs, nodev, nosuid, mounted by me)
sshfs@macfuse0 on /Users/me/remote (macfuse, local, synchronous)\r
/dev/disk5 on /Volumes/USB (Stick) (exfat, local)
nonsense
server:/x on relative (nfs)
`

test('the mount table tells which mounts reach other computers', () => {
  // The `macfuse` line counts although it says `local`, and `auto_home` counts because it doesn't.
  // The last line is dropped because its mount point has no leading slash.
  assert.deepEqual(parseNetworkMounts(MOUNTS), ['/System/Volumes/Data/home', '/Volumes/Team files', '/Users/me/remote'])
})

test('mapped drives are those with a folder of another computer', () => {
  const output = [
    'New connections will be remembered.',
    '',
    'Status       Local     Remote                    Network',
    'OK           Z:        \\\\server\\team             Microsoft Windows Network',
    'Disconnected y:        \\\\server\\other',
    'OK                     \\\\server\\IPC$',
    'OK           Z:        \\\\server\\team',
    'OK           LPT1      \\\\server\\printer',
  ].join('\r\n')
  // `Z` appears twice but is returned once, and `y` becomes a capital. `IPC$` and `LPT1` have no
  // single letter before a colon.
  assert.deepEqual(parseNetUse(output), ['Z', 'Y'])
})

/** Builds a watcher whose reads end when the test says so, on a clock that the test controls. */
function watched() {
  const state = { now: 0, readings: 0, tasks: [] as [number, () => void][], finish: (_table: string | Error) => {} }
  const watcher = mountWatcher({
    volumes: async () => ['USB'],
    table: () => {
      state.readings++
      return new Promise((resolve, reject) => {
        state.finish = (table) => (typeof table === 'string' ? resolve(table) : reject(table))
      })
    },
    now: () => state.now,
    defer: (task, delay) => state.tasks.push([state.now + delay, task]),
  })
  const settle = () => new Promise((resolve) => setImmediate(resolve))
  return {
    state,
    watcher,
    settle,
    async finish(table: string | Error) {
      state.finish(table)
      await settle()
    },
    async at(now: number) {
      state.now = now
      const due = state.tasks.filter(([time]) => time <= now)
      // Due tasks leave the list before they run, so a task deferred by one of them waits for the
      // next `at`.
      state.tasks = state.tasks.filter(([time]) => time > now)
      for (const [, task] of due) task()
      await settle()
    },
  }
}

test('a burst of unknown volumes costs one reading a second, and one more when it came during a reading', async () => {
  const { state, watcher, finish, at } = watched()
  const first = watcher.read()
  // The table is requested after the volumes arrive. Without this step `finish` would still be the
  // empty function, and `first` would never settle.
  await at(0)
  for (let i = 0; i < 20; i++) watcher.request()
  void watcher.read()
  await finish(MOUNTS)
  await first
  assert.deepEqual(knownNetworkMounts().volumes, ['usb'])
  assert.equal(knownNetworkMounts().network[1], '/volumes/team files')
  assert.equal(state.readings, 1)
  await at(999)
  assert.equal(state.readings, 1)
  // The first read started at 0 and its follow-up was requested at 0, so the delay is 0 + 1000 - 0
  // = 1000.
  await at(1000)
  assert.equal(state.readings, 2)
  await finish(MOUNTS)
  await at(9000)
  assert.equal(state.readings, 2)
  for (let i = 0; i < 20; i++) watcher.request()
  await at(9000)
  assert.equal(state.readings, 3)
})

test('a reading that fails leaves the table as it was', async () => {
  const { watcher, finish, at } = watched()
  void watcher.read()
  await at(0)
  await finish(MOUNTS)
  const before = knownNetworkMounts()
  void watcher.read()
  await at(5000)
  // The rejection comes before `setNetworkMounts` is reached, so the old table stays.
  await finish(new Error('timed out'))
  assert.deepEqual(knownNetworkMounts(), before)
})
