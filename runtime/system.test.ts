/*
 * Checks where the languages come from, with a temporary folder for the stored ones.
 */
import assert from 'node:assert/strict'
import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { test } from 'node:test'
import { hearLanguages, systemLanguages } from './system.ts'

test('the languages are those of the environment, else of the browser that came last, else French', (t) => {
  const folder = mkdtempSync(join(tmpdir(), 'kivo-languages-'))
  t.after(() => rmSync(folder, { recursive: true, force: true }))
  // `C.UTF-8` is cut to `C`, which doesn't begin with two small letters, so the environment names
  // no language.
  Object.assign(process.env, { XDG_CONFIG_HOME: folder, LANGUAGE: '', LC_ALL: '', LC_MESSAGES: '', LANG: 'C.UTF-8' })
  for (const [accepted, languages] of [
    [undefined, ['fr-FR']],
    ['*', ['fr-FR']],
    ['en-GB,en;q=0.9', ['en-GB', 'en']],
    ['../x', ['en-GB', 'en']],
  ] as const) {
    // The rows build on each other: `../x` is rejected, so the languages of the row before stay.
    hearLanguages(accepted)
    assert.deepEqual(systemLanguages(), languages, accepted)
  }
  process.env.XDG_CONFIG_HOME = '/proc'
  hearLanguages('it')
  assert.deepEqual(systemLanguages(), ['fr-FR'], 'nothing can be kept there')
  process.env.LANG = 'de_DE.UTF-8'
  hearLanguages('it')
  assert.deepEqual(systemLanguages(), ['de-DE'])
})
