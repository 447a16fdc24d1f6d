/*
 * Checks how panels run searches and replacements in worker processes, without starting a real
 * one. `searching` gives the panels workers that record their job and whether they were killed,
 * while the test decides what they tell and when they exit. Results are then read from the events
 * of a page or from the reply to a call. Time is mocked, so a timeout only passes when a test
 * ticks the clock.
 */
import assert from 'node:assert/strict'
import { type TestContext, test } from 'node:test'
import { setImmediate } from 'node:timers/promises'
import type { JsonRecord } from '../../shared/core/json.ts'
import { SEARCH_LIMITS } from '../../shared/panels/search.ts'
import { connId, testPanels } from './fixture.ts'
import type { WorkerProcess } from './host.ts'

/** Creates panels whose worker processes are played by the test. */
function searching(t: TestContext) {
  // `setImmediate` is not mocked, so a test can still wait for real file access while the clock
  // stands still.
  t.mock.timers.enable({ apis: ['Date', 'setTimeout', 'setInterval'], now: 1e6 })
  const workers: { job: JsonRecord; tell(message: object): void; end(): void; killed: boolean }[] = []
  const startSearch = (): WorkerProcess => {
    const listeners = { message: (_: unknown) => {}, exit: () => {} }
    const worker = {
      job: {} as JsonRecord,
      killed: false,
      tell: (message: object) => listeners.message(message),
      end: () => listeners.exit(),
    }
    workers.push(worker)
    return {
      post: (job) => {
        worker.job = job as JsonRecord
      },
      onMessage: (listener) => {
        listeners.message = listener
      },
      onExit: (listener) => {
        listeners.exit = listener
      },
      // Killing only sets a flag. The exit has to be played with `end`, so a test can choose what
      // happens between the two.
      kill: () => {
        worker.killed = true
      },
    }
  }
  const kit = testPanels({ 'a.txt': 'x', 'b.txt': 'x' }, { startSearch })
  t.after(() => kit.panels.shutdown())
  const open = async (kind: 'search' | 'editor', conn = connId('a')) => {
    const { page } = kit.mount(kind, undefined, conn)
    await kit.panels.call(page.id, { op: 'ready' })
    t.mock.timers.tick(2000)
    return page
  }
  return { ...kit, workers, open }
}

const of = (events: readonly { type: string }[], type: string) => events.filter((event) => event.type === type)

test('a view has one search at a time, which ends with its last word or with its time', async (t) => {
  const { panels, workers, open } = searching(t)
  const page = await open('search')
  const search = async (query: string) => {
    const reply = await panels.call(page.id, { op: 'search', args: { query: { query } } })
    assert(reply.ok)
    return (reply.value as { searchId: string }).searchId
  }
  // An empty query is refused without a worker: the list below holds only those of `first` and
  // `second`.
  assert.deepEqual(await panels.call(page.id, { op: 'search', args: { query: { query: '' } } }), {
    ok: false,
    message: 'Recherche invalide.',
  })
  await search('first')
  const second = await search('second')
  assert.deepEqual(
    workers.map(({ killed }) => killed),
    [true, false],
  )
  // The replaced search exits late. This must not reach the page, whose only `search-done` event
  // below belongs to `second`.
  workers[0]?.end()
  const batch = [{ path: 'a.txt', matches: [] }]
  workers[1]?.tell({ type: 'results', batch })
  t.mock.timers.tick(SEARCH_LIMITS.timeoutMs)
  // The timeout has already ended this search, so the exit that follows must not add a second
  // `search-done`.
  workers[1]?.end()
  assert.equal(workers[1]?.killed, true)
  assert.deepEqual(of(page.events, 'search-results'), [{ type: 'search-results', searchId: second, batch }])
  assert.deepEqual(of(page.events, 'search-done'), [{ type: 'search-done', searchId: second, timedOut: true }])

  const third = await search('(')
  // An error is the last word of a search. Neither the exit nor the timeout after it may send
  // another event.
  workers[2]?.tell({ type: 'error', message: 'Expression régulière invalide.' })
  workers[2]?.end()
  t.mock.timers.tick(SEARCH_LIMITS.timeoutMs)
  assert.deepEqual(of(page.events, 'search-done').slice(1), [
    { type: 'search-done', searchId: third, error: 'Expression régulière invalide.' },
  ])

  const fourth = await search('killed by the system')
  workers[3]?.end()
  assert.deepEqual(of(page.events, 'search-done').slice(2), [
    { type: 'search-done', searchId: fourth, error: 'La recherche s’est arrêtée.' },
  ])

  const other = await open('search', connId('b'))
  await search('mine')
  await panels.call(other.id, { op: 'search', args: { query: { query: 'theirs' } } })
  // The end of a connection kills the search of its own view and leaves the one of the other
  // connection running.
  panels.connEnded(connId('a'))
  assert.deepEqual(
    workers.slice(4).map(({ killed }) => killed),
    [true, false],
  )
})

