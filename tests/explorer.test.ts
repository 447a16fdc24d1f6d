import assert from 'node:assert/strict'
import { existsSync, readdirSync, readFileSync, renameSync, symlinkSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { test } from 'node:test'
import { setTimeout as wait } from 'node:timers/promises'
import { newFolder } from '../src/main/core/testFolder.ts'
import { button, git, openProject, project, settled } from './panels/folder.ts'
import { soon } from './soon.ts'

const item = (name: string) => ({ role: 'treeitem', name })

test('the project’s files beside the conversation: found, named, made, thrown away', async (t) => {
  const dir = project()
  const kivo = await openProject(t, dir, { main: join(import.meta.dirname, 'editor/main.ts') })
  await kivo.press(button('Fichiers'))
  await kivo.find(item('README.md'))
  await settled()

  // The explorer moves under the pointer. Its page gets the click only when it accepts clicks again.
  await kivo.point(item('package.json'))
  await kivo.call('armBusy')
  await kivo.hold()
  await kivo.release()
  await kivo.press(item('src'))
  await kivo.press(item('prix.ts'))
  await kivo.key('F2')
  // Files appear and disappear while the person types a name. The field must stay in its place, and no half-typed name
  // may be written.
  await kivo.type('tarif')
  writeFileSync(join(dir, 'a-côté.txt'), '')
  await wait(600)
  assert.deepEqual(readdirSync(join(dir, 'src')).sort(), ['pages', 'panier.ts', 'prix.ts'])
  await kivo.key('Enter')
  await kivo.find(item('tarif.ts'))
  await kivo.find(item('a-côté.txt'))
  await kivo.find({ role: 'tab', name: 'tarif.ts' })
  await kivo.gone({ role: 'tab', name: 'package.json' })
  assert.equal(readFileSync(join(dir, 'src/tarif.ts'), 'utf8'), 'export const prix = 3\n')

  await kivo.press(button('Nouveau fichier'))
  await kivo.type('../sorti.ts')
  await kivo.find('Ce nom contient un caractère interdit.')
  await kivo.key('Ctrl+A')
  await kivo.type('outils/a.ts\n')
  await kivo.find(item('a.ts'))
  await kivo.find({ role: 'tab', name: 'a.ts' })
  await settled()
  await kivo.type('outil()')
  await kivo.key('Ctrl+S')
  await soon('the new text', () => readFileSync(join(dir, 'src/outils/a.ts'), 'utf8') === 'outil()')

  // The tree reads the new folder slowly. The person goes back to the file before, and renames that one. Its row is above
  // the new folder's, so it stays in its place.
  await kivo.press(item('README.md'))
  await kivo.call('holdBack', 'tard')
  await kivo.press(button('Nouveau fichier'))
  await kivo.type('tard/b.ts\n')
  await kivo.find({ role: 'tab', name: 'b.ts' })
  await kivo.press(item('a.ts'))
  await kivo.call('holdBack', '')
  await kivo.find(item('b.ts'))
  await kivo.key('F2')
  await kivo.type('taxe\n')
  await kivo.find(item('taxe.ts'))
  assert.ok(existsSync(join(dir, 'src/outils/taxe.ts')))

  await kivo.press(item('README.md'), { button: 'right' })
  await kivo.press({ role: 'menuitem', name: 'Ajouter au message pour Kivo' })
  await soon('the file in the message', async () => {
    return (await kivo.find({ role: 'textbox', name: 'Écrire à Kivo' })).value === '@README.md '
  })

  await kivo.press(item('README.md'))
  await kivo.key('Delete')
  await kivo.find('Mettre à la corbeille ?')
  assert.ok(existsSync(join(dir, 'README.md')))
  await settled()
  await kivo.press(button('Mettre à la corbeille'))
  await kivo.gone(item('README.md'))
  assert.ok(existsSync(join(dir, '../data/Trash/files/README.md')))

  // Without a trash, nothing may be deleted.
  kivo.system.refuse('trash')
  await kivo.press(item('package.json'))
  await kivo.key('Delete')
  await settled()
  await kivo.press(button('Mettre à la corbeille'))
  await kivo.find('La corbeille n’est pas disponible : rien n’a été supprimé.')
  assert.ok(existsSync(join(dir, 'package.json')))
})

test('the tree shows what Git and the disk say, and comes back as it was', async (t) => {
  const dir = project()
  const config = newFolder('config')
  const first = await openProject(t, dir, { config })
  await first.press(button('Fichiers'))
  await first.find(item('src'))
  await settled()
  await first.press(item('src'))
  await first.press(item('pages'))
  await first.find(item('accueil.tsx'))
  writeFileSync(join(dir, 'src/panier.ts'), 'export const panier = [1]\n')
  writeFileSync(join(dir, 'src/neuf.ts'), '')
  await first.find({ role: 'treeitem', name: 'neuf.tsU' })
  await first.find({ role: 'treeitem', name: 'panier.tsM' })
  await first.find('main · 2')
  git(dir, 'commit', '-qam', 'Panier')
  await first.find('main · 1')
  writeFileSync(join(dir, '.gitignore'), 'dist\nneuf.ts\n')
  await first.gone(item('neuf.ts'))
  await first.press(item('src'))
  await first.gone(item('pages'))
  // Files that are shown through a link must also be updated.
  symlinkSync('src', join(dir, 'lien'))
  await first.press(item('lien'))
  await first.find(item('pages'))
  writeFileSync(join(dir, 'src/autre.ts'), '')
  await first.find(item('autre.ts'))
  await first.press(item('lien'))
  await first.gone(item('pages'))
  await first.key('Delete')
  await first.find('« lien » part à la corbeille de l’ordinateur.')
  await first.key('Escape')
  // The panel's state is stored shortly after a change, and again at the end.
  await wait(800)
  assert.equal(await first.quit(), 0)

  const again = await openProject(t, dir, { config, trust: 'kept' })
  await again.press(button('Fichiers'))
  await again.find(item('src'))
  await settled()
  // A folder that was open inside a closed one must show its content as soon as it is visible.
  await again.press(item('src'))
  await again.find(item('accueil.tsx'))
})

test('the tree goes on while the person is elsewhere, and the folder too', async (t) => {
  const dir = project()
  const kivo = await openProject(t, dir)
  const message = { role: 'textbox', name: 'Écrire à Kivo' }
  await kivo.press(button('Fichiers'))
  await kivo.find(item('README.md'))
  await settled()

  // The shortcut for the message moves the focus out of the panel. An unchanged name must not prevent that.
  await kivo.press(item('package.json'))
  await kivo.key('F2')
  await kivo.find({ role: 'textbox', name: 'Renommer' })
  await kivo.key('Ctrl+L')
  await soon('the keyboard in the message', async () => (await kivo.find(message)).focused)
  await kivo.type('Bonjour')
  assert.equal((await kivo.find(message)).value, 'Bonjour')
  // A changed name is accepted when the person continues in the conversation.
  await kivo.press(item('package.json'))
  await kivo.key('F2')
  await kivo.find({ role: 'textbox', name: 'Renommer' })
  await kivo.type('projet')
  await kivo.press(message)
  await kivo.find(item('projet.json'))
  await soon('the new name', () => existsSync(join(dir, 'projet.json')))
  writeFileSync(join(dir, ' b.txt'), '')
  await kivo.press(item('b.txt'))
  await kivo.key('F2')
  await kivo.find({ role: 'textbox', name: 'Renommer' })
  await kivo.key('Enter')
  await kivo.gone({ role: 'textbox', name: 'Renommer' })
  assert.ok(existsSync(join(dir, ' b.txt')), 'the blank belongs to the name')

  // While the mouse button is down, the rows must not move, so that the click reaches the pressed row.
  await kivo.point(item('README.md'))
  await kivo.hold()
  writeFileSync(join(dir, 'a.txt'), '')
  await wait(900)
  await kivo.release()
  await kivo.find({ role: 'tab', name: 'README.md' })
  await kivo.find(item('a.txt'))

  renameSync(dir, `${dir}-ailleurs`)
  await kivo.press(button('Actualiser'))
  await kivo.find('Ce dossier n’existe plus.')
  renameSync(`${dir}-ailleurs`, dir)
  await kivo.press(button('Actualiser'))
  await kivo.find(item('README.md'))
  writeFileSync(join(dir, 'c.txt'), '')
  await kivo.find(item('c.txt'))

  // If the person zooms the page, its panels are zoomed, too.
  await kivo.press(message)
  for (let step = 0; step < 3; step++) await kivo.key('Ctrl+=')
  // At this zoom, there is room for only one panel.
  await kivo.gone(item('README.md'))
  await kivo.press(button('Fichiers'))
  await soon('larger files', async () => {
    const { view, pageWidth } = await kivo.find(item('README.md'))
    return view.bounds.width > pageWidth * 1.2
  })
})

test('a clock that is set back holds up neither a question nor a panel', async (t) => {
  const dir = project()
  const kivo = await openProject(t, dir, { trust: 'kept', main: join(import.meta.dirname, 'panels/clock.ts') })
  const setBack = () => kivo.call('setBack', 3_600_000)
  await kivo.find(button('Faire confiance à ce dossier'))
  await setBack()
  await kivo.press(button('Faire confiance à ce dossier'))
  await kivo.gone('Ce dossier vient-il d’une source de confiance ?')

  await kivo.press(button('Fichiers'))
  await kivo.find(item('README.md'))
  await settled()
  await setBack()
  await kivo.press(button('Nouveau fichier'))
  await kivo.type('a.ts\n')
  await kivo.find(item('a.ts'))
  // The editor opens first and takes the focus.
  await kivo.find({ role: 'tab', name: 'a.ts' })
  await settled()
  await kivo.type('a')
  await kivo.key('Ctrl+S')
  await soon('the new text', () => readFileSync(join(dir, 'a.ts'), 'utf8') === 'a')
})

test('a file of a submodule has no earlier version to compare with', async (t) => {
  const dir = project()
  git(dir, '-c', 'protocol.file.allow=always', 'submodule', '--quiet', 'add', project(), 'module')
  git(dir, 'commit', '-qm', 'Module')
  const kivo = await openProject(t, dir)
  await kivo.press(button('Fichiers'))
  await kivo.find(item('module'))
  await settled()
  await kivo.press(item('module'))
  await kivo.press({ role: 'textbox', name: 'Écrire à Kivo' })
  await kivo.type('écris module/README.md bonjour\n')
  await kivo.press(button('Autoriser'))
  await kivo.find('README.mdKivo')
  await kivo.press('README.mdKivo', { button: 'right' })
  await kivo.press({ role: 'menuitem', name: 'Voir les changements de Kivo' })
  await kivo.find('La version d’avant Kivo n’est pas connue pour ce fichier (Git est nécessaire).')
})

test('who opens the tree by keys sees where the keyboard is, and what every menu entry says', async (t) => {
  const kivo = await openProject(t, project(), { main: join(import.meta.dirname, 'panels/look.ts') })
  await kivo.press(button('Fichiers'))
  await kivo.find(item('README.md'))
  await kivo.press(button('Fichiers'))
  await kivo.gone(item('README.md'))
  await kivo.key('Enter')
  await soon('a ring around the list', async () => (await kivo.call('ringed')) === 'list')
  await settled()
  await kivo.key('ArrowDown')
  await soon('a ring around the first row', async () => (await kivo.call('ringed')) === 'src')
  await kivo.key('Shift+F10')
  await kivo.find({ role: 'menuitem', name: 'Afficher dans le gestionnaire de fichiers' })
  assert.equal(await kivo.call('cutEntries'), '')
})
