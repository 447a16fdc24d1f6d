/*
 * Runs real bash shells behind test panels and compares what the page received with what a person
 * would see. `openTerminals` builds the panels, and its `open` mounts a view, lists the terminals
 * and reports the page as ready before a test sends requests. Output arrives later as events of
 * the page, so the tests poll with `soon` instead of expecting it at once. A headless emulator
 * turns a replay into a screen where the raw text isn't enough. The last two tests start no shell
 * and only check the chosen program and its environment.
 */
import assert from 'node:assert/strict'
import { existsSync, mkdirSync } from 'node:fs'
import { join } from 'node:path'
import { test } from 'node:test'
import { setTimeout as wait } from 'node:timers/promises'
import headless from '@xterm/headless'
import type { ListedTerminal, TerminalInfo, TerminalList } from '../../shared/panels/terminal.ts'
import { childEnv } from '../core/childEnv.ts'
import { newFolder } from '../core/testFolder.ts'
import { AREA, connId, OWNER, type TestPage, testPanels } from './fixture.ts'
import { defaultShell, terminalEnv } from './terminalShell.ts'

// The shell decides the titles, such as `bash 1`. The new home folder keeps personal startup files
// out, and the prompt is one that the tests can recognise.
process.env.SHELL = '/bin/bash'
process.env.HOME = newFolder('terminals')
process.env.PS1 = '$ '

const ASIDE = { x: 500, y: 0, width: 300, height: 300 }

/**
 * Asks again every 20 ms and fails with `what` after 30 seconds. The condition is checked before
 * the deadline, so a late success still counts.
 */
async function soon(what: string, isSo: () => boolean | Promise<boolean>): Promise<void> {
  for (const end = Date.now() + 30_000; !(await isSo()); await wait(20)) assert.ok(Date.now() < end, what)
}

/** Creates panels. `open` opens a terminal panel, with functions for the requests of its page. */
async function openTerminals(change = {}) {
  const test = testPanels({}, change)
  const open = async (at = AREA, conn = connId('a')) => {
    const view = test.mount('terminal', at, conn)
    await wait(750)
    const { page } = view
    const ask = async <Value>(op: string, args: object = {}): Promise<Value> => {
      const reply = await test.panels.call(page.id, { op, args })
      if (!reply.ok) throw new Error(reply.message)
      return reply.value as Value
    }
    const type = (id: string, data: string) => test.panels.ptyInput(page.id, { id, data })
    // Starting a shell needs the claim that a click gives, so each call clicks first.
    const create = async () => {
      page.click()
      await wait(2)
      return ask<TerminalInfo>('termCreate', { cols: 80, rows: 24 })
    }
    const list = async () => (await ask<TerminalList>('termList')).terminals
    // A view gets output only for terminals that it has listed or created. Without this call, a
    // view that is built again would miss what older shells write.
    await list()
    await ask('ready')
    return { ...view, ask, type, create, list }
  }
  return { ...test, open }
}

/**
 * Joins only new output. A replay arrives as another type of event and is left out.
 */
function outputOf(page: TestPage, id: string): string {
  return page.events.map((event) => (event.type === 'pty-data' && event.id === id ? event.data : '')).join('')
}

/** Returns the state of a terminal emulator after it has got the replay and `more`. */
async function emulatorOf({ replay, cols, rows }: ListedTerminal, more = '') {
  const emulator = new headless.Terminal({ cols, rows, allowProposedApi: true })
  // The emulator handles text asynchronously, so its buffer is read only after the callback.
  await new Promise<void>((resolve) => emulator.write(replay + more, resolve))
  const lines = Array.from({ length: rows }, (_, n) => emulator.buffer.active.getLine(n)?.translateToString(true))
  // Full-screen programs draw in the alternate buffer, so `isWhole` tells whether one is active.
  return { text: lines.join('\n').trim(), modes: emulator.modes, isWhole: emulator.buffer.active.type === 'alternate' }
}

