/*
 * Starts the application from a separate process, kills that process and checks that nothing it
 * started survives. A unique mark in the environment finds the whole family through /proc, even
 * after the parent is gone.
 */
import assert from 'node:assert/strict'
import { spawn } from 'node:child_process'
import { once } from 'node:events'
import { readdirSync, readFileSync } from 'node:fs'
import { join } from 'node:path'
import { test } from 'node:test'
import { setTimeout as wait } from 'node:timers/promises'
import { newFolder } from '../src/main/core/testFolder.ts'

/** Returns the processes with this mark in their environment, which all child processes inherit. */
function processesOf(mark: string): string[] {
  return readdirSync('/proc').filter((id) => {
    try {
      // A process can end between the listing and the reading, and those of other users can't be
      // read. Both throw and count as not marked.
      return /^\d+$/.test(id) && readFileSync(`/proc/${id}/environ`, 'latin1').includes(mark)
    } catch {
      return false
    }
  })
}

test('nothing stays behind when a test is killed', { skip: process.platform !== 'linux' }, async (t) => {
  const config = newFolder('killed')
  const mark = `KIVO_TEST_MARK=${process.pid}.${Date.now()}`
  const [name = '', value] = mark.split('=')
  const story = `
    const { Running } = await import(${JSON.stringify(join(import.meta.dirname, '../runtime/control.ts'))})
    const kivo = new Running({ env: { KIVOAI_SITE: 'http://127.0.0.1:9' } })
    await kivo.begin()
    for (; (await kivo.read()).windows.length === 0; );
    console.log('shown')
  `
  const child = spawn(process.execPath, ['--input-type=module', '--eval', story], {
    env: { ...process.env, [name]: value, XDG_CONFIG_HOME: config },
    stdio: ['ignore', 'pipe', 'inherit'],
  })
  t.after(() => child.kill('SIGKILL'))
  // The exit is awaited too, so a story that fails before it prints doesn't block the test.
  await Promise.race([once(child.stdout, 'data'), once(child, 'exit')])
  // These are the story, the application, its browser and the browser's own processes.
  for (let turn = 0; turn < 600 && processesOf(mark).length < 4; turn++) await wait(50)
  assert.ok(processesOf(mark).length >= 4)
  // SIGKILL lets the story run no cleanup, so the others must end without its help. They get 600
  // turns of 50 ms, about 30 seconds.
  child.kill('SIGKILL')
  for (let turn = 0; turn < 600 && processesOf(mark).length > 0; turn++) await wait(50)
  assert.deepEqual(processesOf(mark), [])
})
