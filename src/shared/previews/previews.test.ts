import assert from 'node:assert/strict'
import { test } from 'node:test'
import { pickCrop, pickPageUrl, pickText, pickVerdict, readPicked } from './pick.ts'
import {
  type Budget,
  type ChainStyle,
  chainStep,
  colorHidden,
  filterEffect,
  svgTextPainted,
  textHiddenReason,
  visibleChars,
} from './pickTextRules.ts'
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
import { previewFailure } from './previewFailure.ts'
import {
  addressesZone,
  addressZone,
  canonicalAddress,
  requestTarget,
  requestVerdict,
  serviceQuestion,
  subframeRefused,
  targetZone,
  withOrigin,
} from './previewGuard.ts'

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
    const opened = (origin: string) => origin === 'http://localhost:5173'
    assert.equal(previewNavigation(address, ID, opened), decision, String(address))
  }
  assert.equal(shownUrl(file, ID), '/a b/é#?.html')
  assert.equal(shownUrl(fileAddress(ID, ''), ID), '/')
  assert.equal(pickPageUrl(shownUrl(file, ID)), '/a b/é#?.html')
  assert.equal(pickPageUrl('http://localhost:1/a?secret#b'), 'http://localhost:1/a')
  assert.equal(consoleText('a\0b\r\tc', 3), 'ab\t')
})

test('every address has its zone', () => {
  const own = new Set(['203.0.113.7', canonicalAddress('2001:db8::7') ?? ''])
  const zones = {
    local: ['127.9.9.9', '0.0.0.0', '::', '::1', '::ffff:127.0.0.1', '::127.0.0.1', '203.0.113.7', '2001:DB8:0::7'],
    private: [
      ...['10.0.0.1', '172.31.0.1', '192.168.1.1', '100.64.0.1', '169.254.1.1', '198.19.255.255', '192.0.0.8'],
      ...['255.255.255.255', '::ffff:192.168.1.10', '2002:c0a8:0101::1', '64:ff9b:1::1', 'fd00::1', 'fe80::1%eth0'],
      ...['fec0::1', '64:ff9b::127.0.0.1'],
    ],
    public: ['8.8.8.8', '172.32.0.1', '192.0.2.1', '224.0.0.1', '64:ff9b::8.8.8.8', '::5', '2606:4700::1111'],
    none: ['a.b.c.d', '1.2.3', '256.1.1.1', '1::2::3', '1:2:3:4:5:6:7::8', '1:2:3', ''],
  }
  for (const [zone, addresses] of Object.entries(zones)) {
    for (const address of addresses) assert.equal(addressZone(address, own) ?? 'none', zone, address)
  }
  assert.equal(addressesZone(['8.8.8.8', '10.0.0.1'], own), 'private')
  assert.equal(addressesZone(['10.0.0.1', '::1'], own), 'local')
  assert.equal(addressesZone(['8.8.8.8', 'x'], own), 'unresolved')
  assert.equal(addressesZone([], own), 'unresolved')
})

test('what was opened may be asked, and nothing beside it', () => {
  const own = new Set<string>()
  const services = ['http://192.168.1.2:80']
  const origins = ['http://localhost:3000', 'http://127.0.0.1']
  for (const [address, verdict] of [
    ['http://127.0.0.1:3000/', 'allow'],
    ['ws://app.localhost.:3000/', 'allow'],
    ['http://[::1]/', 'allow'],
    ['https://localhost:3000/', 'local'],
    ['http://localhost:3001/', 'local'],
    ['http://192.168.1.2/', 'allow'],
    ['https://192.168.1.2/', 'private'],
    ['wss://8.8.8.8/', 'allow'],
    ['http://name.test/', 'unresolved'],
  ] as const) {
    const target = requestTarget(address)
    assert.ok(target)
    assert.equal(requestVerdict(target, targetZone(target, own), origins, services), verdict, address)
  }
  assert.equal(requestTarget('data:text/plain,a'), undefined)
  // A frame is never shown what only requests may reach; names are judged when they are looked up.
  assert.equal(subframeRefused('http://192.168.1.2/', origins, own), true)
  assert.equal(subframeRefused('http://name.test/', origins, own), false)
  const many = Array.from({ length: 33 }, (_, port) => `http://localhost:${port}`)
  assert.deepEqual(many.reduce(withOrigin, [] as string[]), many.slice(1))
  assert.equal(withOrigin(['a', 'b'], 'a').join(), 'b,a')

  const questionOf = (address: string, kind: 'local' | 'private') => {
    const target = requestTarget(address)
    return target && serviceQuestion(target, kind)
  }
  assert.deepEqual(questionOf('http://[::1]:8080/', 'local'), {
    ...{ kind: 'local', address: '[::1]:8080', grant: 'http://[::1]:8080', key: 'local:8080' },
  })
  assert.equal(questionOf('http://a.localhost:8080/', 'local'), undefined)
  assert.equal(questionOf('https://localhost:8080/', 'local'), undefined)
  assert.equal(questionOf('https://10.0.0.1/', 'private')?.address, 'https://10.0.0.1:443')
})

test('a failed load says why', () => {
  for (const [code, reason] of [
    [-102, 'refused'],
    [-120, 'refused'],
    [-118, 'timeout'],
    [-105, 'unreachable'],
    [-20, 'blocked'],
    [-300, 'other'],
    [undefined, 'crashed'],
  ] as const) {
    assert.equal(previewFailure(code, '', 'en').reason, reason)
  }
  for (const [code, name] of [
    [-102, 'ERR_CONNECTION_REFUSED'],
    [-120, 'ERR_SOCKS_CONNECTION_FAILED'],
  ] as const) {
    const { message, detail } = previewFailure(code, name, 'fr')
    assert.equal(detail, 'ERR_CONNECTION_REFUSED (-102)')
    assert.match(message, /lancé\u00a0\?$/)
  }
})

