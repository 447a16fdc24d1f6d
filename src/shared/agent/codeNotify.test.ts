/*
 * Checks when a notification is due, which path it opens, and which titles say that an agent is
 * done.
 */
import assert from 'node:assert/strict'
import { test } from 'node:test'
import { codeLink, DONE_TITLE, shouldNotifyCode } from './codeNotify.ts'

test('the person is told as they chose, and never with notices off', () => {
  const when = ['background', 'always', 'never'] as const
  const told = (enabled: boolean, watched: boolean) => when.map((each) => shouldNotifyCode(enabled, each, watched))
  assert.deepEqual(told(true, false), [true, true, false])
  assert.deepEqual(told(true, true), [false, true, false])
  assert.deepEqual(told(false, false), [false, false, false])
})

test('a link to the Code page names only what reads as an id', () => {
  const folder = `f_${'0a'.repeat(12)}`
  assert.equal(codeLink(folder, 's:1'), `/code?local=${folder}&s=s%3A1`)
  assert.equal(codeLink(folder, 'a b'), `/code?local=${folder}`)
  assert.equal(codeLink(folder, null), `/code?local=${folder}`)
  // A folder id that fails its check drops the session as well, because a session is only named
  // inside a folder.
  assert.equal(codeLink('f_1&s=2', 's'), '/code')
})

test('the site says that an agent is done in two languages', () => {
  // The third title begins like the first, but a letter follows "fini", so the word boundary in
  // the pattern rejects it.
  const titles = ['Kivo a fini · shop', 'Kivo is done', 'Kivo a finition', 'Kivo a une question']
  assert.deepEqual(
    titles.map((title) => DONE_TITLE.test(title)),
    [true, true, false, false],
  )
})
