import assert from 'node:assert/strict'
import { test } from 'node:test'
import { DiskVersions } from './diskVersions.ts'

const version = (fingerprint: string, text = fingerprint) => ({ text, fingerprint })

test('a text is based on the version whose changes it has, whatever is undone, redone or saved', () => {
  const versions = new DiskVersions(version('first'))
  const at = (state: number) => versions.at(state).fingerprint
  // The person types (state 2), a change comes from the disk (3), and the person types again (4).
  versions.edited(1)
  versions.edited(2)
  versions.merged(2, version('theirs'))
  versions.edited(3)
  assert.deepEqual([1, 2, 3, 4].map(at), ['first', 'first', 'theirs', 'theirs'])

  versions.settle(4, version('saved'))
  assert.deepEqual([2, 3, 4].map(at), ['first', 'saved', 'saved'])

  // The person undoes back to state 2 and saves. The states that a redo restores are then based on this save.
  versions.settle(2, version('chosen'))
  assert.deepEqual([2, 3, 4].map(at), ['chosen', 'chosen', 'chosen'])

  // A text that is typed after an undo is never based on the version that was undone.
  versions.merged(4, version('later'))
  versions.edited(4)
  assert.equal(at(6), 'chosen')
})

test('a log that grows for hours leaves no more than some of its versions', () => {
  const versions = new DiskVersions(version('first'))
  for (let state = 1; state < 10; state++) versions.merged(state, version(`${state}`, 'x'.repeat(8 * 1024 * 1024)))
  assert.equal(versions.at(10).fingerprint, '9')
  // A save of such an old text finds an unexpected version on the disk, so the editor asks the person.
  assert.equal(versions.at(2).fingerprint, null)
})