test('what a page says of an element is brought into bounds', () => {
  const frame = { x: 0.1, y: 0, width: 1, height: 1 }
  const picked = readPicked({ tag: 'BUTTON', role: 'Button', path: 'div > a b', text: ' a\u200b\n b\ud800 ', frame })
  const element = { tag: 'button', text: 'a b', path: 'button', width: 0, height: 0 }
  assert.deepEqual(picked, { element, frame, foreign: true })
  const path = 'main#top > ul.a.b_c > li:nth-of-type(12)'
  assert.equal(readPicked({ tag: 'li', path, frame, foreign: false })?.element.path, path)
  for (const wrong of [{ tag: '1a' }, { frame: { ...frame, x: 1000.5 } }, { frame: { ...frame, width: -1 } }]) {
    assert.equal(readPicked({ tag: 'a', frame, ...wrong }), undefined)
  }
  assert.equal(pickText('x'.repeat(301)), `${'x'.repeat(299)}…`)
  assert.equal(pickText(`${'x'.repeat(298)}😀x`), `${'x'.repeat(298)}…`)
})

test('the picture of an element has a margin and a least size', () => {
  const frame = (x: number, y: number, width: number, height: number) => ({ x, y, width, height })
  const screen = { width: 1024, height: 768 }
  const first = frame(0.125, 0.125, 0.25, 0.125)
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

const PLAIN: ChainStyle = {
  ...{ opacity: '1', filter: 'none', transform: 'none', scale: 'none', rotate: 'none', translate: 'none' },
  ...{ zoom: '1', perspective: 'none', inline: false },
}
const LINE = { fontSize: '12px', color: 'rgb(0, 0, 0)', fillColor: '', security: 'none' }

test('text counts only as far as it can be read', () => {
  const cases: [reason: string | undefined, styles: Partial<ChainStyle>[], text?: Partial<typeof LINE>][] = [
    [undefined, [{}]],
    ['opacity', [{ opacity: '0.5' }, { opacity: '0.19' }]],
    [undefined, [{ opacity: '0.5' }, { opacity: '0.2' }]],
    [undefined, [{ filter: 'blur(2px)' }]],
    ['blur', [{ filter: 'blur(2.5px)' }]],
    ['blur', [{ filter: 'url("#a")' }]],
    ['tint', [{ filter: 'brightness(0)' }]],
    ['tint', [{ filter: 'invert(50%)' }]],
    [undefined, [{ filter: 'invert()' }]],
    [undefined, [{ scale: '0.5' }]],
    ['size', [{ scale: '0.49' }]],
    [undefined, [{ scale: '0.25' }, { zoom: '2' }]],
    [undefined, [{ rotate: '45deg' }]],
    [undefined, [{ rotate: 'x 60deg' }], { fontSize: '12.01px' }],
    ['transform', [{ perspective: '500px' }, { rotate: 'x 60deg' }]],
    [undefined, [{ perspective: '500px', rotate: 'x 10deg' }]],
    ['transform', [{ transform: 'matrix3d(1,0,0,0.1,0,1,0,0,0,0,1,0,0,0,0,1)' }]],
    [undefined, [{ transform: 'perspective(1px)', inline: true }]],
    ['security', [{}], { security: 'disc' }],
    ['colour', [{}], { color: 'rgba(0, 0, 0, 0.05)' }],
    ['colour', [{}], { fillColor: 'transparent' }],
    [undefined, [{}], { color: 'rgb(0 0 0 / 50%)' }],
    ['size', [{}], { fontSize: '5.9px' }],
  ]
  for (const [reason, styles, text] of cases) {
    const start = undefined as ReturnType<typeof chainStep> | undefined
    const chain = styles.reduce((around, style) => chainStep(around, { ...PLAIN, ...style }), start)
    assert.ok(chain)
    assert.equal(textHiddenReason({ ...LINE, ...text, chain }), reason, JSON.stringify([styles, text]))
  }
  assert.equal(colorHidden('red'), true)
  assert.equal(filterEffect('opacity(50%) opacity(0.5)').opacity, 0.25)
  const gradient = { color: 'rgb(0,0,0)', fill: 'url(#a)', fillOpacity: '1', stroke: 'rgb(0,0,0)', strokeOpacity: '1' }
  assert.equal(svgTextPainted({ ...gradient, strokeWidth: '0.4px' }), false)
  assert.equal(svgTextPainted({ ...gradient, strokeWidth: '0.5px' }), true)
})

test('hidden letters leave one space, and measuring ends with its budget', () => {
  const clip = { left: 0, top: 0, right: 100, bottom: 20 }
  // Each letter is 10 wide; the one at 30 is too low.
  const rectOf = (from: number) => ({ left: from * 10, top: 0, right: from * 10 + 10, bottom: from === 3 ? 5 : 12 })
  const read = (text: string, budget: Budget = { rects: 99, probes: 99 }) =>
    visibleChars(text, rectOf, (x) => x !== 15, clip, 'h', budget)
  assert.equal(read('abcdef'), 'a c ef')
  assert.equal(read('ab'), 'a ')
  assert.equal(read('a\u200bc'), 'ac')
  assert.equal(read('aaaaaaaaaaaa'), 'a a aaaaaa ')
  const spent = { rects: 1, probes: 9 } as Budget
  assert.equal(read('a ccc', spent), 'a ')
  assert.equal(spent.out, true)
})
