/*
 * Checks that the queue runs installations one after another and turns each way a worker can end
 * into a result. Fake workers stand in for processes: they record the request, and the test emits
 * their `message` and `exit` events by hand. The last test uses real files and a signed release
 * instead, to read the shipped version.
 */
import assert from 'node:assert/strict'
import { EventEmitter } from 'node:events'
import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { type TestContext, test } from 'node:test'
import { setImmediate as turn } from 'node:timers/promises'
import { makeRelease, newSigner, writeRelease } from './fixture.ts'
import { InstallQueue } from './installQueue.ts'
import type { SetupRequest, SetupResult } from './setupActions.ts'

/**
 * Offers what the queue uses of a process. Nothing happens by itself, so an installation lasts
 * until the test emits an event or the time limit passes.
 */
class Worker extends EventEmitter {
  readonly asked: SetupRequest[] = []
  killed = false
  postMessage(request: SetupRequest): void {
    this.asked.push(request)
  }
  kill(): void {
    this.killed = true
  }
}

function newQueue(change: Partial<ConstructorParameters<typeof InstallQueue>[0]> = {}) {
  const workers: Worker[] = []
  const startWorker = () => {
    workers.push(new Worker())
    return workers.at(-1) as Worker
  }
  return {
    workers,
    queue: new InstallQueue({ packaged: true, bundleDir: '/shipped', keys: [], startWorker, ...change }),
  }
}

const failed = (reason: string): SetupResult => ({ kivo: { status: 'failed', reason } })

test('one install runs at a time, in the order of the requests, whatever becomes of each', async (t: TestContext) => {
  // Only `setTimeout` is replaced, so `turn`, which uses `setImmediate`, still works.
  t.mock.timers.enable({ apis: ['setTimeout'] })
  const { queue, workers } = newQueue()
  const results = [queue.setup('install-kivo-cli', '/downloaded'), ...[1, 2].map(() => queue.setup('upgrade-kivo-cli'))]
  // The queue starts a worker in a promise callback, so there is none until the pending callbacks
  // have run.
  await turn()
  assert.equal(workers.length, 1)
  assert.deepEqual(workers[0]?.asked, [{ action: 'install-kivo-cli', bundleDir: '/downloaded', packaged: true }])
  workers[0]?.emit('message', { kivo: { status: 'absent' } })
  // The exit after a message changes nothing, since the promise is already resolved.
  workers[0]?.emit('exit', 0)
  assert.deepEqual(await results[0], { kivo: { status: 'absent' } })

  await turn()
  assert.deepEqual(workers[1]?.asked, [{ action: 'upgrade-kivo-cli', bundleDir: '/shipped', packaged: true }])
  workers[1]?.emit('exit', 1)
  assert.deepEqual(await results[1], failed('le processus d’installation s’est arrêté'))

  await turn()
  // The limit of 180,000 ms counts from the start of this worker, not from its request, so one
  // more millisecond ends it.
  t.mock.timers.tick(179_999)
  assert.equal(workers[2]?.killed, false)
  t.mock.timers.tick(1)
  assert.deepEqual(await results[2], failed('délai dépassé'))
  assert.deepEqual(
    workers.map(({ killed }) => killed),
    [false, false, true],
  )
})

test('a worker that cannot start is the end of that install only', async () => {
  let starts = 0
  const { queue } = newQueue({
    startWorker: () => {
      if (++starts === 1) throw new Error('no process')
      const worker = new Worker()
      // The message has to wait for a later turn, because the queue adds its listeners after
      // `startWorker` returns and an earlier event would be lost.
      setImmediate(() => worker.emit('message', { kivo: { status: 'absent' } }))
      return worker
    },
  })
  const results = await Promise.all([queue.setup('install-kivo-cli'), queue.setup('install-kivo-cli')])
  assert.deepEqual(results, [failed('le processus d’installation s’est arrêté'), { kivo: { status: 'absent' } }])
})

test('the version that the application carries counts only when it is authentic', (t) => {
  const bundleDir = mkdtempSync(join(tmpdir(), 'kivo-shipped-'))
  t.after(() => rmSync(bundleDir, { recursive: true, force: true }))
  const signer = newSigner()
  const { queue } = newQueue({ bundleDir, keys: [signer.pem] })
  assert.equal(queue.bundledKivoVersion(), null)
  writeRelease(bundleDir, makeRelease(signer, '1.2.3'))
  assert.equal(queue.bundledKivoVersion(), '1.2.3')
  // The same release gives null here, because `newQueue` passes no keys by default.
  assert.equal(newQueue({ bundleDir }).queue.bundledKivoVersion(), null)
})
