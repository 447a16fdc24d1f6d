import assert from 'node:assert/strict'
import { test } from 'node:test'
import { LOCAL_DEV_ORIGIN, PROD_ORIGIN, STAGING_ORIGIN } from '../config.ts'
import { resolveSite, stagingGateUrl } from './site.ts'

test('an installed build loads the production site whatever the environment says', () => {
  for (const wanted of ['staging', 'local', 'http://localhost:4000']) {
    assert.deepEqual(resolveSite({ KIVOAI_SITE: wanted }, true), {
      origin: PROD_ORIGIN,
      allowedOrigins: [PROD_ORIGIN],
    })
  }
})

test('a development build takes the staging site or a server on this computer, and nothing else', () => {
  for (const [wanted, origin] of [
    [undefined, PROD_ORIGIN],
    ['  STAGING ', STAGING_ORIGIN],
    ['local', LOCAL_DEV_ORIGIN],
    ['http://localhost:4000/', 'http://localhost:4000'],
    ['https://127.0.0.1:8443', 'https://127.0.0.1:8443'],
    ['http://[::1]:4000', 'http://[::1]:4000'],
    ['http://localhost:4000/site', PROD_ORIGIN],
    ['http://localhost:4000/?', PROD_ORIGIN],
    ['http://localhost:4000?a=1', PROD_ORIGIN],
    ['http://localhost:4000#a', PROD_ORIGIN],
    ['http://me@localhost:4000', PROD_ORIGIN],
    ['http://0.0.0.0:4000', PROD_ORIGIN],
    ['http://localhost.example:4000', PROD_ORIGIN],
    ['ftp://localhost', PROD_ORIGIN],
  ] as const) {
    const site = resolveSite({ KIVOAI_SITE: wanted }, false)
    assert.equal(site.origin, origin, String(wanted))
    assert.deepEqual(site.allowedOrigins, [...new Set([PROD_ORIGIN, STAGING_ORIGIN, origin])], String(wanted))
  }
})

test('the staging access page needs the staging site and a sound key', () => {
  const gate = (key: string, packaged = false, origin = STAGING_ORIGIN) =>
    stagingGateUrl({ KIVOAI_DESKTOP_STAGING_KEY: key }, packaged, origin)
  assert.equal(gate(' abcd_ef.~-1 '), `${STAGING_ORIGIN}/__staging_gate?k=abcd_ef.~-1`)
  for (const key of ['abcdefg', 'abcd efgh', 'a'.repeat(257), 'abcdefg&x', '']) assert.equal(gate(key), undefined, key)
  assert.equal(gate('abcdefgh', true), undefined)
  assert.equal(gate('abcdefgh', false, PROD_ORIGIN), undefined)
})
