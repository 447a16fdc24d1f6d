import assert from 'node:assert/strict'
import { test } from 'node:test'
import { readCaptureOptions, readKivoBotState, readQuickOpen, selectionToPixels } from './desktop.ts'
import {
  readBadge,
  readMenuPoint,
  readNotificationId,
  readNotify,
  readSiteLang,
  readTheme,
  readUrlPayload,
} from './siteReaders.ts'

const readers = {
  readBadge,
  readCaptureOptions,
  readKivoBotState,
  readMenuPoint,
  readNotificationId,
  readNotify,
  readQuickOpen,
  readSiteLang,
  readTheme,
  readUrlPayload,
  selectionToPixels: (value: unknown) => selectionToPixels(value, size, size),
}
const size = { width: 100, height: 100 }

const boom = () => {
  throw new Error('a page must not reach this')
}
const revoked = Proxy.revocable({}, {})
revoked.revoke()

test('a payload that is no plain record gives nothing, whatever it is', () => {
  const cloned = structuredClone([7, 7n, true, 'fr', [], ['fr'], new Map([['lang', 'fr']]), new Set(), new Date(), /x/])
  const odd = [
    ...cloned,
    structuredClone(new Error('x')),
    new Uint8Array(8),
    'x'.repeat(10_000_000),
    Symbol('x'),
    boom,
    revoked.proxy,
    new Proxy({}, { ownKeys: boom }),
    Object.defineProperty({}, 'url', { get: boom, enumerable: true }),
  ]
  for (const [name, read] of Object.entries(readers)) {
    for (const [index, value] of odd.entries()) assert.equal(read(value), undefined, `${name}, value ${index}`)
  }
})

test('no member, however odd, throws or passes as a clean value', () => {
  const known =
    'url count id title body tag silent color mode x y width height lang text withClipboard status unread nextAt pc'
  const long = 'x'.repeat(10_000_000)
  const odd = [
    { valueOf: 1, toString: 1 },
    { valueOf: boom, toString: boom },
    new Date(),
    new Map(),
    [5],
    Symbol('x'),
    long,
  ]
  for (const value of odd) {
    const all = Object.fromEntries(known.split(' ').map((name) => [name, value]))
    for (const [name, read] of Object.entries(readers)) {
      if (name !== 'readTheme') assert.equal(read(all), undefined, name)
    }
    assert.deepEqual(readTheme(all), { color: null, mode: 'other' })
    assert.deepEqual(readNotify({ ...all, id: 'abcd-123', title: ' A ', body: undefined, tag: 7n }), {
      id: 'abcd-123',
      title: 'A',
      body: '',
      tag: '',
      silent: false,
      url: '',
    })
    assert.deepEqual(readKivoBotState({ status: 'paused', unread: value, nextAt: value }), {
      status: 'paused',
      unread: 0,
      nextAt: null,
      pc: false,
    })
    assert.equal(readQuickOpen({ dictate: value }), undefined)
    assert.equal(readCaptureOptions({ text: value }), undefined)
  }
})

test('a member is read once, so it cannot change after its check', () => {
  let reads = 0
  const shifting = {
    get url() {
      return reads++ === 0 ? ' https://a.example ' : 'javascript:1'
    },
  }
  assert.equal(readUrlPayload(shifting), 'https://a.example')
})

test('an address is trimmed and bounded', () => {
  const long = 'x'.repeat(4096)
  assert.equal(readUrlPayload({ url: ` ${long} `, other: 1 }), long)
  assert.equal(readUrlPayload({ url: `${long}x` }), undefined)
  assert.equal(readUrlPayload({ url: ' \n' }), undefined)
})

test('a badge is a whole number that fits', () => {
  for (const [count, badge] of [
    [12.9, 12],
    [-3, 0],
    [-0.5, 0],
    [123_456, 9999],
    ['7', 7],
    [7n, 7],
    [null, 0],
    ['abc', undefined],
    [Number.POSITIVE_INFINITY, undefined],
    [undefined, undefined],
  ] as const) {
    assert.equal(readBadge({ count }), badge, String(count))
  }
})

test('a notification is cleaned, cut and never empty', () => {
  const id = 'abcd_123'
  assert.deepEqual(
    readNotify({
      id,
      title: `\0 ${'\x07a'.repeat(300)}`,
      body: 'a\tb\nc ',
      tag: 't',
      silent: true,
      url: 'x'.repeat(2049),
    }),
    { id, title: 'a'.repeat(200), body: 'a\tb\nc', tag: 't', silent: true, url: '' },
  )
  assert.equal(readNotify({ id, title: ' \0 ', body: '' }), undefined)
  for (const bad of ['abcd123', 'a'.repeat(65), 'abcd 123', 'abcd_123\n', 12345678]) {
    assert.equal(readNotify({ id: bad, title: 'A' }), undefined, String(bad))
    assert.equal(readNotificationId({ id: bad }), undefined, String(bad))
  }
  assert.equal(readNotificationId({ id }), id)
})

test('a theme has a full colour or none', () => {
  for (const [color, expected] of [
    [' #ABC ', '#aabbcc'],
    ['#A1b2C3', '#a1b2c3'],
    ['#abcd', null],
    ['#ggg', null],
    ['red', null],
  ] as const) {
    assert.deepEqual(readTheme({ color, mode: 'dark' }), { color: expected, mode: 'dark' }, color)
  }
  assert.deepEqual(readTheme({ mode: 'DARK' }), { color: null, mode: 'other' })
})

test('a menu opens at a point of the window', () => {
  assert.deepEqual(readMenuPoint({ x: -5, y: 20_000.4 }), { x: 0, y: 10_000 })
  assert.deepEqual(readMenuPoint({ x: 2.5, y: '3' }), { x: 3, y: 3 })
  assert.equal(readMenuPoint({ x: 1 }), undefined)
})

test('only the two languages of the application are read', () => {
  for (const [lang, expected] of [
    ['FR-CA', 'fr'],
    ['en', 'en'],
    ['en-GB-oxendict', 'en'],
    ['de', undefined],
    ['french', undefined],
    ['fr-'.padEnd(35, 'x'), 'fr'],
    ['fr-'.padEnd(36, 'x'), undefined],
  ] as const) {
    assert.equal(readSiteLang({ lang }), expected, lang)
  }
})
