/*
 * Checks which folder is shown beside a file name that several tabs share, and which paths change
 * when a folder is renamed.
 */
import assert from 'node:assert/strict'
import { test } from 'node:test'
import { folderHint, renamedPath, type TabPlace } from './tabs.ts'

test('tabs of one name are told apart by their folders', () => {
  const file = (path: string): TabPlace => ({ kind: 'file', path })
  const tabs = [file('src/config.json'), file('test/config.json'), file('config.json'), file('a.ts')]
  const hints = tabs.map((tab) => folderHint(tab, tabs))
  assert.deepEqual(hints, ['src', 'test', '/', undefined])
  // A comparison doesn't count as a second file of the same name.
  assert.equal(folderHint(file('a.ts'), [file('a.ts'), { kind: 'git', path: 'b/a.ts' }]), undefined)
})

test('what lies in a renamed folder goes with it, and its neighbours stay', () => {
  for (const [path, moved] of [
    ['a', 'b'],
    ['a/y/z', 'b/y/z'],
    ['ab/x', 'ab/x'],
    ['c/a/x', 'c/a/x'],
  ] as const) {
    // The prefix that counts is `a/`, not `a`: a bare `startsWith('a')` would turn `ab/x` into
    // `bb/x`.
    assert.equal(renamedPath(path, 'a', 'b'), moved)
  }
})
