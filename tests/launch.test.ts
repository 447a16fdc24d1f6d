/*
 * Tests how the application starts and what a further launch does to one that already runs.
 * Command lines and links are checked with startNotes, whose small application writes each thing
 * it receives to its log, while the remaining tests start the full application through startKivo,
 * two of them with a main file of their own. They cover hidden starts, settings that cannot be
 * read yet, a missing sandbox and data folders that cannot be created. Results are read from the
 * log, the windows, the files and the exit codes.
 */
import assert from 'node:assert/strict'
import { mkdirSync, readFileSync, statSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { type TestContext, test } from 'node:test'
import { start } from '../runtime/control.ts'
import { newFolder } from '../src/main/core/testFolder.ts'
import { startKivo } from './kivo.ts'
import { soon } from './soon.ts'

/** Starts an application that records what is handed over to it. Each read continues where the last one ended. */
async function startNotes(t: TestContext, data: string, args: readonly string[], env: Record<string, string> = {}) {
  const running = await start(t, {
    main: join(import.meta.dirname, 'launch/main.ts'),
    args,
    env: { ...env, KIVOAI_DESKTOP_USER_DATA: data, KIVOAI_DESKTOP_LOG_STDOUT: '1' },
  })
  // Position in the log up to which earlier calls have read.
  let read = 0
  const until = async (last: string) => {
    // The search begins at the last position, so an equal line from before does not count. The
    // line break in the pattern keeps a longer line with the same beginning from matching.
    await soon(`“${last}” is handed over`, () => running.log.includes(`@ ${last}\n`, read))
    const lines = running.log.slice(read).split('\n')
    // Nothing is awaited between taking the text and moving the position, so no output is lost in
    // between.
    read = running.log.length
    return lines.filter((line) => line.startsWith('@ ')).map((line) => line.slice(2))
  }
  return { running, until }
}

test('a further launch hands over what it brings, once, and ends', async (t) => {
  // Neither “new” nor “data” exists yet, so the application has to create both levels.
  const data = join(newFolder('launch'), 'new', 'data')
  const { running, until } = await startNotes(t, data, ['--open-folder', '/own', '--attach=/own.pdf'], { EARLY: '1' })
  // EARLY makes the application receive a link and a file while it is still loading. They are kept
  // until there are receivers, and the early file joins the one from the command line in a single
  // hand-over.
  assert.deepEqual(await until('ready'), ['link kivoai://c/early', 'folder /own', 'files /own.pdf,/early.pdf', 'ready'])
  if (process.platform !== 'win32')
    assert.equal(statSync(data).mode & 0o077, 0, 'nobody else looks into the data folder')
  // Each row gives the arguments and the one line they must lead to. Both spellings of an option
  // work, upper case does too, and files win over a folder given with them.
  for (const [args, told] of [
    [['kivoai://c/throw'], 'link kivoai://c/throw'],
    [['kivoai://c/reject'], 'link kivoai://c/reject'],
    [['--attach', '/a b.pdf', '--attach=/é.pdf', '--open-folder=/x'], 'files /a b.pdf,/é.pdf'],
    [['--open-folder', '/work/Shop'], 'folder /work/Shop'],
    [['--KIVOAI-TASK=quick'], 'task quick'],
    [[], 'main window'],
  ] as const) {
    assert.equal(await running.system.launch(...args), 0)
    // The whole answer must be this one line. Something handed over twice or too late would appear
    // in this read or in the next one.
    assert.deepEqual(await until(told), [told])
  }
  // Both errors were raised by the first two rows. The rows after them show that the application
  // went on.
  assert.match(running.log, /WARN erreur non interceptée Error: thrown by a receiver/)
  assert.match(running.log, /WARN promesse rejetée sans suite Error: rejected by a receiver/)

  // Another data folder makes this an application of its own, although the first one still runs.
  const elsewhere = await startNotes(t, newFolder('launch'), ['--kivoai-task=quick'])
  assert.deepEqual(await elsewhere.until('ready'), ['task quick', 'ready'])
})

test('a start in the background stays there only where an icon brings the window back', async (t) => {
  for (const tray of ['1', '0']) {
    const config = newFolder('hidden')
    const file = join(config, 'Kivo Desktop (développement)', 'settings.json')
    // The application has not run yet, so the folder of its settings must be made first.
    mkdirSync(join(file, '..'))
    writeFileSync(file, '{ "startHidden": true }')
    const main = join(import.meta.dirname, 'recovery', 'main.ts')
    const { kivo } = await startKivo(t, { main, config, args: ['--hidden'], env: { KIVOAI_DESKTOP_TRAY: tray } })
    const isShown = async () => (await kivo.read()).windows.some(({ visible }) => visible)
    await soon('an icon', async () => (await kivo.read()).trays.length === 1)
    // The window is still hidden after 19,000 and may be back after 21,000 in total, so the limit
    // is checked from both sides.
    await kivo.call('pass', 19_000)
    assert.equal(await isShown(), false)
    await kivo.call('pass', 2000)
    // With an icon the window stays away until the icon is clicked. Without one it has to come by
    // itself.
    if (tray === '1') {
      assert.equal(await isShown(), false)
      await kivo.tray('click')
    }
    await soon('the window', isShown)
  }
})

test('settings that another program holds at the start are in force as soon as they can be read', async (t) => {
  const config = newFolder('held')
  const file = join(config, 'Kivo Desktop (développement)', 'settings.json')
  mkdirSync(join(file, '..'))
  const place = { x: 60, y: 50, width: 1000, height: 700 }
  const shop = join(config, 'boutique')
  mkdirSync(shop)
  const folders = { codeFolders: [{ path: shop, lastOpened: 1 }], codeSalt: 'ab'.repeat(16) }
  // These values are recognisable from outside: keys, updates, the place of the window and a
  // folder in the list are each checked below.
  const settings = { quickShortcut: 'Alt+Shift+M', captureShortcut: null, autoUpdate: false, window: place, ...folders }
  writeFileSync(file, JSON.stringify(settings))
  const { kivo } = await startKivo(t, { config, main: join(import.meta.dirname, 'launch', 'heldSettings.ts') })
  await kivo.press({ role: 'link', name: 'Code' })
  await kivo.find({ role: 'button', name: 'Ouvrir un dossier' })
  // As long as the file cannot be read, the stored wish to have no updates is not known, and
  // updates are on.
  assert.equal(await kivo.call('takesUpdates'), true)
  await kivo.call('letGo')
  await soon('the settings are back', async () => Boolean(await kivo.call('hasSettings')))
  assert.equal(await kivo.call('takesUpdates'), false)
  // The window was already open with another place and must have moved to the stored one.
  assert.deepEqual((await kivo.read()).windows[0]?.bounds, place)
  await kivo.find({ role: 'link', name: 'boutique' })
  const works = (keys: string) => kivo.system.shortcut(keys)
  // The usual keys must be given up once the stored ones are known, and null means no keys for a
  // capture.
  assert.deepEqual([await works('Alt+Space'), await works('Ctrl+Shift+Space')], [false, false])
  assert.equal(await works('Alt+Shift+M'), true)
  assert.equal(await kivo.quit(), 0)
  const kept = JSON.parse(readFileSync(file, 'utf8'))
  // Lays the original settings over the saved ones and expects no change. The file may hold more
  // than before, but none of the given values may be lost or altered.
  assert.deepEqual({ ...kept, ...settings, window: { ...place, maximized: false } }, kept)
})

test('a further launch brings the application to the front, or where its link leads', async (t) => {
  const { kivo } = await startKivo(t)
  await kivo.press({ role: 'textbox', name: 'Écrire à Kivo' })
  await kivo.type('Bonjour\n')
  await kivo.find('Vous avez écrit « Bonjour »')
  await kivo.frame('minimize')
  // Without arguments the launch only brings back the minimised window. The conversation in it
  // must still be there.
  assert.equal(await kivo.system.launch(), 0)
  await kivo.find('Vous avez écrit « Bonjour »')
  assert.equal(await kivo.system.launch('kivoai://new'), 0)
  await kivo.find('Bonjour, que puis-je faire pour vous ?')
  assert.equal((await kivo.read()).windows.length, 1)
  assert.equal(await kivo.quit(), 0)
})

test('where the system closes the sandbox, the application starts without and says so in its log', async (t) => {
  const { kivo } = await startKivo(t, { args: ['--no-sandbox'] })
  await kivo.find('Bonjour, que puis-je faire pour vous ?')
  assert.match(kivo.log, /WARN le système ne permet pas le bac à sable/)
})

test('a start that can keep nothing says so and ends', async (t) => {
  // A plain file stands where a folder would be needed, so no folder can be created below it.
  const file = join(newFolder('launch'), 'file')
  writeFileSync(file, '')
  // Each row holds the environment, the config folder and the data folder that the message must
  // name.
  for (const [env, config, folder] of [
    [{ KIVOAI_DESKTOP_USER_DATA: join(file, 'data') }, newFolder('config'), join(file, 'data')],
    // No process can create a file there, even as root.
    [{ KIVOAI_DESKTOP_USER_DATA: '/proc' }, newFolder('config'), '/proc'],
    [{}, '/proc', '/proc/Kivo Desktop (développement)'],
  ] as const) {
    const { kivo } = await startKivo(t, { config, env: { ...env, TMPDIR: newFolder('temporary') } })
    await soon('a question', async () => (await kivo.read()).questions.length > 0)
    const [box] = (await kivo.read()).questions
    // French text may have a no-break space before the colon, so those are turned into plain
    // spaces before comparing.
    assert.ok(box?.message.replaceAll('\u00a0', ' ').includes(`dossier de données : ${folder}\n`), box?.message)
    await kivo.answer('OK')
    assert.equal(await kivo.ended, 1)
    // Only the beginning of the code is compared, because the cases fail differently, for instance
    // with ENOTDIR below a file and ENOENT in /proc.
    assert.match(kivo.log, /ERROR démarrage en échec Error: ENO/)
  }
})
