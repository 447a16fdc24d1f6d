/*
 * Opens a folder in file manager, editor, terminal and trash, using small scripts in place of the
 * real programs. Each script writes down how it was called, and opens presses an entry, waits for
 * that record and returns it. Programs are added and removed along the way, so each step depends
 * on those installed before it.
 */
import assert from 'node:assert/strict'
import { existsSync, mkdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { dirname, join } from 'node:path'
import { test } from 'node:test'
import { newFolder } from '../src/main/core/testFolder.ts'
import { startKivo } from './kivo.ts'
import { soon } from './soon.ts'

const button = (name: string) => ({ role: 'button', name })

test('a folder opens in the person’s other programs, whatever it is called', async (t) => {
  const home = newFolder('openers')
  // Quotes, an ampersand, a command substitution and a percent sign would each change the path if
  // it passed through a shell or a template unescaped.
  const dir = join(home, `L'été & "co" ; $(rm -rf) 100%`)
  mkdirSync(dir)
  const seen = join(home, 'seen')
  /** Makes a program that records its folder and arguments. */
  const program = (file: string) => {
    mkdirSync(dirname(file), { recursive: true })
    // Writes the program's own name, its working folder and then each argument, one per line.
    writeFileSync(file, `#!/bin/sh\nprintf '%s\\n' "\${0##*/}" "$PWD" "$@" > '${seen}'\n`, { mode: 0o755 })
  }
  const opens = async (press: string, name: string) => {
    // Removes the last record, so that an earlier run of the same program can't count as this one.
    rmSync(seen, { force: true })
    await kivo.press(press)
    const lines = () => (existsSync(seen) ? readFileSync(seen, 'utf8').trimEnd().split('\n') : [])
    await soon(name, () => lines()[0] === name)
    // Drops the name. The working folder comes first in the result, and callers that don't care
    // about it drop it with another slice.
    return lines().slice(1)
  }
  const [bin, programs] = [join(home, 'bin'), join(home, 'programs')]
  program(join(bin, 'xdg-open'))
  const { kivo } = await startKivo(t, {
    main: join(import.meta.dirname, 'openers', 'main.ts'),
    args: [`--open-folder=${dir}`],
    env: { PATH: `${bin}:${process.env.PATH}`, STORY_PROGRAMS: programs, KIVO_DEV_WITH: 'quick' },
  })

  await kivo.press(button('Pas maintenant'))
  await kivo.press('Dossier')
  await kivo.press('Ouvrir dans l’éditeur')
  await kivo.find('Ce dossier n’est pas de confiance')
  // Looking at the files needs no trust, unlike the editor, which was just refused.
  assert.deepEqual((await opens('Voir les fichiers', 'xdg-open')).slice(1), [dir])

  await kivo.press(button('Faire confiance à ce dossier'))
  await kivo.find('Ce dossier vient-il d’une source de confiance ?')
  await kivo.press(button('Faire confiance à ce dossier'))
  await kivo.find({ role: 'textbox', name: 'Écrire à Kivo' })
  await kivo.press('Dossier')
  assert.deepEqual((await opens('Ouvrir dans l’éditeur', 'xdg-open')).slice(1), [dir], 'no editor yet')
  await kivo.press('Ouvrir un terminal')
  await kivo.find('Aucun terminal trouvé sur cet ordinateur.')

  // Moves the application's clock on by ten seconds, so the openings above no longer count against
  // the limit.
  await kivo.call('rest')
  for (const name of ['code', 'cursor', 'xterm', 'kitty']) program(join(programs, 'usr/bin', name))
  assert.deepEqual((await opens('Ouvrir dans l’éditeur', 'code')).slice(1), [dir])
  // With both terminals installed, kitty is chosen and gets the folder as an option too; xterm
  // gets it only as its working folder.
  assert.deepEqual(await opens('Ouvrir un terminal', 'kitty'), [dir, '--directory', dir])
  rmSync(join(programs, 'usr/bin/kitty'))
  assert.deepEqual(await opens('Ouvrir un terminal', 'xterm'), [dir])
  program(join(bin, 'gio'))
  assert.deepEqual((await opens('Ouvrir la corbeille', 'gio')).slice(1), ['open', 'trash:///'])

  await kivo.press('Réglages')
  await kivo.press('Kivo Desktop')
  const editor = { role: 'combobox', name: 'Éditeur' }
  await kivo.press(editor)
  await kivo.type('Cursor\n')
  await soon('the choice', async () => (await kivo.find(editor)).value === 'cursor')
  await kivo.press({ role: 'link', name: 'Code' })
  await kivo.press({ role: 'link', name: 'été' })
  await kivo.press('Dossier')
  assert.deepEqual((await opens('Ouvrir dans l’éditeur', 'cursor')).slice(1), [dir])
})
