/*
 * Runs small applications as real processes and judges them by their exit codes, their output or
 * what their pages show. Most tests start a story through `launch.ts` and wait for its end or for
 * a text; the restart test drives its application through `control.ts` instead. Each application
 * gets a data folder below one temporary root, which is removed at the end. Instances that should
 * meet each other are given the same folder.
 */
import assert from 'node:assert/strict'
import { type ChildProcess, spawn } from 'node:child_process'
import { mkdtempSync, readdirSync, readFileSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { after, test } from 'node:test'
import { setTimeout as sleep } from 'node:timers/promises'
import { start as open, Running } from './control.ts'

const root = mkdtempSync(join(tmpdir(), 'kivo-runtime-'))
// Retries, because files may still be in use or appear while the folder is being removed.
after(() => rmSync(root, { recursive: true, force: true, maxRetries: 5 }))

/**
 * `said` returns the output so far, with both streams joined in order of arrival. `ended` resolves
 * with null if a signal killed the process.
 */
interface Run {
  child: ChildProcess
  said(): string
  ended: Promise<number | null>
}

/** Starts one of the main files in `stories/`, which check their results themselves and exit with 0 on success. */
function start(story: string, folder: string, args: string[] = [], env: Record<string, string> = {}): Run {
  const launch = join(import.meta.dirname, 'launch.ts')
  const child = spawn(process.execPath, [launch, join(import.meta.dirname, 'stories', story), ...args], {
    env: { ...process.env, LANGUAGE: 'fr_FR', LC_ALL: '', LANG: '', STORY_FOLDER: folder, ...env },
    // If this test is killed, the channel closes and the application exits.
    stdio: ['ignore', 'pipe', 'pipe', 'ipc'],
  })
  let text = ''
  for (const stream of [child.stdout, child.stderr]) {
    stream?.on('data', (chunk) => {
      text += chunk
    })
  }
  // Waits for `close` rather than `exit`, because only then have both streams ended and `said` has
  // the whole output.
  return { child, said: () => text, ended: new Promise((resolve) => child.on('close', (code) => resolve(code))) }
}

async function succeeds(story: string, env: Record<string, string> = {}): Promise<void> {
  const run = start(story, mkdtempSync(join(root, 'data-')), [], env)
  // The output serves as the message, so a failed story shows its own report.
  assert.equal(await run.ended, 0, run.said())
}

test('a window shows a page, its bridge script talks to the main process, and quitting asks in order', () =>
  succeeds('bridge.ts'))

test('navigations are told in order, and each can be refused', () => succeeds('navigation.ts'))

test('what a person does reaches the main process first, then the page in front', () => succeeds('person.ts'))

test('a page sees of the screen what the application gives it, and files arrive whole or not at all', () =>
  succeeds('media.ts', { ELECTRON_RUNTIME_DISPLAYS: '1000x700,800x600@2' }))

test('no request of a page, its frames or its workers leaves unasked', () => succeeds('requests.ts'))

test('a page can be shown apart: behind a proxy, on a phone, with scripts of its own world', () =>
  succeeds('preview.ts'))

/** Counts the processes whose command line contains the folder. */
function processesOn(folder: string): number {
  // In `/proc`, the directories with numeric names are the processes.
  const ids = readdirSync('/proc').filter((name) => /^\d+$/.test(name))
  return ids.filter((id) => {
    try {
      return readFileSync(`/proc/${id}/cmdline`, 'utf8').includes(folder)
    } catch {
      // The process may end between the listing and the reading. It then counts as gone.
      return false
    }
  }).length
}

async function until(what: string, holds: () => boolean): Promise<void> {
  // 1200 turns of 25 ms give a condition at least 30 seconds before the test fails.
  for (let turn = 0; turn < 1200; turn++) {
    if (holds()) return
    await sleep(25)
  }
  assert.fail(`Never came: ${what}`)
}

test('a second start hands over what it has and ends; a killed one leaves nothing behind', async () => {
  const folder = mkdtempSync(join(root, 'data-'))
  const first = start('instance.ts', folder, ['first'])
  await until('the first window', () => first.said().includes('shown'))
  const second = start('instance.ts', folder, ['second', 'kivo://x'])
  // The second process must end by itself with 0 and never print `ready`, while the first one
  // prints the arguments and data that it was handed.
  assert.equal(await second.ended, 0, second.said())
  assert.doesNotMatch(second.said(), /ready/)
  await until('the hand-over', () => first.said().includes('heard second kivo://x {"words":["é",1]}'))

  // SIGKILL gives the process no chance to clean up, so the next start on this folder has to cope
  // with whatever remains.
  first.child.kill('SIGKILL')
  await first.ended
  const next = start('instance.ts', folder, ['next'])
  await until('a window in place of the killed one', () => next.said().includes('shown'))
  next.child.kill('SIGKILL')
  await next.ended
  // The stories get the folder through the environment, not as an argument, so their own command
  // lines don't count here. Only processes that were started with the folder in their arguments
  // do.
  await until('the end of every browser', () => processesOn(folder) === 0)
})

test('an application starts itself again when it has ended, with its arguments or others, where it was shown', async (t) => {
  const env = { STORY_FOLDER: mkdtempSync(join(root, 'data-')) }
  const kivo = await open(t, { main: join(import.meta.dirname, 'stories/relaunch.ts'), args: ['one'], env })
  await kivo.find('start 1: one alone')
  const address = await kivo.address()
  const second = new Running({ main: join(import.meta.dirname, 'stories/instance.ts'), env })
  // Although it runs another story, the second process shares the folder, so it ends at once and
  // names the address of the running application.
  assert.deepEqual([await second.ended, second.instead], [0, address])
  // Without arguments, the restart keeps `one`. The next call replaces it with `two three`.
  await kivo.call('again')
  await kivo.find('start 2: one alone')
  await kivo.call('again', ['two', 'three'])
  await kivo.find('start 3: two three alone')
  // The address from before both restarts must still answer.
  assert.equal((await fetch(address)).status, 200)
  assert.equal(await kivo.quit(), 0)
})

test('an application that nobody attends starts itself again as well', async (t) => {
  const folder = mkdtempSync(join(root, 'data-'))
  const story = join(import.meta.dirname, 'stories/alone.ts')
  // Has no `ipc` channel, unlike `start`, so no parent can be asked for the restart. The ending
  // process must spawn its successor itself, which inherits the output pipe and can therefore be
  // read here.
  const child = spawn(process.execPath, [join(import.meta.dirname, 'launch.ts'), story], {
    env: { ...process.env, STORY_FOLDER: folder },
    stdio: ['ignore', 'pipe', 'pipe'],
  })
  let said = ''
  child.stdout.on('data', (chunk) => {
    said += chunk
  })
  t.after(() => child.kill())
  await until('the second instance', () => said.includes('second'))
  // The exact text proves the order, and that each instance printed just one line.
  assert.match(said, /^first\nsecond after it\n$/)
})
