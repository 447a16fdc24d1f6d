/*
 * Checks that buildUserAgent returns the bare browser string followed by a single application
 * token, whatever Electron or application tokens the base already holds. Each row gives a base, a
 * version and the expected token.
 */
import assert from 'node:assert/strict'
import { test } from 'node:test'

import packageFile from '../../../package.json' with { type: 'json' }
import { buildUserAgent } from './userAgent.ts'

/** The name that Electron puts into the user agent by default. */
const NAME = packageFile.productName.replaceAll(' ', '')

test('the user agent names the browser and the application, each once', () => {
  const browser =
    'Mozilla/5.0 (X11; Linux x86_64) AppleWebKit/537.36 (KHTML, like Gecko) Chrome/150.0.0.0 Safari/537.36'
  // The last row's version has a space and parentheses, which the version pattern refuses, so the
  // token falls back to 0.0.0.
  for (const [base, version, token] of [
    [browser, '1.2.3', 'KivoDesktop/1.2.3'],
    [browser.replace('Safari', 'Electron/45.0.1 Safari'), '1.2.3', 'KivoDesktop/1.2.3'],
    [
      browser.replace('Chrome', 'kivoai-desktop/0.9 Chrome').replace('Safari', 'electron/45.0.1-beta.2 Safari'),
      '2',
      'KivoDesktop/2',
    ],
    [browser.replace('Chrome', `${NAME}/0.1.0 Chrome`), '0.1.0', 'KivoDesktop/0.1.0'],
    [`${browser} Kivo Desktop/1.0.0+4 KivoDesktop/1.1`, '1.2.0-rc.1', 'KivoDesktop/1.2.0-rc.1'],
    [browser, '1.2 (beta)', 'KivoDesktop/0.0.0'],
  ] as const) {
    assert.equal(buildUserAgent(base, version), `${browser} ${token}`)
  }
})
