/*
 * Checks the list of trusted folders that the view sends to its window, and which actions from a
 * page it obeys. `viewOf` joins a real `TrustedFoldersView` to a list in memory and a fake window
 * that records the states it draws. Tests take row ids from the last state and send them back as
 * actions, as the page would.
 */
import assert from 'node:assert/strict'
import { test } from 'node:test'

import type { TrustEntry } from '../../shared/trust/folderTrust.ts'
import { readTrustedAction } from '../../shared/trust/trustedFolders.ts'
import type { TrustedState } from '../../shared/windows/localPage.ts'
import { LIGHT } from '../../shared/windows/palette.ts'
import { TrustedFoldersView } from './trustedFolders.ts'

const PAGE = 7

function viewOf(...entries: TrustEntry[]) {
  let list = entries
  const states: TrustedState[] = []
  const view = new TrustedFoldersView({
    lang: 'en',
    colors: () => LIGHT,
    folderTrust: {
      list: () => list,
      remove: (path) => {
        list = list.filter((entry) => entry.path !== path)
        return true
      },
      clear: () => {
        list = []
      },
    },
    window: ({ state }) => {
      const push = () => void states.push(state())
      // `push` on the array returns its new length, so `open` records a state and reports success.
      return { open: () => states.push(state()) > 0, push, isPage: (id) => id === PAGE, close: () => {} }
    },
  })
  view.open()
  const last = () => states.at(-1) ?? assert.fail('Nothing was drawn')
  const remove = (id = '', sender = PAGE) => view.action(sender, { kind: 'remove', id })
  return { view, last, remove, states }
}

const entry = (path: string, at: number, more = {}): TrustEntry => ({ path, at, how: 'question', ...more })

test('the list is newest first, and names folders as they may be shown', () => {
  const { last } = viewOf(entry('/a/old', 1), entry('/home/me', 3, { exact: true }), entry('/a\u202eb/new', 2))
  const rows = last().folders.map(({ name, path, exact, hidden }) => [name, path, exact, hidden])
  assert.deepEqual(rows, [
    ['me', '/home/me', true, false],
    ['new', '/a⟨U+202E⟩b/new', false, true],
    ['old', '/a/old', false, false],
  ])
  assert.equal(last().labels.clearQuestion, 'Stop trusting the 3 folders?')
  assert.equal(viewOf(entry('/a', 1)).last().labels.clearQuestion, 'Stop trusting this folder?')
})

test('a row is removed only by its own page and only from the last state', () => {
  const { view, last, remove, states } = viewOf(entry('/a', 1), entry('/b', 2))
  const old = last().folders[0]?.id
  // Drawing again gives the rows new ids, so `old` no longer leads to a path.
  view.refresh()
  const now = last().folders[0]?.id
  remove(old)
  remove(now, PAGE + 1)
  view.action(PAGE + 1, { kind: 'clear' })
  // The two states come from `open` and `refresh`; the three refused actions drew nothing.
  assert.equal(states.length, 2)
  // The newest folder comes first, so `now` stands for `/b` and `/a` remains.
  remove(now)
  assert.deepEqual(
    last().folders.map(({ path }) => path),
    ['/a'],
  )
  view.action(PAGE, { kind: 'clear' })
  assert.deepEqual(last().folders, [])
})

test('only what the page can mean is read', () => {
  const id = `t_${'0a'.repeat(8)}`
  // The extra `path` is dropped, so a page can't name a folder directly. An id has 16 hex digits,
  // and the 17 in `${id}0` are refused.
  assert.deepEqual(readTrustedAction({ kind: 'remove', id, path: '/a' }), { kind: 'remove', id })
  for (const bad of [null, 'clear', {}, { kind: 'remove' }, { kind: 'remove', id: `${id}0` }, { kind: 'drop', id }]) {
    assert.equal(readTrustedAction(bad), undefined, JSON.stringify(bad))
  }
})
