/*
 * Checks the review of what Kivo changed in a project: which files are listed, and what keeping or
 * abandoning does to them. Each test opens its own project, lets the agent run shell commands
 * through messages that begin with `lance`, then uses the buttons and compares the files on disk.
 * Files that the agent copies are prepared beside the project, so that preparing them is no change
 * inside it. The names of the buttons join the file, its state and the lines added and removed, as
 * in `a.txt+3 −3`.
 */
import assert from 'node:assert/strict'
import { existsSync, readdirSync, readFileSync, renameSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { type TestContext, test } from 'node:test'
import type { Running } from '../runtime/control.ts'
import { button, openProject, project, settled } from './panels/folder.ts'
import { soon } from './soon.ts'

const tab = (name: string) => ({ role: 'tab', name })
const MESSAGE = { role: 'textbox', name: 'Écrire à Kivo' }

/**
 * The text has 40 lines, and the keys of `change` count from 1: `lines({ 3: 'trois' })` replaces
 * only the third line.
 */
const lines = (change: Readonly<Record<number, string>> = {}) =>
  `${Array.from({ length: 40 }, (_, at) => change[at + 1] ?? `ligne ${at + 1}`).join('\n')}\n`

async function ask(kivo: Running, text: string): Promise<void> {
  await kivo.press(MESSAGE)
  // The line break at the end sends the message.
  await kivo.type(`${text}\n`)
}

/** Opens a project in which the agent works, with its files beside the conversation. */
async function work(t: TestContext, files: Record<string, string>) {
  const dir = project({ 'a.txt': lines(), ...files })
  const kivo = await openProject(t, dir)
  await kivo.press(button('Fichiers'))
  await kivo.find({ role: 'treeitem', name: 'a.txt' })
  await settled()
  const text = (name: string) => readFileSync(join(dir, name), 'utf8')
  const trash = () => {
    // The trash lies in the data folder beside the project. Its folder may not exist before
    // something is thrown away, which counts as empty.
    const place = join(dir, '..', 'data', 'Trash', 'files')
    return existsSync(place) ? readdirSync(place) : []
  }
  return { kivo, dir, text, trash }
}

test('what Kivo changed is listed, and kept or abandoned part by part', async (t) => {
  const { kivo, dir, text, trash } = await work(t, {})
  writeFileSync(join(dir, '..', 'changed.txt'), lines({ 3: 'trois', 20: 'vingt', 38: 'trente-huit' }))
  await ask(kivo, 'lance cp ../changed.txt a.txt; echo neuf > neuf.txt')
  // This answer also covers later commands, so a test that gives it has to answer only once.
  await kivo.press(button('Toujours autoriser'))
  await kivo.find(button('neuf.txtnouveau+1 −0'))
  await kivo.press(button('a.txt+3 −3'))
  await kivo.find(tab('a.txtKivo'))
  await kivo.find('Morceau 1 sur 3')
  await settled()

  // Keeping a part only takes it off the list: three parts become two, and the file stays as it
  // is.
  await kivo.press(button('Garder'))
  await kivo.find('Morceau gardé.')
  await kivo.find('Morceau 1 sur 2')
  await kivo.find(button('a.txt+2 −2'))
  await kivo.press(button('Morceau suivant'))
  await kivo.find('2 sur 2')
  await kivo.press(button('Abandonner'))
  await kivo.find('Morceau 1 sur 1')
  const left = text('a.txt')
  assert.ok([lines({ 3: 'trois', 20: 'vingt' }), lines({ 3: 'trois', 38: 'trente-huit' })].includes(left), left)
  // The version with all three changes went to the trash before the file was rewritten, although
  // `a.txt` is still in the project.
  assert.deepEqual(trash(), ['a.txt'])
  await kivo.press(button('Garder'))
  await kivo.gone(tab('a.txtKivo'))
  await kivo.gone(button('a.txt+1 −1'))
  assert.equal(text('a.txt'), left)

  await kivo.press(button('neuf.txtnouveau+1 −0'))
  await kivo.find('Kivo a créé ce fichier dans cette session.')
  await kivo.press(button('Abandonner'))
  await kivo.gone(tab('neuf.txtKivo'))
  // The file leaves the project and arrives in the trash as two effects, so both are awaited.
  await soon('in the trash', () => !existsSync(join(dir, 'neuf.txt')) && trash().includes('neuf.txt'))
  await kivo.gone('À relire')
})

test('the review holds while the person writes and Kivo goes on', async (t) => {
  const { kivo, dir, text } = await work(t, { 'image.dat': 'avant\0' })
  const change = async (name: string, content: string) => {
    writeFileSync(join(dir, '..', 'changed'), content)
    await ask(kivo, `lance cp ../changed ${name}`)
  }
  await change('a.txt', lines({ 3: 'trois' }))
  await kivo.press(button('Toujours autoriser'))
  await kivo.press(button('a.txt+1 −1'))
  await kivo.find('Morceau 1 sur 1')
  await kivo.press(button('Fichiers'))
  await settled()

  await kivo.press('trois')
  for (const key of ['ArrowDown', 'ArrowDown', 'ArrowDown', 'Home']) await kivo.key(key)
  await kivo.type('à moi ')
  await kivo.press(button('Garder'))
  await kivo.find('Enregistrez d’abord vos modifications de ce fichier.')
  await kivo.press('à moi ligne 6')
  await kivo.key('Ctrl+S')
  await soon('saved', () => text('a.txt').includes('à moi'))
  // The line that the person saved is not counted as a part, so there is still one.
  await kivo.find('Morceau 1 sur 1')

  const mine = text('a.txt')
  await change('a.txt', mine.replace('ligne 30', 'trente'))
  await kivo.find('Morceau 1 sur 2')
  // The editor is redrawing the changes, which could part the two clicks of a double click. So the keyboard selects.
  await kivo.press('trois')
  await kivo.key('Home')
  await kivo.key('Shift+End')
  await kivo.press(button('Demander à KivoCtrl+L'))
  await kivo.find('Ajouté à votre message pour Kivo.')
  await soon('the line in the message', async () => (await kivo.find(MESSAGE)).value.startsWith('@a.txt#3-3'))
  // The reference is deleted, or the next request to the agent would be typed behind it.
  await kivo.press(MESSAGE)
  await kivo.key('Ctrl+A')
  await kivo.key('Delete')
  await kivo.press(button('Tout abandonner…'))
  await kivo.gone(tab('a.txtKivo'))
  assert.equal(text('a.txt'), mine.replace('trois', 'ligne 3'), 'what the person wrote stays')

  // A line of the person's own stays when the agent's new file is abandoned, so there is nothing to ask.
  await change('liste.txt', 'pain\n')
  await kivo.press(button('liste.txtnouveau+1 −0'))
  await kivo.find('Morceau 1 sur 1')
  await settled()
  await kivo.press('pain')
  // The file ends with a line break, so the cursor lands on an empty second line and the agent's
  // `pain` stays untouched.
  await kivo.key('Ctrl+End')
  await kivo.type('à moi')
  await kivo.key('Ctrl+S')
  await soon('saved', () => text('liste.txt').includes('à moi'))
  await kivo.press(button('Tout abandonner…'))
  await kivo.gone(tab('liste.txtKivo'))
  assert.equal(text('liste.txt'), 'à moi')

  // If the person changed the agent's own line, it would go to the trash with the file. So the person is asked.
  await change('neuf.txt', 'neuf')
  await kivo.press(button('neuf.txtnouveau+1 −0'))
  await kivo.find('Morceau 1 sur 1')
  await settled()
  await kivo.press('neuf')
  await kivo.type('!')
  await kivo.key('Ctrl+S')
  await soon('saved', () => text('neuf.txt').includes('!'))
  await kivo.press(button('Tout abandonner…'))
  await kivo.find('« neuf.txt » part à la corbeille de l’ordinateur.')
  await kivo.press(button('Abandonner les changements'))
  await kivo.gone(tab('neuf.txtKivo'))

  // The null character makes the file binary, so the list has `?` in place of line counts.
  await change('image.dat', 'après\0')
  await kivo.press(button('image.dat?'))
  await kivo.find('Fichier binaire : il ne s’ouvre pas dans l’éditeur.')
  await kivo.press(button('Tout abandonner…'))
  await soon('as it was', () => text('image.dat') === 'avant\0')
  await kivo.gone('À relire')
})

test('a press abandons the part that it began on, though Kivo changes another one meanwhile', async (t) => {
  const { kivo, dir, text } = await work(t, {})
  // The agent's second command waits for this file, so the test decides at which moment of the
  // press the change happens.
  const go = join(dir, '..', 'go')
  writeFileSync(join(dir, '..', 'first'), lines({ 6: 'six' }))
  writeFileSync(join(dir, '..', 'second'), lines({ 3: 'trois', 6: 'six' }))
  await ask(kivo, 'lance cp ../first a.txt')
  await kivo.press(button('Toujours autoriser'))
  await kivo.press(button('a.txt+1 −1'))
  await kivo.find('Morceau 1 sur 1')
  await ask(kivo, 'lance until [ -e ../go ]; do sleep 0.1; done; cp ../second a.txt')
  await kivo.press(button('Afficher côte à côte'))
  await settled()

  await kivo.point(button('Abandonner'))
  // The button is held down while the file changes, and released only when both parts are known.
  await kivo.hold()
  writeFileSync(go, '')
  await kivo.find('trois')
  await kivo.find(button('a.txt+2 −2'))
  // The page reads the new parts a moment later, and draws them when the button is released.
  await settled()
  await kivo.release()
  await soon('one part abandoned', () => text('a.txt') !== lines({ 3: 'trois', 6: 'six' }))
  assert.equal(text('a.txt'), lines({ 3: 'trois' }))
})

test('what the person saves elsewhere while Kivo waits for an answer, and what Kivo only reads, is not Kivo’s', async (t) => {
  const { kivo, dir, text } = await work(t, { 'b.txt': lines() })
  // Permission is given only once, so the next command asks again and there is a wait in which the
  // person can save.
  const question = button('Autoriser une fois')
  await ask(kivo, "lance sed -i 's/ligne 3$/trois/' a.txt")
  await kivo.find(question)
  // This is how vim saves a file.
  writeFileSync(join(dir, 'b.txt~'), lines({ 9: 'à moi' }))
  // Renaming puts a new file in the place of the old one, which differs from writing into it. It
  // happens while the question is still open.
  renameSync(join(dir, 'b.txt~'), join(dir, 'b.txt'))
  await settled()
  await kivo.press(button('Refuser'))
  await kivo.find('La commande n’est pas allée au bout.')
  await ask(kivo, 'lis b.txt')
  await kivo.find('Il commence ainsi :')

  await ask(kivo, "lance sed -i 's/ligne 4$/quatre/' a.txt")
  await kivo.press(question)
  await kivo.find(button('a.txt+1 −1'))
  // The button for `a.txt` is awaited first, so the list is already up to date when `b.txt` must
  // be missing from it.
  await kivo.gone(button('b.txt+1 −1'))
  assert.equal(text('b.txt'), lines({ 9: 'à moi' }))
})

test('what Kivo changes is listed, however many files come and go beside it', async (t) => {
  // The agent works in the subfolder `app`, while the rule that ignores `node_modules` lies in the
  // folder above.
  const top = project({ 'app/a.txt': lines(), 'app/b.txt': lines(), '.gitignore': 'node_modules\n' })
  const install =
    'mkdir -p $(seq -f node_modules/p%g 3000); for i in $(seq 3000); do for j in 1 2 3; do echo > node_modules/p$i/$j; done; done'
  // The script makes 3,000 folders with three files each, so 9,000 files appear before the changes
  // that matter.
  writeFileSync(join(top, '..', 'install.sh'), `${install}\n`)
  const kivo = await openProject(t, join(top, 'app'))
  await kivo.press(button('Fichiers'))
  await kivo.find({ role: 'treeitem', name: 'a.txt' })
  await settled()
  await ask(kivo, 'lance sh ../../install.sh')
  await kivo.press(button('Toujours autoriser'))
  await kivo.find('La commande est terminée, sans erreur.')
  // One command deletes all those files and also changes, deletes and creates one file each. The
  // three must still be found among them.
  await ask(kivo, "lance rm -rf node_modules; sed -i 's/ligne 3$/trois/' a.txt; rm b.txt; echo neuf > neuf.txt")
  await kivo.find(button('a.txt+1 −1'))
  await kivo.find(button('b.txtsupprimé+0 −40'))
  await kivo.find(button('neuf.txtnouveau+1 −0'))

  await kivo.press(button('b.txtsupprimé+0 −40'))
  await kivo.find('Kivo a supprimé ce fichier dans cette session.')
  await settled()
  // Abandoning a deletion brings the file back. There is no newer version to throw away, so the
  // message must not speak of the trash.
  await kivo.press(button('Tout abandonner…'))
  const told = await kivo.find('est revenu à sa version d’avant Kivo.')
  assert.doesNotMatch(told.text, /corbeille/, 'no version was abandoned')
})
