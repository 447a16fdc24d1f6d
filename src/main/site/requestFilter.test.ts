/*
 * Runs `RequestFilter` against a fake session that keeps only the last listener and its URL
 * patterns, as each registration replaces the one before. `refuses` plays the part of the network:
 * it applies the patterns, then asks the listener for its verdict.
 */
import assert from 'node:assert/strict'
import { test } from 'node:test'
import type { OnBeforeRequestListenerDetails, Session } from 'electron'
import { RequestFilter } from './requestFilter.ts'

const SITE = 'https://kivo.example'

test('a held page sends nothing, by itself or through a worker, and sockets to the relay never pass', () => {
  let urls: readonly string[] = []
  let listener: (details: object, answer: (verdict: { cancel: boolean }) => void) => void = () => {}
  const session = {
    webRequest: {
      onBeforeRequest: (filter: { urls: string[] }, given: typeof listener) => {
        urls = filter.urls
        listener = given
      },
    },
  }
  const refuses = (details: Partial<OnBeforeRequestListenerDetails>) => {
    // Without `<all_urls>` an ordinary request never reaches the listener, so it passes. Only
    // sockets are still checked.
    if (!urls.includes('<all_urls>') && !details.url?.startsWith('ws')) return false
    let refused = false
    listener({ url: `${SITE}/api`, referrer: '', ...details }, ({ cancel }) => {
      refused = cancel
    })
    return refused
  }
  const filter = new RequestFilter(session as unknown as Session, [SITE])
  const relay = { url: 'wss://kivo.example/code/rc/1', webContentsId: 2 }

  filter.start()
  assert.deepEqual([refuses({ webContentsId: 1 }), refuses(relay)], [false, true])
  filter.hold(1)
  // Page 1 is held. A request without `webContentsId` counts as a worker's and is judged by its
  // origin or referrer; the relay is refused even to page 2.
  for (const [details, refused] of [
    [{ webContentsId: 1 }, true],
    [{ webContentsId: 1, url: 'wss://else.example/live' }, true],
    [{ webContentsId: 2 }, false],
    [{ initiatorOrigin: SITE }, true],
    [{ referrer: `${SITE}/c/1` }, true],
    [{ initiatorOrigin: 'https://else.example' }, false],
    [relay, true],
  ] as const) {
    assert.equal(refuses(details), refused, JSON.stringify(details))
  }
  // Releasing the last held page narrows the patterns to sockets again.
  filter.release(1)
  assert.deepEqual(
    [refuses({ webContentsId: 1 }), refuses({ initiatorOrigin: SITE }), refuses(relay)],
    [false, false, true],
  )
})
