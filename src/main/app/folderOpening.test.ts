/*
 * Checks which window a folder from outside goes to, and that refusals are explained once and
 * requests are limited. `desk` replaces the application with stubs that write each call to `seen`,
 * so the tests can compare both the calls and their order. The folders are real ones in a
 * temporary directory, because `FolderOpening` resolves paths on the disk.
 */
import assert from 'node:assert/strict'
import { mkdirSync, mkdtempSync, realpathSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { type TestContext, test } from 'node:test'
import type { Application } from '../application.ts'
import { FolderOpening } from './folderOpening.ts'

/** Creates the windows 1 and 2. An agent works for window 2 in the folder "busy". Folder ids are the folders' paths. */
function desk(t: TestContext) {
  const home = realpathSync(mkdtempSync(join(tmpdir(), 'kivo-opening-')))
  t.after(() => rmSync(home, { recursive: true, force: true }))
  const seen: string[] = []
  const folder = (name: string) => {
    mkdirSync(join(home, name), { recursive: true })
    return join(home, name)
  }
  const busy = folder('busy')
  const windowOf = (id: number) => ({
    siteContentsId: id,
    visible: true,
    win: `window ${id}`,
    site: { webContents: { getURL: () => 'https://chat.example/c/1' } },
    showAndFocus: () => seen.push(`show ${id}`),
    navigate: async () => seen.push(`navigate ${id}`),
  })
  const all = [windowOf(1), windowOf(2)]
  const question = Promise.withResolvers<number>()
  const application = {
    context: { lang: 'en' },
    lifecycle: { quitting: false, showMain: () => seen.push('main') },
    codeBridge: {
      folders: { adoptFolder: (path: string) => path },
      ownerFolderIds: (id: number) => (id === 2 ? [busy] : []),
      grants: {
        grantStart: (owner: number, id: string) => seen.push(`grant ${owner} ${id === busy ? 'busy' : 'other'}`),
      },
    },
    windows: {
      all,
      isFull: false,
      current: () => all[0],
      windowOf: (id: number) => all[id - 1],
      open: () => {
        // Adds a window even when `isFull` is true, so the check has to happen in `openWindow`.
        all.push(windowOf(3))
        return all[2]
      },
    },
    platform: {
      // The dialog stays open until the test resolves `question`. A notice without a detail is
      // recorded by its message.
      showQuestion: (_: unknown, { message, detail }: { message: string; detail?: string }) => {
        seen.push(detail || message)
        return question.promise
      },
    },
  }
  return { folder, seen, question, application, folders: new FolderOpening(application as unknown as Application) }
}

test('a folder from outside opens where it is open already, else in a window of its own', async (t) => {
  const { folder, seen, folders } = desk(t)
  await folders.open(folder('busy'))
  // The grant must come before the navigation, so that it exists when the page loads. `splice(0)`
  // also empties the record for the next step.
  assert.deepEqual(seen.splice(0), ['grant 2 busy', 'navigate 2'])
  await folders.open(folder('new'))
  // No window holds this folder, so the current window 1 gets it.
  assert.equal(seen[0], 'grant 1 other')
})

test('a refused folder is told once, however many come', async (t) => {
  const { folder, seen, question, folders } = desk(t)
  const missing = join(folder('here'), 'missing')
  const both = [folders.open(missing), folders.open(missing)]
  // Disk access takes an unknown number of turns of the event loop. The three entries are `main`
  // twice and one explanation.
  while (seen.length < 3) await new Promise(setImmediate)
  question.resolve(0)
  await Promise.all(both)
  assert.equal(seen.filter((line) => line === 'main').length, 2)
  assert.equal(seen.length, 3, seen.join())

  seen.length = 0
  // Each accepted request writes two entries, a grant and a navigation, so 30 of them would give
  // 60. The two refused requests above count towards the limit too.
  for (let at = 0; at < 30; at++) await folders.open(folder('busy'))
  assert.ok(seen.length < 30, 'a program cannot open folders without end')
})

test('a window too many is told to whoever asked for it, once', (t) => {
  const { seen, application, folders } = desk(t)
  folders.openWindow()
  assert.equal(application.windows.all.length, 3)
  application.windows.isFull = true
  // The first dialog is never answered, so the four later calls find it open and stay silent.
  for (let repeat = 0; repeat < 5; repeat++) folders.openWindow()
  assert.deepEqual(seen, ['Too many windows open: close one first.'])
})
