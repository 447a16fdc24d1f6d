import assert from 'node:assert/strict'
import { test } from 'node:test'
import { deepLinkFromArgv, deepLinkPath, parseDeepLink } from './deepLink.ts'

const id64 = 'aZ0_-'.padEnd(64, 'x')

test('a link opens the application, a new conversation or a given one, whatever its letter case', () => {
  for (const [link, kind, path] of [
    ['kivoai:', 'open', undefined],
    ['kivoai://', 'open', undefined],
    ['kivoai:///', 'open', undefined],
    ['KIVOAI://Open/', 'open', undefined],
    [' \t\nkivoai://new\r\n', 'new', '/'],
    ['KIVOAI://NEW/', 'new', '/'],
    ['kivoai://new?from=dock#top', 'new', '/'],
    [`kivoai://c/${id64}`, 'chat', `/c/${id64}`],
    ['kivoai://C/aB_-9//', 'chat', '/c/aB_-9'],
    [`kivoai://new?${'x'.repeat(499)}`, 'new', '/'],
  ] as const) {
    const read = parseDeepLink(link)
    assert.equal(read?.kind, kind, link)
    assert.equal(read && deepLinkPath(read), path, link)
  }
})

test('the return of a sign-in keeps the whole link', () => {
  assert.deepEqual(parseDeepLink(' KIVOAI://App-Relay/?code=a/b%20c#d '), {
    kind: 'relay',
    url: 'KIVOAI://App-Relay/?code=a/b%20c#d',
  })
})

test('any other text is no link', () => {
  for (const text of [
    undefined,
    new String('kivoai://new'),
    '',
    'https://new',
    'kivoai',
    'kivoaix://new',
    'kivoai:open',
    'kivoai:///open',
    'kivoai://new/x',
    'kivoai://quit',
    'kivoai://c',
    'kivoai://c/',
    'kivoai://c//a',
    'kivoai://c/a/b',
    'kivoai://c/a.b',
    'kivoai://c/a%2Fb',
    'kivoai://c/é',
    `kivoai://c/${id64}x`,
    'kivoai://ne w',
    'kivoai://ne\tw',
    'kivoai://new\n/',
    'kivoai:\\\\new',
    'kivoai://new/.',
    'kivoai://x/../new',
    'kivoai://../new',
    'kivoai://c/x/../a',
    'kivoai://c/x/%2E%2e/a',
    'kivoai://new?next=/../x',
    'kivoai://app-relay?x=%2e',
    'kivoai://app-relay?a b',
    'kivoai://app-relay/x?code=1',
    'kivoai://me@new',
    'kivoai://me:secret@new',
    'kivoai://new:80',
    `kivoai://new?${'x'.repeat(500)}`,
    'kivoai://new'.padEnd(10_000_000, '/'),
  ]) {
    assert.equal(parseDeepLink(text), undefined, String(text).slice(0, 80))
  }
})

test('the first launch argument that looks like a link is taken, sound or not', () => {
  assert.equal(
    deepLinkFromArgv(['kivo', 3, '--open-folder', '/a', ' KIVOAI:odd thing ', 'kivoai://new']),
    'KIVOAI:odd thing',
  )
  assert.equal(deepLinkFromArgv(['kivo', '--url=kivoai://new', 'kivoai']), undefined)
})
