import assert from 'node:assert/strict'
import { test } from 'node:test'
import { setTimeout as wait } from 'node:timers/promises'
import { SiteNavigation } from './siteNavigation.ts'

test('a link waits for a busy page and doesn’t replace it', async () => {
  const loaded: string[] = []
  const page = { isDestroyed: () => false, mainFrame: { executeJavaScript: () => wait(1500, true) } }
  const window = {
    site: { webContents: page },
    options: { site: { origin: 'https://kivo.test' }, beforeLeavePage: () => true },
  }
  const loader = { isSiteShown: true, open: (url: string) => loaded.push(url) }
  await new SiteNavigation(window as never, {} as never, loader as never, {} as never).open('/c/1')
  assert.deepEqual(loaded, [])
})
