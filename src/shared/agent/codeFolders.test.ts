/*
 * Checks how the list of recent folders is kept, labelled and tested for existence. The list tests
 * hand small arrays to pure functions and compare the order that comes back. One check reads a
 * real temporary directory through a counting stat. The last test controls both stat and the
 * clock, and its steps build on the answers and pending calls that earlier steps left in one
 * checker, so their order matters.
 */
import assert from 'node:assert/strict'
import { mkdir, mkdtemp, rm, stat, writeFile } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { test } from 'node:test'
import {
  checkFolders,
  createFolderCheck,
  folderLabel,
  isNetworkFolder,
  recentMenuOrder,
  rememberFolder,
  replaceFolder,
  sameFolder,
} from './codeFolders.ts'

const same = (a: string, b: string) => sameFolder(a, b, 'darwin')
/**
 * The first path gets time 1 and is the oldest, so of /a, /b and /c the first to be pushed out is
 * /a.
 */
const folders = (...paths: string[]) => paths.map((path, at) => ({ path, lastOpened: at + 1 }))
const pathsOf = (list: readonly { path: string }[] | undefined) => list?.map(({ path }) => path).join(' ')

test('a folder opened again keeps its place and its spelling; a new one pushes out the one not opened for longest', () => {
  const list = folders('/a', '/b', '/c')
  assert.deepEqual(rememberFolder(list, '/B', 9, same), [list[0], { path: '/b', lastOpened: 9 }, list[2]])
  assert.equal(pathsOf(rememberFolder(list, '/d', 9, same, 3)), '/d /b /c')
  const reopened = rememberFolder(list, '/a', 9, same)
  assert.equal(pathsOf(rememberFolder(reopened, '/d', 0, same, 3)), '/d /a /c', 'never the one just opened')
  const equal = list.map((folder) => ({ ...folder, lastOpened: 0 }))
  // Two of four entries must go. Only a strictly older time replaces the candidate, so /a goes
  // first, then /b.
  assert.equal(pathsOf(rememberFolder(equal, '/d', 0, same, 2)), '/d /c', 'of equal ones the first')
  assert.equal(pathsOf(recentMenuOrder([...folders('/a', '/b'), ...folders('/c')])), '/b /a /c')
})

test('a folder that moved keeps its rank, and is not listed twice', () => {
  const list = folders('/a', '/b', '/c')
  // The list already has /c, which equals /C here, so that entry is dropped and the new path takes
  // the place of /a. In the next case the old entry itself matches the target and must survive
  // that filter.
  assert.equal(pathsOf(replaceFolder(list, '/A', '/C', 9, same)), '/C /b')
  assert.equal(pathsOf(replaceFolder(list, '/b', '/B', 9, same)), '/a /B /c')
  assert.equal(replaceFolder(list, '/d', '/e', 9, same), undefined)
})

test('folders of one name are told apart by their parents, and no label hides anything', () => {
  const label = (platform: string, path: string, ...others: string[]) =>
    folderLabel(path, folders(path, ...others), platform)
  assert.equal(label('linux', '/a/app', '/b/App'), 'app (a)')
  assert.equal(label('linux', '/app', '/b/app'), 'app')
  assert.equal(label('linux', '/b/app', '/app'), 'app (b)')
  assert.equal(label('win32', 'C:\\work\\app', 'D:\\x\\app'), 'app (work)')
  assert.equal(label('win32', 'C:\\'), 'C:\\')
  assert.equal(label('linux', '/a/ab\u202Ecd'), 'ab⟨U+202E⟩cd')
  // Each hidden character becomes a mark of eight characters, so 60 of them would take 480 without
  // the cut.
  assert.equal(label('linux', `/${'\u200B'.repeat(60)}`).length, 256)
})

test('a folder is on the network when its path or its drive says so', () => {
  // The last argument says yes to every path, so the two false results show that Windows paths are
  // judged by prefix and drive letter alone.
  const onWindows = (path: string) => isNetworkFolder(path, 'win32', new Set(['Z']), () => true)
  assert.deepEqual(['\\\\nas\\a', '/\\nas\\a', '\\??\\C:\\a', 'z:\\a', 'C:\\a', '\\a'].map(onWindows), [
    true,
    true,
    true,
    true,
    false,
    false,
  ])
  assert.equal(
    isNetworkFolder('/a', 'linux', new Set(['/']), () => false),
    false,
  )
})

test('only what is certainly gone is missing, however many folders are asked for', async (t) => {
  const home = await mkdtemp(join(tmpdir(), 'kivo-folders-'))
  t.after(() => rm(home, { recursive: true }))
  await writeFile(join(home, 'file'), '')
  const kept = Array.from({ length: 8 }, (_, at) => join(home, `kept${at}`))
  await Promise.all(kept.map((path) => mkdir(path)))
  let open = 0
  let most = 0
  const check = createFolderCheck({
    network: (path) => path.startsWith('/net/'),
    stat: async (path) => {
      assert.ok(!path.startsWith('/net/'))
      most = Math.max(most, ++open)
      return stat(path).finally(() => open--)
    },
  })
  const states = await checkFolders(check, [
    ...kept,
    '/net/a',
    join(home, 'file'),
    join(home, 'file/in'),
    join(home, 'no'),
  ])
  // The three missing paths differ in cause: a file in the folder's place, a path that leads
  // through a file, and a name that doesn't exist.
  assert.deepEqual(states, [...kept.map(() => 'present'), 'unknown', 'missing', 'missing', 'missing'])
  assert.equal(most, 2)
})

test('a disk that does not answer keeps nobody waiting', async () => {
  // Only now() reads this variable; the limits of 30 and 20 ms run on real timers.
  let time = 0
  const answers = new Map<string, () => void>()
  const asked: string[] = []
  const check = createFolderCheck({
    network: () => false,
    now: () => time,
    timeoutMs: 30,
    stat: (path) => {
      asked.push(path)
      const { promise, resolve } = Promise.withResolvers<{ isDirectory(): boolean }>()
      answers.set(path, () => resolve({ isDirectory: () => false }))
      if (path === '/quick') answers.get(path)?.()
      return promise
    },
  })
  assert.equal(await check.check('/quick'), 'missing')
  time = 4999
  assert.equal(await check.check('/quick'), 'missing')
  assert.deepEqual(asked, ['/quick'])

  // At an age of exactly 5000 ms the first answer has expired. The slow folders take both slots,
  // and after 20 ms the queue is emptied, so /quick isn't asked about again.
  time = 5000
  assert.deepEqual(await checkFolders(check, ['/slow1', '/slow2', '/quick'], 20), ['unknown', 'unknown', 'unknown'])
  assert.equal(check.inFlight(), 2)
  assert.equal(await check.check('/quick'), 'missing', 'the old answer, without a new question')
  assert.equal(await check.check('/other'), 'unknown')
  assert.deepEqual(asked, ['/quick', '/slow1', '/slow2'])

  // This joins the call that began at 5000. Its answer at 5031 took 31 ms, over the limit of 30,
  // so it counts as unknown, but its slot is freed.
  const joined = check.check('/slow1')
  time = 5031
  answers.get('/slow1')?.()
  assert.equal(await joined, 'unknown', 'too late to be believed')
  assert.equal(check.inFlight(), 1)
})
