/*
 * Checks that `Tree` finds git's and the agent's paths when their accents are encoded differently
 * from those on the disk.
 */
import assert from 'node:assert/strict'
import { test } from 'node:test'
import type { DirEntry } from '../../shared/panels/contract.ts'
import { Tree } from './tree.ts'

test('accented files and folders are marked, whichever way the disk and git write the accent', () => {
  // NFD writes "é" as a letter and a combining accent, NFC as one character, so the two strings
  // look the same but aren't equal.
  const [decomposed, composed] = ['é/présenté.md'.normalize('NFD'), 'é/présenté.md'.normalize('NFC')]
  for (const [onDisk, told] of [
    [decomposed, composed],
    [composed, decomposed],
  ] as const) {
    const tree = new Tree()
    const [folder = ''] = onDisk.split('/')
    const entry = (path: string, type: DirEntry['type']): DirEntry => ({
      path,
      type,
      name: path,
      ignored: false,
      link: false,
    })
    tree.children.set('', [entry(folder, 'dir')]).set(folder, [entry(onDisk, 'file')])
    // Without this, `rows()` would return the folder alone.
    tree.expanded.add(folder)
    tree.decorate({ git: { [told]: 'M' }, agent: [told] })
    const marks = tree.rows().map(({ look }) => [look.git, look.byAgent])
    assert.deepEqual(marks, [
      ['•', true],
      ['M', true],
    ])
    assert.ok(tree.isByAgent(onDisk))
  }
})
