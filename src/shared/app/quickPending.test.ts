import assert from 'node:assert/strict'
import { test } from 'node:test'
import { mergePending } from './quickPending.ts'

test('what the system hands over replaces what waited, anything else joins it, and dictation stays', () => {
  const files = { source: 'files', files: [] } as const
  const copied = { source: 'clipboard', attachText: 'b' } as const
  assert.deepEqual(mergePending(undefined, files), files)
  assert.deepEqual(mergePending(files, { text: 'a' }), { ...files, text: 'a' })
  assert.deepEqual(mergePending({ ...files, text: 'a', dictate: true }, copied), { ...copied, dictate: true })
  assert.deepEqual(mergePending({ text: 'a' }, { dictate: true }), { text: 'a', dictate: true })
})
