import assert from 'node:assert/strict'
import { test } from 'node:test'
import {
  appPath,
  authSessionUrlAllowed,
  classifyNavigation,
  externalUrl,
  isAppUrl,
  isCodePath,
  isLoopbackCallback,
  isRelayReturnUrl,
  loopbackCallbackPort,
  originOf,
  parse,
  windowOpenDecision,
} from './urls.ts'

const SITE = 'https://app.site.example'
const STAGING = 'https://staging.site.example:8443'
const ORIGINS = [SITE, STAGING]

test('an address made to look like the site is not the site', () => {
  for (const [address, expected] of [
    [`${SITE}/c/1`, 'app'],
    ['HTTPS://APP.SITE.EXAMPLE:443/', 'app'],
    [`${STAGING}/`, 'app'],
    ['http://app.site.example/', 'external'],
    ['https://app.site.example:444/', 'external'],
    ['https://staging.site.example/', 'external'],
    ['https://app.site.example.evil.example/', 'external'],
    ['https://xapp.site.example/', 'external'],
    ['https://аpp.site.example/', 'external'], // a Cyrillic first letter
    ['https://evil.example/https://app.site.example/', 'external'],
    ['https://app.site.example@evil.example/', 'blocked'],
    ['https://app.site.example%2F@evil.example/', 'blocked'],
    ['https://me@app.site.example/', 'blocked'],
    ['https://:secret@app.site.example/', 'blocked'],
    ['https://evil.example%2F.app.site.example/', 'blocked'],
    [`blob:${SITE}/1`, 'blocked'],
    [`view-source:${SITE}/`, 'blocked'],
    ['javascript:alert(1)', 'blocked'],
    ['file:///etc/passwd', 'blocked'],
    ['//app.site.example/', 'blocked'],
  ] as const) {
    assert.equal(classifyNavigation(address, ORIGINS), expected, address)
  }
})

test('no rule accepts an unsafe character, an overlong address or a value that is no text', () => {
  const odd: unknown[] = [null, 7, 7n, [`${SITE}/code`], new URL(SITE), { toString: () => `${SITE}/code` }, '']
  for (const character of ['\0', '\t', '\n', '\r', ' ', '\x7f', '\\']) {
    odd.push(`${SITE}/code${character}`, `${character}${SITE}/code`, `ht${character}tps://app.site.example/code`)
  }
  odd.push(`${SITE}/code?`.padEnd(4097, 'x'), `${SITE}/code?`.padEnd(10_000_000, 'x'))
  for (const value of odd) {
    const name = String(value).slice(0, 80)
    assert.equal(parse(value), undefined, name)
    assert.equal(originOf(value), undefined, name)
    assert.equal(isAppUrl(value, ORIGINS), false, name)
    assert.equal(externalUrl(value), undefined, name)
    assert.equal(appPath(value, SITE), undefined, name)
    assert.deepEqual(windowOpenDecision(value, SITE, ORIGINS), { kind: 'deny' }, name)
    assert.equal(loopbackCallbackPort(value), undefined, name)
    assert.equal(isLoopbackCallback(value, 5000), false, name)
    assert.equal(authSessionUrlAllowed(value, ['https://other.example']), false, name)
    assert.equal(isRelayReturnUrl(value), false, name)
    assert.equal(isCodePath(value, ORIGINS), false, name)
  }
  assert.equal(originOf(`${SITE}/`.padEnd(4096, 'x')), SITE)
})

test('the system only gets web and mail addresses, in their normal form', () => {
  for (const [address, expected] of [
    ['HTTP://Example.com:80/a/../b?é', 'http://example.com/b?%C3%A9'],
    ['mailto:me@example.com?subject=Hi', 'mailto:me@example.com?subject=Hi'],
    ['http://me:secret@example.com/', undefined],
    ['https://', undefined],
    ['ftp://example.com/', undefined],
    ['ms-settings:privacy', undefined],
  ] as const) {
    assert.equal(externalUrl(address), expected, address)
  }
})

test('a main window shows pages of the main origin and nothing that the server answers itself', () => {
  for (const [address, path] of [
    ['/c/abc?x=1#y', '/c/abc?x=1#y'],
    ['settings', '/settings'],
    [`${SITE}/a/../b`, '/b'],
    ['/apiary', '/apiary'],
    ['/API', '/API'],
    ['/c/api/x', '/c/api/x'],
    ['/m/maker%2Fmodel', '/m/maker%2Fmodel'],
    ['/100%', '/100%'],
    ['/api', undefined],
    ['/api/v1/files/1', undefined],
    ['/health?x', undefined],
    ['/manifest.json#x', undefined],
    ['/c/../api/x', undefined],
    ['/c/%2e%2E/api/x', undefined],
    ['/%61pi/x%', undefined],
    ['/api%2Fx', undefined],
    ['/c%2f..%2fapi/x', undefined],
    [`${SITE}//api/x`, undefined],
    [`${SITE}//evil.example/c/1`, '/.//evil.example/c/1'],
    ['//evil.example/c/1', undefined],
    [`${STAGING}/c/1`, undefined],
    ['https://me@app.site.example/c/1', undefined],
    [`blob:${SITE}/c/1`, undefined],
    ['javascript:alert(1)', undefined],
    ['/'.padEnd(2048, 'x'), '/'.padEnd(2048, 'x')],
    ['/'.padEnd(2049, 'x'), undefined],
  ] as const) {
    assert.equal(appPath(address, SITE), path, address.slice(0, 80))
    if (path === undefined) continue
    assert.equal(URL.parse(path, SITE)?.href, URL.parse(SITE + path)?.href, 'a path never names a host')
    assert.equal(appPath(path, SITE), path, 'judged again it stays the same')
  }
})

