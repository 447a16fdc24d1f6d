/*
 * Checks which paths stay out of a snapshot and how they are merged into their outermost places.
 */
import assert from 'node:assert/strict'
import { test } from 'node:test'
import { excludedRoot, snapshotKeepOut } from './snapshot.ts'

test('secrets and what others made stay out, by their outermost place', () => {
  for (const [path, root] of [
    ['.env', '.env'],
    ['api/prod.ENV.local', 'api/prod.ENV.local'],
    ['.env.example', null],
    ['a/Secrets/b/c.txt', 'a/Secrets'],
    ['keys/id_rsa.pub', 'keys/id_rsa.pub'],
    ['env', null],
    ['keyboard.ts', null],
    ['web/Node_Modules/x/i.js', 'web/Node_Modules'],
    ['web/node_modules', null],
    ['.Yarn/cache/x.zip', '.Yarn/cache'],
    ['app/.yarn/cache/x.zip', null],
    ['', null],
  ] as const) {
    // The path is also the message, so a failure names its row.
    assert.equal(excludedRoot(path), root, path)
  }
})

test('places inside others are left out with them, and too many at once refuse the snapshot', () => {
  const listed = ['secrets/b.txt', 'a.ts', 'secrets-old', 'secrets/a/.env']
  // Three paths merge into `secrets`, while `secrets-old` only shares its first letters and stays
  // separate. `a.ts` and the empty path disappear.
  assert.deepEqual(snapshotKeepOut(listed, ['secrets/big.bin', 'big.bin', '']), ['big.bin', 'secrets', 'secrets-old'])
  assert.equal(snapshotKeepOut(listed, ['big.bin'], 2), null)
  // Without `big.bin` two places remain, which shows that the limit itself is still allowed.
  assert.equal(snapshotKeepOut(listed, [], 2)?.length, 2)
})
