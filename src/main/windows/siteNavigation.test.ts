/*
 * Tests how `open` settles links that overlap: the page is asked first, and the loader is used
 * only when the page declines and no newer link exists. The empty objects suffice because `open`
 * touches neither the view stack nor the title strip.
 */
import assert from 'node:assert/strict'
import { test } from 'node:test'
import { setTimeout as wait } from 'node:timers/promises'
import { SiteNavigation } from './siteNavigation.ts'

/** Opens links at once, one after the other, and returns what was loaded anew. `answers` has what the page says to each. */
async function loadedAfter(...answers: readonly Promise<boolean>[]): Promise<string[]> {
  const loaded: string[] = []
  const left = [...answers]
  const page = { isDestroyed: () => false, mainFrame: { executeJavaScript: () => left.shift() } }
  const window = {
    site: { webContents: page },
    options: { site: { origin: 'https://kivo.test' }, beforeLeavePage: () => true },
  }
  const loader = { isSiteShown: true, open: (url: string) => loaded.push(url) }
  const navigation = new SiteNavigation(window as never, {} as never, loader as never, {} as never)
  // Each call runs up to its first wait before the next starts, so answers are taken in link order
  // and all links are counted before one is settled.
  await Promise.all(answers.map((_, at) => navigation.open(`/c/${at + 1}`)))
  return loaded
}

test('a link waits for a busy page and doesn’t replace it', async () => {
  // 1500 ms is within the 5000 ms that the page has to answer.
  assert.deepEqual(await loadedAfter(wait(1500, true)), [])
})

test('a link that the page can’t follow replaces it, unless another one came after it', async () => {
  assert.deepEqual(await loadedAfter(wait(10, false)), ['https://kivo.test/c/1'])
  assert.deepEqual(await loadedAfter(wait(10, false), wait(20, true)), [])
  assert.deepEqual(await loadedAfter(wait(10, false), wait(20, false)), ['https://kivo.test/c/2'])
})
