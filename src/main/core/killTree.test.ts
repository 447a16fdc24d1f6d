/*
 * Starts the development agent as a real child process and checks, through its exit and stream
 * events, that `killTree` ends it with what it started. One agent ignores the request to end, the
 * other obeys it. Both tests share a temporary folder, which is removed after the run.
 */
import assert from 'node:assert/strict'
import { type ChildProcessWithoutNullStreams, spawn } from 'node:child_process'
import { once } from 'node:events'
import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { after, test } from 'node:test'
import { setTimeout as wait } from 'node:timers/promises'
import { encodeLine } from '../../shared/agent/lines.ts'
import { CHILD_OPTIONS, killTree } from './killTree.ts'

const home = mkdtempSync(join(tmpdir(), 'kivo-kill-'))
// Must be set before any agent starts, because `spawn` hands this environment on to the child.
process.env.KIVO_DATA_DIR = home
after(() => rmSync(home, { recursive: true, force: true }))

/** Starts the development agent. The words name what it does wrong. */
function agent(...words: string[]): ChildProcessWithoutNullStreams {
  const file = join(import.meta.dirname, '../../../dev/agent/kivo')
  return spawn(file, [...words.map((word) => `--with=${word}`), 'acp'], { ...CHILD_OPTIONS, cwd: home, stdio: 'pipe' })
}

test('an agent that ignores every request is killed with all that it started', async (t) => {
  for (const quitting of [false, true]) {
    const child = agent('hang', 'ignore-signals', 'grandchild')
    const ended = once(child, 'exit')
    // The streams close when the last process that holds them has ended.
    const closed = once(child, 'close')
    child.stdin.end(encodeLine({ jsonrpc: '2.0', id: 1, method: 'initialize', params: { protocolVersion: 1 } }))
    await once(child.stdout, 'data')
    const start = performance.now()
    // Without the timer of the first request, only the second one can kill the agent.
    if (quitting) t.mock.timers.enable({ apis: ['setTimeout'] })
    killTree(child)
    // Drops the mocked timer before it could fire, so the SIGKILL of the first call never comes.
    t.mock.timers.reset()
    await wait(200)
    assert.equal(child.signalCode, null)
    if (quitting) killTree(child, true)
    // The first round gets here through the timer after 2 seconds, the second through the call
    // with `sync`, which finds the child already asked.
    assert.deepEqual(await ended, [null, 'SIGKILL'])
    assert.ok(quitting || performance.now() - start > 1_900)
    await closed
    killTree(child)
  }
})

test('an agent that obeys takes along what does not', async () => {
  const child = agent('grandchild')
  const closed = once(child, 'close')
  await wait(800)
  killTree(child)
  // The signal is the child's own, even if its grandchild kept the streams open for longer.
  assert.deepEqual(await closed, [null, 'SIGTERM'])
})