async function screenOf(terminal: ListedTerminal): Promise<string> {
  return (await emulatorOf(terminal)).text
}

test('a shell gets what is typed in its panel, and nothing else', async (t) => {
  const panels = await openTerminals()
  t.after(() => panels.panels.shutdown())
  const { page, panelId, ask, create, type, list } = await panels.open()
  await assert.rejects(ask('termCreate'), /Cliquez dans le terminal pour le démarrer\./)
  const { id, title } = await create()
  assert.equal(title, 'bash 1')
  await soon('a prompt', () => /[#$] /.test(outputOf(page, id)))

  type(id, 'echo $((40 + 2))\r')
  await soon('an answer', () => outputOf(page, id).includes('42\r'))
  assert.equal(panels.panels.liveTerminals(OWNER), 1)

  // After the page has moved the panel, the person must click again. Replies of the emulator still pass.
  panels.panels.setBounds(OWNER, panelId, { ...AREA, x: 5 }, 0)
  type(id, 'exit\r')
  type(id, 'exit\r')
  type(id, '\x1b[12;40R')
  await soon('the reply', () => /;40R|\x07/.test(outputOf(page, id)))
  // Both refused inputs came within 1500 ms, so they cause one hint. The emulator's reply passes
  // without a claim and causes none.
  assert.equal(page.events.filter((event) => event.type === 'claim-needed').length, 1)
  const other = panels.mount('terminal', ASIDE, connId('b')).page
  await wait(750)
  other.click()
  // This view has a claim of its own, but the terminal belongs to another connection. The next
  // input isn't even an object with an id.
  panels.panels.ptyInput(other.id, { id, data: 'exit\r' })
  panels.panels.ptyInput(other.id, 'exit')
  await wait(200)
  assert.equal((await list())[0]?.exited, false)

  page.click()
  // `\x15` is Ctrl+U. It clears what the emulator's reply left on the command line, which would
  // otherwise become part of this command.
  type(id, '\x15printf fin; exit 3\r')
  await soon('its end', () => page.events.some(({ type }) => type === 'pty-exit'))
  // The exit event must be the last one, so no output may follow it.
  assert.deepEqual(page.events.at(-1), { type: 'pty-exit', id, code: 3 })
  // An interactive bash can print `exit` when it leaves, so both endings are accepted.
  assert.match(outputOf(page, id), /fin(?:exit\r\n)?$/)
  assert.equal(panels.panels.liveTerminals(OWNER), 0)
})

test('a view that is built again shows each terminal as it was, once', async (t) => {
  const panels = await openTerminals()
  t.after(() => panels.panels.shutdown())
  const first = await panels.open()
  const { id } = await first.create()
  // A size with 0 rows must not make the request fail. After the next request the terminal has 60
  // columns and 12 rows, so the fraction of 60.9 is dropped.
  await first.ask('termResize', { id, cols: 60.9, rows: 0 })
  await first.ask('termResize', { id, cols: 60.9, rows: 12 })
  first.type(id, 'clear; seq 1 5; printf "\\033[?1049h\\033[5;5Hplein écran"; sleep 0.4; printf après; sleep 60\r')
  // The shell also repeats the command itself.
  await soon('the screen', () => outputOf(first.page, id).includes('\x1b[5;5Hplein écran'))
  panels.panels.unmount(OWNER, first.panelId)

  const again = await panels.open()
  const [terminal] = await again.list()
  assert.ok(terminal)
  assert.deepEqual([terminal.cols, terminal.rows, terminal.title], [60, 12, 'bash 1'])
  const shown = await screenOf(terminal)
  // `après` may be in the replay or in the new output, depending on the time. If it were in both
  // or in neither, the joined text would differ.
  await soon('the rest', async () => `${shown}${outputOf(again.page, id)}` === 'plein écranaprès')
})

test('a program that fills the screen is as it was after its view was built again, however much it has written', async (t) => {
  const panels = await openTerminals()
  t.after(() => panels.panels.shutdown())
  const first = await panels.open()
  const { id } = await first.create()
  await first.ask('termResize', { id, cols: 200, rows: 50 })
  // Each line has at most 154 characters and fits in one row of 200 columns. With 50 rows, `less`
  // shows 49 lines and its prompt.
  first.type(id, `seq -f '%.0f${'-'.repeat(150)}' 5000 > n; printf '\\033[?2004h'; less n\r`)
  await soon('the first page', () => outputOf(first.page, id).includes('49---'))
  // Each `f` moves on by 49 lines, so the top line becomes 1 + 60 × 49 = 2941 and the last one
  // 2989. That is well over 400,000 characters of output, more than a replay keeps.
  first.type(id, 'f'.repeat(60))
  await soon('page 60', () => outputOf(first.page, id).includes('2989---'))
  panels.panels.unmount(OWNER, first.panelId)

  const again = await panels.open()
  const [terminal] = await again.list()
  assert.ok(terminal)
  assert.ok(terminal.replay.length < 300_000)
  // The replay alone may lack parts of the screen, so the emulator also gets what the new view
  // received since.
  const now = () => emulatorOf(terminal, outputOf(again.page, id))
  const lines = Array.from({ length: 49 }, (_, at) => `${2941 + at}${'-'.repeat(150)}`)
  await soon('drawn anew', async () => (await now()).text === [...lines, ':'].join('\n'))
  const { modes, isWhole } = await now()
  // These modes were set before the first page was drawn, in output that is too old to be among
  // the latest characters.
  assert.deepEqual([isWhole, modes.bracketedPasteMode, modes.applicationCursorKeysMode], [true, true, true])
  again.page.click()
  again.type(id, 'q')
  await soon('the prompt', async () => !(await now()).isWhole)
})

test('shells outlive a crash beside them, until the person ends them some other way', async (t) => {
  let trusted = true
  const { panels, folder, open } = await openTerminals({ trust: { isTrusted: () => trusted } })
  t.after(() => panels.shutdown())
  const live = () => panels.liveTerminals(OWNER)
  const first = await open()
  const { id } = await first.create()
  // This output is long enough to pause the shell before its view closes.
  first.type(id, 'seq 400000; echo f""in\r')
  // The view never reports that it drew anything, so its shell is paused just above this number of
  // characters.
  await soon('output', () => outputOf(first.page, id).length > 1024 * 1024)
  panels.connEnded(connId('a'), true)
  assert.deepEqual([first.page.gone, live(), panels.terminalsIn(folder)], [true, 1, 1])

  panels.sessionStarted(connId('b'))
  const again = await open(AREA, connId('b'))
  // The shell writes `fin` only if it was released, although the view that paused it can't draw
  // any more. The quotes in `f""in` keep the repeated command from matching.
  await soon('it went on', async () => (await again.list())[0]?.replay.includes('fin\r') === true)
  // The numbering goes on after the shell has moved to the new connection.
  assert.equal((await again.create()).title, 'bash 2')

  // The page crashes, comes back after an error page, and is later reloaded by the person.
  panels.closeOwner(OWNER, true)
  // This call has no crash flag, but the page has already crashed, so both shells must stay.
  panels.connEnded(connId('b'))
  panels.closeOwner(OWNER, true)
  assert.equal(live(), 2)
  panels.closeOwner(OWNER)
  assert.equal(live(), 0)

  await (await open(AREA, connId('c'))).create()
  panels.connEnded(connId('c'), true)
  trusted = false
  mkdirSync(join(folder, '.git'))
  // The new folder and the lost trust must not end the shell by themselves. Only `trustChanged`
  // does, so the test gives a wrong end time to happen.
  await wait(1000)
  assert.equal(live(), 1, 'a command in that very shell may have changed the repository')
  panels.trustChanged()
  assert.equal(live(), 0)
})

test('eight shells run beside each other; closing one ends what runs in it, however stubborn', async (t) => {
  const panels = await openTerminals()
  t.after(() => panels.panels.shutdown())
  const { ask, page, create, type, list } = await panels.open()
  const shells: string[] = []
  for (let n = 0; n < 8; n++) shells.push((await create()).id)
  await assert.rejects(create(), /Trop de terminaux ouverts/)
  const [id = '', second = ''] = shells
  // Programs inherit an ignored hang-up signal, so both background programs survive it and only a
  // kill ends them. The dot after each number shows that the number has arrived completely.
  type(id, `trap '' HUP; sleep 77 & echo "pid=$!."; nohup sleep 78 >/dev/null & echo "pid=$!."; sleep 79\r`)
  const pids = () => [...outputOf(page, id).matchAll(/pid=(\d+)\./g)].map(([, pid]) => Number(pid))
  await soon('they run', () => pids().length === 2)
  const isThere = (pid: number) => {
    try {
      // Signal 0 only checks whether the process exists.
      return process.kill(pid, 0)
    } catch {
      return false
    }
  }
  assert.deepEqual(pids().map(isThere), [true, true])
  await wait(2)
  // Closing a terminal requires a gesture, so the page clicks again.
  page.click()
  const closed = performance.now()
  await ask('termClose', { id })
  assert.equal((await list()).length, 7)
  await soon('both are gone', () => !pids().some(isThere))
  // The kill comes about 2000 ms after the hang-up signal. The limit is slightly lower to allow
  // for inexact timers.
  assert.ok(performance.now() - closed > 1900, 'they have time to end by themselves')

  type(second, 'exit\r')
  await soon('one ends by itself', async () => (await list()).some(({ exited }) => exited))
  // Eight shells were created before, so this is number 9. Numbers of closed shells aren't used
  // again, and the refused attempt took none.
  assert.equal((await create()).title, 'bash 9')
  panels.panels.connEnded(connId('a'))
  // The shells no longer count as live at once, but their processes may still be ending.
  // `endTerminals` waits for them.
  assert.deepEqual([panels.panels.liveTerminals(OWNER), panels.panels.hasTerminals], [0, true])
  await panels.panels.endTerminals()
  assert.equal(panels.panels.hasTerminals, false)
})

test('a shell waits for the eyes of the person, and for nobody else', async (t) => {
  const panels = await openTerminals()
  t.after(() => panels.panels.shutdown())
  const { ask, page, panelId, create, type } = await panels.open()
  const { id } = await create()
  const length = () => outputOf(page, id).length
  type(id, 'seq 1000000; echo fin""i; touch fini\r')
  await soon('as much to draw as a view may have', () => length() > 1024 * 1024)
  await wait(300)
  const held = length()
  // The pause begins above 1,048,576 characters. Output that was already on its way may still
  // arrive, hence the margin.
  assert.ok(held < 1_500_000, String(held))
  // Both looks must come within 2 seconds. After that, a view that draws nothing counts as hidden
  // and no longer pauses the shell.
  await wait(300)
  assert.equal(length(), held)
  // This leaves 10 characters to draw, which is below half of the maximum, so the shell continues.
  await ask('termDrawn', { id, length: held - 10 })
  await soon('it goes on', () => length() > held)

  // A hidden view doesn't pause the shell. It gets most of the output only after it has drawn what it had.
  panels.panels.setBounds(OWNER, panelId, { ...AREA, width: 0 }, 0)
  await soon('the end', () => existsSync(join(panels.folder, 'fini')))
  await wait(50)
  // The whole output has almost 8 million characters. A lower number shows that the view was left
  // out while it was behind.
  assert.ok(length() < 4_000_000, String(length()))
  // Again about 10 characters remain, so the view has caught up and gets the replay with the end
  // of the output.
  await ask('termDrawn', { id, length: length() - held })
  assert.match(page.events.map((event) => (event.type === 'pty-replay' ? event.data : '')).join(''), /\nfini/)
})

test('the shell is the person’s own, and knows nothing of what carries it', () => {
  const files =
    (...there: string[]) =>
    (path: string) =>
      there.includes(path)
  // The search path starts with a relative folder. Its `pwsh.exe` must be passed over, even though
  // the first case says that it exists.
  const windows = { Path: 'tools;C:\\tools', SystemRoot: 'C:\\Windows', ComSpec: 'C:\\cmd.exe' }
  const old = 'C:\\Windows\\System32\\WindowsPowerShell\\v1.0\\powershell.exe'
  for (const [platform, env, there, file, name] of [
    ['win32', windows, ['tools\\pwsh.exe', 'C:\\tools\\pwsh.exe', old], 'C:\\tools\\pwsh.exe', 'PowerShell'],
    ['win32', windows, [old], old, 'Windows PowerShell'],
    ['win32', windows, [], 'C:\\cmd.exe', 'Invite de commandes'],
    ['linux', { SHELL: '/usr/bin/fish' }, ['/usr/bin/fish'], '/usr/bin/fish', 'fish'],
    ['linux', { SHELL: 'fish' }, ['fish', '/bin/zsh'], '/bin/zsh', 'zsh'],
    ['linux', {}, [], '/bin/sh', 'sh'],
    ['darwin', {}, [], '/bin/zsh', 'zsh'],
  ] as const) {
    // The account always names `/bin/zsh` here, but that counts only if the file exists. A
    // relative `SHELL` such as `fish` is ignored, and without any known shell Linux gets
    // `/bin/sh`.
    const shell = defaultShell(env, platform, files(...there), () => '/bin/zsh')
    assert.deepEqual([shell.file, shell.name], [file, name])
  }
  // The names are withheld in any mix of upper and lower case.
  const own = { ELECTRON_RUN_AS_NODE: '1', kivoai_token: 's', Node_Options: 'x', google_api_key: 's', CHROME_X: '1' }
  // An empty `LANG` counts as missing and is replaced on a Mac, whereas a set value such as `C`
  // stays.
  const env = terminalEnv({ ...own, HOME: '/home/me', LANG: '' }, '1.2.3', 'darwin')
  assert.deepEqual(env, {
    HOME: '/home/me',
    LANG: 'fr_FR.UTF-8',
    TERM: 'xterm-256color',
    COLORTERM: 'truecolor',
    TERM_PROGRAM: 'KivoDesktop',
    TERM_PROGRAM_VERSION: '1.2.3',
  })
  assert.equal(terminalEnv({ LANG: 'C' }, '1', 'darwin').LANG, 'C')
})

test('shells and other programs look for nothing in the AppImage that the application runs from', () => {
  const mount = '/tmp/.mount_Kivo'
  const env = {
    APPDIR: mount,
    APPIMAGE: '/home/me/Kivo.AppImage',
    ARGV0: './Kivo.AppImage',
    OWD: '/home/me',
    PATH: `${mount}:${mount}/usr/sbin:/usr/bin:${mount}-other`,
    LD_LIBRARY_PATH: `${mount}/usr/lib`,
    XDG_DATA_DIRS: `${mount}/usr/share/:/usr/share/`,
  }
  // `-other` only begins like the mounted folder, so it stays in `PATH`. `LD_LIBRARY_PATH` has no
  // entry left and disappears entirely.
  const outside = { PATH: `/usr/bin:${mount}-other`, XDG_DATA_DIRS: '/usr/share/' }
  assert.deepEqual(childEnv(env), outside)
  // The shell's environment also has the variables that describe the terminal. Their names all
  // contain `TERM`, so they are left out of the comparison.
  const shell = Object.entries(terminalEnv(env, '1', 'linux')).filter(([name]) => !/TERM/.test(name))
  assert.deepEqual(Object.fromEntries(shell), outside)
})
