/*
 * Tests LocalOcr without a real window. The service function hands it a fake page opener and a
 * fake message channel, and records the pages it opens and the jobs sent to them. A test starts a
 * reading, uses tell to deliver a page's message to the registered listener, and then awaits the
 * reading. Timers and dates are mocked, so a timeout passes only when a test ticks the clock.
 */
import assert from 'node:assert/strict'
import { type TestContext, test } from 'node:test'
import { OCR_IPC, ocrUpscale } from '../../shared/capture/ocrPage.ts'
import { recordOf } from '../../shared/core/json.ts'
import type { Size } from '../../shared/site/desktop.ts'
import { LocalOcr, type LocalOcrDeps } from './localOcr.ts'
import type { ScreenPicture } from './renderEdited.ts'

type Listener = Parameters<LocalOcrDeps['ipc']['on']>[1]

/**
 * The PNG of a fake picture is its size as JSON, so a job reveals the size at which its picture
 * was sent.
 */
function picture(size: Size): ScreenPicture {
  const known: Partial<ScreenPicture> = {
    getSize: () => size,
    resize: ({ width, height }) => picture({ width, height }),
    toPNG: () => Buffer.from(JSON.stringify(size)),
  }
  return known as ScreenPicture
}

const word = (text: string) => ({
  text,
  lines: [{ words: [{ text, box: { x: 20, y: 10, width: 100, height: 30 } }] }],
})

function service(t: TestContext) {
  // setImmediate stays real, because settle needs it while the mocked timers stand still.
  t.mock.timers.enable({ apis: ['setTimeout', 'Date'] })
  const listeners = new Map<string, Listener>()
  const pages: { id: number; jobs: { id: unknown; png: unknown }[]; isOpen: boolean; onGone(): void }[] = []
  const ocr = new LocalOcr({
    ipc: { on: (channel, listener) => void listeners.set(channel, listener) },
    openPage(onGone) {
      const page = { id: pages.length + 1, jobs: [] as { id: unknown; png: unknown }[], isOpen: true, onGone }
      pages.push(page)
      return {
        id: page.id,
        send: (_channel, payload) => {
          const { id, png } = recordOf(payload)
          page.jobs.push({ id, png: String(png) })
        },
        destroy() {
          page.isOpen = false
          onGone()
        },
      }
    },
  })
  const tell = async (channel: string, payload?: unknown, from: Partial<Parameters<Listener>[0]> = {}) => {
    // Page ids count from 1, so the number of pages is the id of the newest one. Fields in from
    // replace these defaults to imitate another sender.
    const sender = pages.length
    listeners.get(channel)?.({
      channel,
      sender,
      frameUrl: 'kivoai-ocr://app/ocr.html',
      isMainFrame: true,
      payload,
      ...from,
    })
    // Lets the readings that waited for this message run on, so that their jobs are recorded
    // before the test looks.
    await settle()
  }
  return { ocr, pages, tell }
}

const settle = () => new Promise(setImmediate)

test('a small picture is read at twice its size, and its words are where they were', async (t) => {
  const { ocr, pages, tell } = service(t)
  const first = ocr.read(picture({ width: 1000, height: 600 }))
  const second = ocr.read(picture({ width: 1800, height: 900 }))
  await tell(OCR_IPC.ready)
  const [page, ...others] = pages
  assert.ok(page && others.length === 0)
  assert.deepEqual(
    page.jobs.map(({ png }) => png),
    ['{"width":2000,"height":1200}', '{"width":1800,"height":900}'],
  )
  const [small, large] = page.jobs
  // Each message carries the right job id but one wrong sender field. If one were accepted, the
  // first reading would end with "faux" and the later "vrai" would find no job.
  for (const from of [{ sender: 9 }, { isMainFrame: false }, { frameUrl: 'https://kivo.example/' }]) {
    await tell(OCR_IPC.result, { id: small?.id, result: word('faux') }, from)
  }
  await tell(OCR_IPC.result, { id: 'inconnu', result: word('faux') })
  await tell(OCR_IPC.result, { id: small?.id, result: word('vrai') })
  // The page saw the picture at factor 2, so the box 20, 10, 100, 30 is halved to 10, 5, 50, 15.
  assert.deepEqual((await first)?.lines[0]?.words[0], { text: 'vrai', box: { x: 10, y: 5, width: 50, height: 15 } })
  await tell(OCR_IPC.result, { id: large?.id, result: { text: 'sans lignes' } })
  assert.equal(await second, null)

  // The idle time of 60,000 ms runs from the last answer, and the clock has not moved since then.
  t.mock.timers.tick(59_000)
  assert.ok(page.isOpen)
  t.mock.timers.tick(1000)
  assert.ok(!page.isOpen)
  // An empty picture ends before a page is opened, so the count stays at 1.
  assert.equal(await ocr.read(picture({ width: 0, height: 5 })), null)
  assert.equal(pages.length, 1)
})

test('whatever becomes of the page, each reading ends and the next one has a new page', async (t) => {
  const { ocr, pages, tell } = service(t)
  type Page = (typeof pages)[number]
  // Each row holds a name, whether the page reports ready first, and the event that ends both
  // readings. The ticks equal the limits for starting and for one job.
  const ways: [string, boolean, (page: Page) => void][] = [
    ['never ready', false, () => t.mock.timers.tick(20_000)],
    ['not loaded', false, (page) => page.onGone()],
    ['too slow', true, () => t.mock.timers.tick(30_000)],
    ['crashed', true, (page) => page.onGone()],
    ['the capture ends early', false, () => ocr.close()],
    ['the capture ends', true, () => ocr.close()],
  ]
  for (const [at, [what, isReady, happen]] of ways.entries()) {
    const readings = [1, 2].map(() => ocr.read(picture({ width: 100, height: 100 })))
    if (isReady) await tell(OCR_IPC.ready)
    // Finding a page at this index proves that the round before gave up its own page.
    const page = pages[at]
    assert.ok(page, what)
    assert.equal(page.jobs.length, isReady ? 2 : 0, what)
    happen(page)
    assert.deepEqual(await Promise.all(readings), [null, null], what)
    assert.equal(page.isOpen, false, what)
  }
})

test('only what is small is enlarged', () => {
  // The bound lies between the second and third rows: a side of 1799 is still doubled, one of 1800
  // is not.
  for (const [width, height, factor] of [
    [1000, 600, 2],
    [600, 1799, 2],
    [1800, 900, 1],
    [0, 0, 1],
  ] as const) {
    assert.equal(ocrUpscale(width, height), factor, `${width} × ${height}`)
  }
})
