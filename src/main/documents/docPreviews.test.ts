/*
 * Exercises document previews against fake windows, together with the PDF addresses, the viewer's
 * URL filter and the window bounds. `desk` wires a real `DocPreviews` and a real `PdfFiles` to
 * arrays that record the open windows and the revealed paths. A window leaves `open` only when its
 * close is reported, so a test has to await `names()` before it checks what a close has changed.
 */
import assert from 'node:assert/strict'
import { test } from 'node:test'
import type { DocKind } from '../../shared/documents/kinds.ts'
import { colorsFromSite } from '../../shared/windows/palette.ts'
import { DocPreviews, type DocWindowContent, previewBounds } from './docPreviews.ts'
import { mayViewerLoad, PdfFiles } from './pdfFiles.ts'

/** Creates previews whose windows report a moment later that they are closed, like real windows. */
function desk() {
  const open: (DocWindowContent & { page: number })[] = []
  const shown: string[] = []
  const clicked = new Set<number>()
  const pdfs = new PdfFiles()
  // Pages count from 1 in the order of opening, so the tests can name the second window as sender
  // 2.
  let pages = 0
  const previews = new DocPreviews({
    lang: 'en',
    pdfs,
    disk: { paths: () => assert.fail(), read: () => assert.fail() },
    colors: () => colorsFromSite(null, false),
    boundsOf: () => undefined,
    openWindow: (content) => {
      const window = { ...content, page: ++pages }
      open.push(window)
      return {
        isPage: (id) => id === window.page,
        paint: () => {},
        close: () => {
          // The delay keeps a closing window in `open` while the code under test goes on, so a
          // preview that is dropped too late would show up in the results.
          setImmediate(() => {
            open.splice(open.indexOf(window), 1)
            content.onClosed()
          })
        },
      }
    },
    gestures: { take: (page) => clicked.delete(page) },
    showItemInFolder: (path) => shown.push(path),
  })
  return {
    previews,
    pdfs,
    open,
    shown,
    clicked,
    show: (name: string, kind: DocKind = 'text') =>
      previews.open(1, { abs: `/shop/${name}`, name, kind, bytes: new Uint8Array([1, 2]) }),
    names: async () => {
      // Immediates run in the order they were queued, so the closes requested before this call are
      // reported before the names are read.
      await new Promise((resolve) => setImmediate(() => setImmediate(resolve)))
      return open.map(({ state }) => state.name).join(' ')
    },
  }
}

test('each document has one window, and the oldest of eight gives way to a ninth', async () => {
  const { show, names } = desk()
  for (const name of ['a', 'b', 'c', 'd', 'e', 'f', 'g', 'h']) show(name)
  show('c')
  assert.equal(await names(), 'a b d e f g h c')
  // Opens two documents before the closed windows have reported that they are closed.
  show('i')
  // `a` has already left the set of previews although its window is still in `open`. The set again
  // holds eight, so this call closes `b`.
  show('j')
  assert.equal(await names(), 'd e f g h c i j')
})

test('a bar closes its own window, and shows the file in its folder only after a click', async () => {
  const { previews, show, names, shown, clicked } = desk()
  show('a')
  show('b')
  // An unknown sender, an unknown action and a payload without members must all leave both windows
  // open and reveal nothing.
  for (const [sender, payload] of [
    [3, { action: 'close' }],
    [2, { action: 'delete' }],
    [2, null],
  ] as const) {
    previews.action(sender, payload)
  }
  previews.action(2, { action: 'reveal' })
  assert.deepEqual(shown, [])
  // `take` deletes the id, so one click allows one reveal.
  clicked.add(2)
  previews.action(2, { action: 'reveal' })
  assert.deepEqual(shown, ['/shop/b'])
  previews.action(1, { action: 'close' })
  assert.equal(await names(), 'b')
})

test('a PDF is at its own address as long as its window is open, and its bar never gets it', async () => {
  const { show, open, names, pdfs, previews } = desk()
  show('é & b.pdf', 'pdf')
  show('photo.png', 'image')
  const [pdf, picture] = open
  const address = pdf?.pdf ?? ''
  assert.match(address, /^kivoai-doc:\/\/view\/[0-9a-f]{32}\/%C3%A9%20%26%20b\.pdf$/)
  assert.deepEqual([pdf?.state.mode, pdf?.state.bytes], ['bar', undefined])
  assert.deepEqual(
    [picture?.state.mode, picture?.state.bytes, picture?.pdf],
    ['full', new Uint8Array([1, 2]), undefined],
  )

  const answer = pdfs.answer(new Request(address))
  assert.deepEqual(new Uint8Array(await answer.arrayBuffer()), new Uint8Array([1, 2]))
  assert.deepEqual([answer.status, answer.headers.get('content-type')], [200, 'application/pdf'])
  const other = address.replace(/[0-9a-f]{32}/, '0'.repeat(32))
  // The first request has the right address but the wrong method, and the last has no token to
  // look up.
  for (const request of [
    new Request(address, { method: 'POST' }),
    new Request(other),
    new Request('kivoai-doc://view/'),
  ]) {
    assert.equal(pdfs.answer(request).status, 404)
  }
  previews.action(1, { action: 'close' })
  // The address is forgotten in `onClosed`, which runs only after this wait.
  await names()
  assert.equal(pdfs.answer(new Request(address)).status, 404)
})

test('the viewer of a PDF reaches the file and its own parts', () => {
  for (const [url, allowed] of [
    ['KIVOAI-DOC://view/x', true],
    ['chrome-extension://x/index.html', true],
    ['chrome://resources/x.js', true],
    ['data:,x', true],
    ['https://evil.example/', false],
    ['http://127.0.0.1/', false],
    ['file:///etc/passwd', false],
    ['kivoai-shell://app/docview.html', false],
  ] as const) {
    assert.equal(mayViewerLoad(url), allowed, url)
  }
})

test('a document opens in the middle of the window that it is for, and a little smaller', () => {
  // 80 % of the width and 86 % of the height, kept within 560 to 1040 and 420 to 860. A parent 500
  // wide gives 400, raised to 560, so x is (500 - 560) / 2 = -30.
  for (const [parent, bounds] of [
    [undefined, { width: 880, height: 774 }],
    [
      { x: 100, y: 50, width: 1000, height: 800 },
      { width: 800, height: 688, x: 200, y: 106 },
    ],
    [
      { x: 0, y: 0, width: 3000, height: 2000 },
      { width: 1040, height: 860, x: 980, y: 570 },
    ],
    [
      { x: 0, y: 0, width: 500, height: 400 },
      { width: 560, height: 420, x: -30, y: -10 },
    ],
  ] as const) {
    assert.deepEqual(previewBounds(parent), bounds)
  }
})