test('a window that a page asks for goes where its address belongs', () => {
  for (const [address, expected] of [
    ['about:blank', { kind: 'deny' }],
    ['data:text/html,x', { kind: 'deny' }],
    ['file:///etc/passwd', { kind: 'deny' }],
    [`blob:${SITE}/1`, { kind: 'deny' }],
    [`${SITE}/c/1?a#b`, { kind: 'navigate', path: '/c/1?a#b' }],
    [`${SITE}/static/logo.png`, { kind: 'viewer', url: `${SITE}/static/logo.png` }],
    [`${STAGING}/c/1`, { kind: 'viewer', url: `${STAGING}/c/1` }],
    ['https://Example.com', { kind: 'external', url: 'https://example.com/' }],
    ['mailto:me@example.com', { kind: 'external', url: 'mailto:me@example.com' }],
  ] as const) {
    assert.deepEqual(windowOpenDecision(address, SITE, ORIGINS), expected, address)
  }
})

test("the agent's sign-in returns to a port of this computer that it names in full", () => {
  const port = (callback: string) =>
    loopbackCallbackPort(`${SITE}/cli-login?redirect_uri=${encodeURIComponent(callback)}`)
  for (const [callback, expected] of [
    ['http://127.0.0.1:1024/callback', 1024],
    ['http://127.0.0.1:65535/callback', 65535],
    ['http://127.0.0.1:1023/callback', undefined],
    ['http://127.0.0.1:65536/callback', undefined],
    ['http://127.0.0.1/callback', undefined],
    ['http://127.0.0.1:80/callback', undefined],
    ['https://127.0.0.1:5000/callback', undefined],
    ['http://localhost:5000/callback', undefined],
    ['http://[::1]:5000/callback', undefined],
    ['http://127.0.0.1.evil.example:5000/callback', undefined],
    ['http://127.0.0.1:5000@evil.example:5000/callback', undefined],
    ['http://me@127.0.0.1:5000/callback', undefined],
    ['http://127.0.0.1:5000/callback/', undefined],
    ['http://127.0.0.1:5000/callback?', undefined],
    ['http://127.0.0.1:5000/callback?a=1', undefined],
    ['http://127.0.0.1:5000/callback#', undefined],
    ['http://127.0.0.1:5000/call back', undefined],
  ] as const) {
    assert.equal(port(callback), expected, callback)
  }
  assert.equal(loopbackCallbackPort(`${SITE}/cli-login`), undefined)

  assert.ok(isLoopbackCallback('http://127.0.0.1:5000/callback?code=1&state=2#x', 5000))
  for (const other of [
    'http://127.0.0.1:5001/callback',
    'http://127.0.0.1:5000/callback/x',
    'https://127.0.0.1:5000/callback',
    'http://localhost:5000/callback',
  ]) {
    assert.equal(isLoopbackCallback(other, 5000), false, other)
  }
})

test('an external sign-in never opens the site itself', () => {
  for (const [address, allowed] of [
    ['https://accounts.example/login', true],
    ['https://notapp.site.example/', true],
    ['https://accounts.example:8443/', true],
    ['http://accounts.example/', false],
    ['https://me@accounts.example/', false],
    ['https://APP.SITE.example/', false],
    ['https://app.site.example:9000/', false],
    ['https://app.site.example./', false],
    ['https://x.app.site.example/', false],
    ['https://staging.site.example/', false],
  ] as const) {
    assert.equal(authSessionUrlAllowed(address, ORIGINS), allowed, address)
  }
})

test('the return of an external sign-in is one exact link', () => {
  for (const [link, expected] of [
    ['kivoai://app-relay', true],
    ['KIVOAI://APP-RELAY?CODE=1', true],
    ['  kivoai://app-relay/  ', true],
    ['kivoai://app-relay/#x', true],
    ['kivoai://app-relay?'.padEnd(512, 'x'), true],
    ['kivoai://app-relay?'.padEnd(513, 'x'), false],
    ['kivoai://app-relay'.padEnd(513), false],
    ['kivoai://app-relay?a b', false],
    ['kivoai://app-relay/x', false],
    ['kivoai://app-relay.evil.example', false],
    ['https://app-relay', false],
  ] as const) {
    assert.equal(isRelayReturnUrl(link), expected, link.slice(0, 80))
  }
})

test('the Code page is known by its whole first segment and its origin', () => {
  for (const [address, expected] of [
    [`${SITE}/code`, true],
    [`${SITE}/code/`, true],
    [`${STAGING}/code/x?local=1`, true],
    [`${SITE}/codes`, false],
    [`${SITE}/c/code`, false],
    [`${SITE}/code/../c/1`, false],
    ['https://evil.example/code', false],
    [`https://me@app.site.example/code`, false],
  ] as const) {
    assert.equal(isCodePath(address, ORIGINS), expected, address)
  }
})
