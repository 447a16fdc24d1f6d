/*
 * Checks what is left of a waiting request once the next one is merged into it: files add up,
 * other content gives way to files or copied content, and the wish to dictate survives both.
 */
import assert from 'node:assert/strict'
import { test } from 'node:test'
import { mergePending } from './quickPending.ts'

test('files join files that wait, files and copied content replace anything else, and dictation stays', () => {
  // The content equals the name, so `file('a')` handed over twice counts as the same file.
  const file = (name: string, size = 1) => ({ name, type: '', dataBase64: name, size })
  const files = { source: 'files', files: [file('a')] } as const
  const copied = { source: 'clipboard', attachText: 'b' } as const
  assert.deepEqual(mergePending(undefined, files), files)
  assert.deepEqual(mergePending(files, { text: 'a' }), { ...files, text: 'a' })
  assert.deepEqual(mergePending({ ...files, text: 'a', dictate: true }, copied), { ...copied, dictate: true })
  assert.deepEqual(mergePending({ text: 'a' }, { dictate: true }), { text: 'a', dictate: true })

  const capture = { name: 'c', type: 'image/png', dataBase64: 'c' } as const
  const refused = { source: 'files', refused: ['too_large'] } as const
  assert.deepEqual(mergePending({ capture }, files), files)
  assert.deepEqual(mergePending({ ...copied, refused: ['concealed'] }, files), files)
  // The second `a` is skipped, yet the refusals of both requests remain.
  assert.deepEqual(mergePending(mergePending(files, refused), { ...files, refused: ['folder'] }), {
    ...files,
    refused: ['folder', 'too_large'],
  })
  // Eleven files for ten places: `a` and `b` to `j` stay, `k` is refused.
  const ten = { source: 'files', files: [...'bcdefghijk'].map((name) => file(name)) } as const
  assert.deepEqual(mergePending(files, ten), {
    source: 'files',
    files: [file('a'), ...ten.files.slice(0, 9)],
    refused: ['too_many'],
  })
})
