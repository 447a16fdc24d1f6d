/*
 * Checks the way from a command line to the thing that gets opened: reading the wishes, handing
 * them to the running instance, queueing them until a receiver is set, and passing late ones to
 * the next start. Most cases are tables that name only what differs from an empty set of wishes.
 * The `HandOver` tests collect all deliveries in one array, so they check the order as well as the
 * content.
 */
import assert from 'node:assert/strict'
import { join, resolve } from 'node:path'
import { test } from 'node:test'
import { HandOver, instanceData, nextArguments, readWishes, userDataFolder } from './launch.ts'

const none = { link: undefined, folder: undefined, files: [], task: undefined }

test('a command line says what to open', () => {
  // Switches match in any case. A second folder or task switch cancels the first instead of
  // replacing it, while files add up. A switch never serves as the value of the one before it, and
  // the task is only read when joined by `=`. A link makes everything else count for nothing.
  for (const [args, wishes] of [
    [['--hidden'], {}],
    [['--open-folder', '/work/Shop'], { folder: '/work/Shop' }],
    [['--OPEN-folder=/work/Shop'], { folder: '/work/Shop' }],
    [['--open-folder='], {}],
    [['--open-folder'], {}],
    [['--open-folder', '--hidden'], {}],
    [['--open-folder=/a', '--open-folder', '/b'], {}],
    [['--open-folder=/a', '--open-folder'], {}],
    [['--attach', '/a.pdf', '--Attach=/b.pdf'], { files: ['/a.pdf', '/b.pdf'] }],
    [['--attach', '--attach=/a.pdf'], { files: ['/a.pdf'] }],
    [['--KIVOAI-task=QUICK'], { task: 'quick' }],
    [['--kivoai-task', 'quick'], {}],
    [['--kivoai-task=quick', '--kivoai-task=quick'], {}],
    [['--open-folder', '/a', ' KivoAI://new ', '--attach=/b', '--kivoai-task=quick'], { link: 'KivoAI://new' }],
  ] as const) {
    assert.deepEqual(readWishes(['/opt/kivo', ...args]), { ...none, ...wishes }, args.join(' '))
  }
  const many = Array.from({ length: 14 }, (_, index) => `--attach=/${index}`)
  assert.equal(readWishes(many).files.length, 11)
})

test('a further launch hands over what it was asked for, and nothing when it was asked for nothing', () => {
  assert.equal(instanceData(none), undefined)
  assert.deepEqual(instanceData({ ...none, folder: '/a', files: ['/b'], task: 'quick' }), {
    openFolder: '/a',
    attach: ['/b'],
    task: 'quick',
  })
})

/** Records everything that arrives, in order. */
function received(handOver: HandOver): string[] {
  // Setting a receiver delivers its queue at once, so the order of these calls is the order in
  // which waiting items show up in `seen`.
  const seen: string[] = []
  handOver.receiveLinks((link) => seen.push(`link ${link}`))
  handOver.receiveFolders((folder) => seen.push(`folder ${folder}`))
  handOver.receiveFiles((paths) => seen.push(`files ${paths.join(' ')}`))
  handOver.receiveTasks((task) => seen.push(`task ${task}`))
  handOver.showMain = () => seen.push('main window')
  return seen
}

test('a further launch does one thing, and its record counts more than its arguments', () => {
  // The record replaces the arguments separately for each kind, and only then is one kind chosen.
  // That is why a task in the record beats a folder in the arguments. Unusable values fall back to
  // the arguments: a task in the wrong case, a folder path of 4097 characters, or a record that is
  // an array.
  for (const [argv, data, expected] of [
    [['kivoai://new', '/a'], { attach: ['/a'], task: 'quick' }, 'link kivoai://new'],
    // Electron moves arguments: here the switch lost its file to another switch.
    [['--attach', '--other', '/a'], { attach: ['/a', '', 7, '/b'], openFolder: '/c' }, 'files /a /b'],
    [['--attach=/a'], null, 'files /a'],
    [['--open-folder=/a'], { task: 'quick' }, 'task quick'],
    [['--kivoai-task=quick'], { task: 'Quick', openFolder: '/c' }, 'task quick'],
    [['--open-folder=/a'], { openFolder: '/b' }, 'folder /b'],
    [['--open-folder=/a'], { openFolder: 'x'.repeat(4097) }, 'folder /a'],
    [['--open-folder=/a'], [{ openFolder: '/b' }], 'folder /a'],
    [['--hidden'], undefined, 'main window'],
  ] as const) {
    const handOver = new HandOver(none)
    const seen = received(handOver)
    handOver.secondLaunch(argv, data)
    assert.deepEqual(seen, [expected])
  }
})

