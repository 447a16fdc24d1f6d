/*
 * Checks that direction marks in a file name come out as visible codes and that a count of 2
 * selects the plural text.
 */
import assert from 'node:assert/strict'
import { test } from 'node:test'
import { PANEL_STRINGS } from '../../shared/panels/strings.ts'
import { setTexts, t } from './texts.ts'

test('the name of a file turns nothing around in a question', () => {
  // `setTexts` writes the language to the document element, which Node doesn't have.
  Object.assign(globalThis, { document: { documentElement: {} } })
  setTexts(PANEL_STRINGS.en, 'en')
  const text = t('git.discardOne', { name: 'notes\u202e”tsol eb ton lliw\u202c.txt' })
  assert.equal(text, 'The changes to “notes⟨U+202E⟩”tsol eb ton lliw⟨U+202C⟩.txt” will be lost.')
  assert.equal(t('git.discardMany', { n: 2 }), 'The changes to 2 files will be lost (new files go to the Trash).')
})