test('a replacement is asked, stays in the folder, and always has an outcome', async (t) => {
  const { panels, workers, open } = searching(t)
  const [page, editor] = [await open('search'), await open('editor')]
  const target = { line: 1, col: 0, text: 'x' }
  const replace = async (paths: readonly string[], query: object = { query: 'x', replace: 'y' }) => {
    // The second target of each file has an empty text, which the job for the worker must not
    // contain.
    const args = { query, files: paths.map((path) => ({ path, targets: [target, { ...target, text: '' }] })) }
    t.mock.timers.tick(1000)
    page.click()
    assert.partialDeepStrictEqual(await panels.call(page.id, { op: 'replace', args }), { ok: false, confirm: 'always' })
    t.mock.timers.tick(1000)
    page.click()
    const count = workers.length
    let isOver = false
    const reply = panels.call(page.id, { op: 'replace', args: { ...args, confirmed: true } })
    void reply.then(() => {
      isOver = true
    })
    // The panels read the files before they start the worker process.
    while (!isOver && workers.length === count) await setImmediate()
    // The reply is wrapped in an object because an async function would otherwise wait for it, and
    // it may stay pending until the test lets the worker answer.
    return { reply, worker: workers.at(-1) }
  }

  // Refused are a query without `replace`, a path that leaves the folder and a path in `.git`. One
  // such path refuses the whole replacement, although `a.txt` is fine. The refusal comes only with
  // the confirmed call, since `replace` first expects the question.
  for (const [paths, query] of [
    [['a.txt'], { query: 'x' }],
    [['a.txt', '../b.txt'], undefined],
    [['a.txt', '.git/config'], undefined],
  ] as const) {
    assert.equal((await (await replace(paths, query)).reply).ok, false)
    assert.equal(workers.length, 0)
  }

  const done = await replace(['a.txt', ''])
  // Unlike the paths above, an empty path is dropped and the rest goes ahead.
  assert.deepEqual(done.worker?.job.files, [{ path: 'a.txt', targets: [target] }])
  const outcome = { files: 1, replaced: 1, skipped: [], written: ['a.txt'] }
  done.worker?.tell({ type: 'replaced', outcome })
  done.worker?.end()
  assert.deepEqual(await done.reply, { ok: true, value: outcome })
  // The mocked clock makes the watcher's first scan look slow, so it also sends an event for all files.
  const named = editor.events.filter(({ type, all }) => type === 'fs-change' && all === false)
  // The played worker changes nothing on disk, so the event that names `a.txt` follows from
  // `written` in the outcome.
  assert.deepEqual(named, [{ type: 'fs-change', paths: ['a.txt'], all: false }])

  const late = await replace(['a.txt'])
  t.mock.timers.tick(SEARCH_LIMITS.timeoutMs)
  assert.deepEqual(await late.reply, {
    ok: false,
    message: 'Le remplacement a pris trop de temps\u00a0: il a été arrêté.',
  })
  // The timeout grows with the number of files.
  const many = await replace(Array(100).fill('a.txt'))
  t.mock.timers.tick(SEARCH_LIMITS.timeoutMs)
  many.worker?.tell({ type: 'replaced', outcome })
  assert.deepEqual(await many.reply, { ok: true, value: outcome })
  const stopped = await replace(['a.txt'])
  // `cancelSearch` also applies to a replacement. Its caller still gets a reply, here once the
  // worker has exited without an outcome.
  await panels.call(page.id, { op: 'cancelSearch' })
  stopped.worker?.end()
  assert.deepEqual(await stopped.reply, { ok: false, message: 'La recherche s’est arrêtée.' })
})