test('what arrives before its receiver waits, in a fixed order and within limits', () => {
  const handOver = new HandOver({ link: undefined, folder: '/own', files: ['/1', '/2', '/3'], task: undefined })
  // Brings nothing to open while `showMain` is still unset, so it leaves no trace in the queues.
  handOver.secondLaunch([], undefined)
  handOver.onLink('kivoai://c/a')
  // The queue holds five folders, so `/6` is dropped. The process's own folder doesn't count
  // towards that limit.
  for (let index = 1; index <= 6; index++) handOver.onOpenFolder(`/${index}`)
  handOver.onAttach(['/a', '/b'])
  // Two of the 11 places are taken by `/a` and `/b`, so nine of these fit, `c` to `k`. The three
  // files of the process itself come on top, which makes 14.
  handOver.onAttach('cdefghijklm'.split(''))
  handOver.onTask('quick')
  const seen = received(handOver)
  assert.deepEqual(seen, [
    'link kivoai://c/a',
    ...['own', '1', '2', '3', '4', '5'].map((name) => `folder /${name}`),
    'files /1 /2 /3 /a /b c d e f g h i j k',
    'task quick',
  ])
  // Empties the array that the receivers still write to, so that only direct deliveries are seen
  // from here on.
  seen.length = 0
  handOver.onAttach([])
  handOver.onOpenFolder('/later')
  assert.deepEqual(seen, ['folder /later'])
})

test('links that came before the start are handled before its own', () => {
  const handOver = new HandOver({ ...none, link: 'kivoai://new' })
  handOver.onLink('kivoai://c/a')
  // Unlike a folder or files, the process's own link comes after those that waited.
  assert.deepEqual(received(handOver), ['link kivoai://c/a', 'link kivoai://new'])
})

test('what comes while the application ends goes to its next start, which asks for nothing else', () => {
  const handOver = new HandOver({ ...none, link: 'kivoai://new' })
  // Delivers the process's own link now. Otherwise it would still wait, because `leaveToNextStart`
  // swaps the receivers without emptying any queue.
  received(handOver)
  const starts: string[] = []
  const argv = ['/opt/kivo', '--hidden', '--No-Sandbox', '--open-folder', '/old', '--attach=/old.pdf', 'kivoai://new']
  handOver.leaveToNextStart((wanted) => starts.push(nextArguments(argv, true, wanted).join(' ')))
  handOver.secondLaunch(['kivoai://c/a'], undefined)
  handOver.secondLaunch([], { openFolder: '/a b' })
  handOver.secondLaunch([], { task: 'quick' })
  handOver.onAttach(['/1', '/2'])
  handOver.secondLaunch([], undefined)
  const expected = ['kivoai://c/a', '--open-folder=/a b', '--kivoai-task=quick', '--attach=/1 --attach=/2']
  // Only `--No-Sandbox` is kept from the old arguments, with its spelling unchanged. `/old` and
  // the old link go because they don't begin with `--`. The last start comes from `showMain` and
  // has nothing to open.
  assert.deepEqual(starts, [...expected.map((wanted) => `--No-Sandbox ${wanted}`), '--No-Sandbox'])
  // A build that isn't installed keeps its second argument, here `/work/kivo`, in front of what is
  // wanted.
  assert.deepEqual(nextArguments(['electron', '/work/kivo', '/old'], false, ['/new']), ['/work/kivo', '/new'])
})

test('the state of a development build lies apart, and a chosen folder wins in every build', () => {
  assert.equal(userDataFolder({}, '/data', true), join('/data', 'Kivo Desktop'))
  assert.equal(userDataFolder({ KIVOAI_DESKTOP_USER_DATA: '' }, '/data', false), '/data/Kivo Desktop (développement)')
  // A relative folder is resolved against the working directory, not against `/data`.
  assert.equal(userDataFolder({ KIVOAI_DESKTOP_USER_DATA: 'mine' }, '/data', true), resolve('mine'))
})
