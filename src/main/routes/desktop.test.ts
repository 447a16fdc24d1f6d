import assert from 'node:assert/strict'
import { test } from 'node:test'
import { DESKTOP_IPC } from '../../shared/channels.ts'
import type { Application } from '../application.ts'
import { checksOf } from './checks.ts'
import { registerDesktopRoutes } from './desktop.ts'
import { testIpc } from './fixture.ts'

type UpdateStatus = Awaited<ReturnType<Application['updater']['status']>>

test('a page reports what it works on, and installs an update only when one was offered and somebody clicked', async () => {
  const seen: string[] = []
  const hand = { clicked: false }
  let status: UpdateStatus = { status: 'unavailable' }
  const background = {
    announcedUpdate: undefined as string | undefined,
    update: (owner: number, works: unknown) => seen.push(`${owner} ${JSON.stringify(works)}`),
  }
  const application = {
    context: { lang: 'en', site: {} },
    background,
    gestures: { recent: () => hand.clicked },
    updater: { status: async () => status },
    lifecycle: { installUpdate: () => seen.push('install') },
  } as unknown as Application
  const { ipc, ask, askInShort } = testIpc('en')
  registerDesktopRoutes(ipc, application, checksOf(application))

  const works = [{ id: 'a', kind: 'answer' }]
  assert.equal(await askInShort(DESKTOP_IPC.setActivity, 3, works), 'ok')
  assert.equal(await askInShort(DESKTOP_IPC.setActivity, 3, []), 'ok')
  assert.equal(await askInShort(DESKTOP_IPC.setActivity, 3, 'a'), 'invalid: Invalid request.')
  assert.deepEqual(seen.splice(0), [`3 ${JSON.stringify(works)}`, '3 []'])

  assert.equal(await askInShort(DESKTOP_IPC.installUpdate, 1), 'refused: Request refused.')
  hand.clicked = true
  assert.equal(await askInShort(DESKTOP_IPC.installUpdate, 1), 'unavailable: Kivo Desktop is up to date.')
  background.announcedUpdate = '2.0.0'
  assert.equal(await askInShort(DESKTOP_IPC.installUpdate, 1), 'ok')
  assert.deepEqual(seen, ['install'])

  for (const [next, message] of [
    [{ status: 'unavailable' }, 'Automatic updates are not available in this version.'],
    [{ status: 'unavailable', failed: true }, 'The update check did not succeed. Try again later.'],
    [{ status: 'available', version: '2.0.0' }, 'There is a new version.'],
    [{ status: 'ready', version: '2.0.0' }, 'The update is ready: it will be installed on the next restart.'],
  ] satisfies [UpdateStatus, string][]) {
    status = next
    const { failed: _, ...told } = { failed: undefined, ...next }
    assert.deepEqual(await ask(DESKTOP_IPC.checkUpdates), { ok: true, value: { ...told, message } })
  }
})
