/*
 * Runs inputs through the rules for what a preview may show, where it stands, where its page may
 * go, and how a picked element or a press is judged. Tables pair inputs with expected results, and
 * many assertions carry the input as their message, so a failure names its row. The tests share
 * only two constant ids, so their order doesn't matter.
 */
import assert from 'node:assert/strict'
import { test } from 'node:test'
import { pickCrop, pickPageUrl, pickText, pickVerdict, readPicked } from './pick.ts'
import {
  consoleText,
  fileAddress,
  loopbackUrl,
  placePreview,
  previewNavigation,
  readBounds,
  readPreviewTarget,
  relativePreviewPath,
  shownUrl,
} from './preview.ts'

const ID = `v_${'0a'.repeat(12)}`
const FOLDER = `f_${'1b'.repeat(12)}`

test('only servers of this computer and files of the folder are targets', () => {
  for (const [raw, url] of [
    ['http://LocalHost:5173', 'http://localhost:5173/'],
    ['http://127.1:80/a?b#c', 'http://127.0.0.1/a?b#c'],
    ['http://[0:0:0:0:0:0:0:1]:3000/', 'http://[::1]:3000/'],
    ['https://localhost/', undefined],
    ['http://me@localhost/', undefined],
    ['http://localhost./', undefined],
    ['http://0.0.0.0/', undefined],
    ['http://192.168.1.2/', undefined],
    ['http://localhost/a b', undefined],
    ['http:\\\\localhost', undefined],
    [`http://localhost/${'a'.repeat(2031)}`, `http://localhost/${'a'.repeat(2031)}`],
    [`http://localhost/${'a'.repeat(2032)}`, undefined],
  ] as const) {
    assert.equal(loopbackUrl(raw), url, raw)
  }
  // Paths are judged as written and as decoded: `%2e%2e/x`, `%43:/x` and `%5Cx` fail for what they
  // decode to, while `~` fails only when written plainly. `a/../b` fails although it would stay in
  // the folder.
  for (const [raw, path] of [
    ['a\\b', 'a/b'],
    ['./a//b/.', 'a/b'],
    ['', ''],
    ['.', ''],
    ['a%2Fb', 'a/b'],
    ['%7E/x', '~/x'],
    ['../x', undefined],
    ['a/../b', undefined],
    ['/etc', undefined],
    ['C:x', undefined],
    ['~/x', undefined],
    ['%2e%2e/x', undefined],
    ['%43:/x', undefined],
    ['%5Cx', undefined],
    ['100%.txt', undefined],
    ['a%00', undefined],
  ] as const) {
    assert.equal(relativePreviewPath(raw), path, raw)
  }
  assert.deepEqual(readPreviewTarget({ folderId: FOLDER, path: './a' }), { kind: 'file', folderId: FOLDER, path: 'a' })
  for (const raw of [{ url: 'http://localhost/', path: '' }, { folderId: FOLDER }, ['http://localhost/'], null]) {
    assert.equal(readPreviewTarget(raw), undefined, JSON.stringify(raw))
  }
})

test('a preview stands where the page wants it, inside the site', () => {
  const site = { x: 0, y: 40, width: 1200, height: 700 }
  const page = { x: 10, y: 20, width: 1000, height: 500 }
  // Bounds are multiplied by the zoom, then moved by the site's origin: at 1.25, y becomes 25 + 40
  // = 65. A phone is at most 390 wide and centred: 10 + (1000 - 390) / 2 = 315. Zoom 0 counts as
  // 1. A place below the site's bottom edge, 740, gets height 0.
  for (const [bounds, zoom, device, placed] of [
    [page, 1, 'desktop', { x: 10, y: 60, width: 1000, height: 500 }],
    [page, 1, 'phone', { x: 315, y: 60, width: 390, height: 500 }],
    [{ ...page, width: 300 }, 1, 'phone', { x: 10, y: 60, width: 300, height: 500 }],
    [{ ...page, width: 400 }, 1.25, 'desktop', { x: 13, y: 65, width: 500, height: 625 }],
    [page, 0, 'desktop', { x: 10, y: 60, width: 1000, height: 500 }],
    [{ ...page, y: 800 }, 1, 'desktop', { x: 10, y: 840, width: 1000, height: 0 }],
  ] as const) {
    assert.deepEqual(placePreview(bounds, site, zoom, device), placed, `${JSON.stringify(bounds)} ${zoom} ${device}`)
  }
  assert.deepEqual(readBounds({ ...page, x: 0.5, more: 1 }), { ...page, x: 0.5 })
  for (const wrong of [{ width: 20_000.5 }, { height: -1 }, { y: undefined }, { x: Number.NaN }]) {
    assert.equal(readBounds({ ...page, ...wrong }), undefined)
  }
})

