/*
 * Starts the application on a prepared list of three trusted folders, then removes one and later
 * the rest through the settings, comparing the file on disk after each removal.
 */
import assert from 'node:assert/strict'
import { mkdirSync, readFileSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { test } from 'node:test'
import { newFolder } from '../src/main/core/testFolder.ts'
import { startKivo } from './kivo.ts'
import { soon } from './soon.ts'

test('the person sees which folders they trust and takes that back, one or all', async (t) => {
  const config = newFolder('trusted')
  const file = join(config, 'Kivo Desktop (développement)', 'code-trust.json')
  // The second name holds U+202E, which turns the direction of the text that follows, so exe.tob
  // would be displayed as bot.exe. The screen must show a visible mark instead, while the file
  // keeps the raw character.
  const folders = ['/work/shop', '/work/\u202eexe.tob', '/work/site'].map((path, at) => ({ path, at, how: 'question' }))
  mkdirSync(join(file, '..'), { recursive: true })
  writeFileSync(file, JSON.stringify({ version: 1, migrated: true, folders }))
  // Reads the file afresh on each call, so the checks see what was saved and not only what is
  // displayed.
  const trusted = () => JSON.parse(readFileSync(file, 'utf8')).folders.map((entry: { path: string }) => entry.path)

  const { kivo } = await startKivo(t, { config })
  await kivo.press('Réglages')
  await kivo.press('Kivo Desktop')
  await kivo.press('Dossiers de confiance')
  await kivo.find('/work/⟨U+202E⟩exe.tob')
  await kivo.find('Attention : cette demande contient des caractères invisibles')
  // Two clicks must remove one folder only: the second may not fall on the neighbour that moves
  // into its place.
  await kivo.press({ role: 'button', name: 'Retirer la confiance à site' }, { clicks: 2 })
  await kivo.gone('/work/site')
  assert.deepEqual(trusted(), ['/work/shop', '/work/\u202eexe.tob'])
  assert.equal((await kivo.find({ role: 'button', name: 'Retirer la confiance à ⟨U+202E⟩exe.tob' })).focused, true)

  await kivo.press('Tout retirer…')
  await kivo.find('Retirer la confiance aux 2 dossiers ?')
  // The focus starts on the button that changes nothing, and Escape leaves the list as it was, so
  // the question has to be opened again.
  assert.equal((await kivo.find({ role: 'button', name: 'Annuler' })).focused, true)
  await kivo.key('Escape')
  await kivo.press('Tout retirer…')
  await kivo.press({ role: 'button', name: 'Tout retirer' })
  await kivo.find('Aucun dossier de confiance.')
  assert.deepEqual(trusted(), [])
  await kivo.gone('Tout retirer…')
  await kivo.key('Escape')
  await soon('one window', async () => (await kivo.read()).windows.length === 1)
})
