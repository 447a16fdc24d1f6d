import assert from 'node:assert/strict'
import { test } from 'node:test'
import { DiskVersions } from './diskVersions.ts'

const version = (fingerprint: string, text = fingerprint) => ({ text, fingerprint })

test('a text is based on the version whose changes it has, whatever is undone, redone or saved', () => {
  const versions = new DiskVersions(version('first'))
  const at = (state: number) => versions.at(state).fingerprint
  // The person types (2), a change comes from the disk (3), the person types on (4).
  versions.edited(1)
  versions.edited(2)
  versions.merged(2, version('theirs'))
  versions.edited(3)
  assert.deepEqual([1, 2, 3, 4].map(at), ['first', 'first', 'theirs', 'theirs'])

  versions.settle(4, version('saved'))
  assert.deepEqual([2, 3, 4].map(at), ['first', 'saved', 'saved'])

  // Back at 2 it is saved all the same: doing the rest again takes nothing off the disk.
  versions.settle(2, version('chosen'))
  assert.deepEqual([2, 3, 4].map(at), ['chosen', 'chosen', 'chosen'])

  // What is typed after an undo is never based on the version that was undone.
  versions.merged(4, version('later'))
  versions.edited(4)
  assert.equal(at(6), 'chosen')
})

test('a log that grows for hours leaves no more than some of its versions', () => {
  const versions = new DiskVersions(version('first'))
  for (let state = 1; state < 10; state++) versions.merged(state, version(`${state}`, 'x'.repeat(8 * 1024 * 1024)))
  assert.equal(versions.at(10).fingerprint, '9')
  // A save of an older text finds another version on the disk, and asks.
  assert.equal(versions.at(2).fingerprint, null)
})