test('a page goes on in its preview, outside of it, or nowhere', () => {
  const file = fileAddress(ID, 'a b/é#?.html')
  for (const [address, decision] of [
    ['http://localhost:5173/x', 'allow'],
    ['http://localhost:8080/', 'external'],
    [file, 'allow'],
    [file.replace('v_0', 'v_1'), 'block'],
    ['https://example.com/', 'external'],
    ['https://me@example.com/', 'block'],
    ['mailto:a@b.c', 'external'],
    ['file:///etc/passwd', 'block'],
    ['about:blank', 'block'],
    ['data:text/html,a', 'block'],
    [7, 'block'],
  ] as const) {
    // Only port 5173 counts as opened, so the server on 8080 is `external`.
    const opened = (origin: string) => origin === 'http://localhost:5173'
    assert.equal(previewNavigation(address, ID, opened), decision, String(address))
  }
  assert.equal(shownUrl(file, ID), '/a b/é#?.html')
  assert.equal(shownUrl(fileAddress(ID, ''), ID), '/')
  assert.equal(pickPageUrl(shownUrl(file, ID)), '/a b/é#?.html')
  assert.equal(pickPageUrl('http://localhost:1/a?secret#b'), 'http://localhost:1/a')
  // Control characters must go before the cut; cutting first would leave only `ab`.
  assert.equal(consoleText('a\0b\r\tc', 3), 'ab\t')
})

test('what a page says of an element is brought into bounds', () => {
  const frame = { x: 0.1, y: 0, width: 1, height: 1 }
  // The malformed path falls back to the tag, missing sizes become 0, and a missing `foreign`
  // counts as true. The role must be absent, since the strict comparison also rejects an
  // `undefined` member.
  const picked = readPicked({ tag: 'BUTTON', role: 'Button', path: 'div > a b', text: ' a\u200b\n b\ud800 ', frame })
  const element = { tag: 'button', text: 'a b', path: 'button', width: 0, height: 0 }
  assert.deepEqual(picked, { element, frame, foreign: true })
  const path = 'main#top > ul.a.b_c > li:nth-of-type(12)'
  assert.equal(readPicked({ tag: 'li', path, frame, foreign: false })?.element.path, path)
  for (const wrong of [{ tag: '1a' }, { frame: { ...frame, x: 1000.5 } }, { frame: { ...frame, width: -1 } }]) {
    assert.equal(readPicked({ tag: 'a', frame, ...wrong }), undefined)
  }
  assert.equal(pickText('x'.repeat(301)), `${'x'.repeat(299)}…`)
  // A cut after 299 units would split the emoji, so its first half is dropped too.
  assert.equal(pickText(`${'x'.repeat(298)}😀x`), `${'x'.repeat(298)}…`)
})

test('the picture of an element has a margin and a least size', () => {
  const frame = (x: number, y: number, width: number, height: number) => ({ x, y, width, height })
  const screen = { width: 1024, height: 768 }
  const first = frame(0.125, 0.125, 0.25, 0.125)
  // In pixels, `first` starts at 128, 96 and measures 256 × 96; a margin of 8 gives the first
  // crop. At scale 20 the margin is 64. The tiny part grows to 48 around its centre, 514. A part
  // wholly outside gets no crop, even if its margin would reach inside.
  for (const [part, size, scale, crop] of [
    [first, screen, 1, frame(120, 88, 272, 112)],
    [first, screen, 20, frame(64, 32, 384, 224)],
    [first, screen, Number.NaN, frame(120, 88, 272, 112)],
    [frame(0.25, 0.25, 2 ** -9, 2 ** -9), { width: 2048, height: 2048 }, 2, frame(490, 490, 48, 48)],
    [frame(0.875, 0.875, 0.25, 0.25), screen, 1, frame(888, 664, 136, 104)],
    [frame(-0.5, 0, 0.5, 1), screen, 1, undefined],
    [first, { width: 0, height: 0 }, 1, undefined],
  ] as const) {
    assert.deepEqual(pickCrop(part, size, scale), crop)
  }
})

test('a press chooses when it is fresh, new, and made in a page that stood still', () => {
  // Each row changes at most one of these times. The press comes 700 after the start, just enough,
  // while 699 is `arming`. A press from before the start is `none`, and one older than 3000 has
  // expired.
  const times = { now: 10_000, downAt: 9000, usedAt: 0, startedAt: 8300, movedAt: 0 }
  for (const [change, verdict] of [
    [{}, 'ok'],
    [{ startedAt: 8301 }, 'arming'],
    [{ movedAt: 8900 }, 'arming'],
    [{ usedAt: 9000 }, 'used'],
    [{ downAt: undefined }, 'none'],
    [{ downAt: 8200 }, 'none'],
    [{ now: 12_000 }, 'ok'],
    [{ now: 12_001 }, 'none'],
  ] as const) {
    assert.equal(pickVerdict({ ...times, ...change }), verdict, JSON.stringify(change))
  }
})
