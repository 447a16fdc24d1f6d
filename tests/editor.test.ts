/*
 * Plays whole stories in the editor: a person types, undoes, compares, closes and saves while
 * files also change on the disk. Most begin with `edit`, which opens `a.txt` beside the
 * conversation; `kivo` then acts for the person and `write` for another program. Results are
 * checked on both sides, on the screen and in the file. The panel learns of changes with a delay,
 * so `soon` and `settled` stand between steps that depend on each other. Where the order of slow
 * work matters, `slowGit` or `holdBack` stops one part until the story lets it go on.
 */
import assert from 'node:assert/strict'
import { existsSync, mkdirSync, readFileSync, renameSync, rmSync, symlinkSync, writeFileSync } from 'node:fs'
import { dirname, join } from 'node:path'
import { type TestContext, test } from 'node:test'
import { setTimeout as wait } from 'node:timers/promises'
import type { Running } from '../runtime/control.ts'
import { newFolder } from '../src/main/core/testFolder.ts'
import { button, git, openProject, project, settled } from './panels/folder.ts'
import { soon } from './soon.ts'

const item = (name: string) => ({ role: 'treeitem', name })
const tab = (name: string) => ({ role: 'tab', name })

/**
 * The text ends with a line break. `ligne 1` is also the beginning of `ligne 10`, so a check of
 * the first line has to include what follows it.
 */
const TEN = `${Array.from({ length: 10 }, (_, at) => `ligne ${at + 1}`).join('\n')}\n`

/** Opens a project with these files beside the conversation, and the first of them in the editor. */
async function edit(t: TestContext, files: Record<string, string | Uint8Array>, main?: string) {
  const dir = project({ 'a.txt': TEN, 'src/b.txt': 'bé\n' })
  for (const [name, content] of Object.entries(files)) writeFileSync(join(dir, name), content)
  const kivo = await openProject(t, dir, { ...(main && { main }) })
  await kivo.press(button('Fichiers'))
  await kivo.find(item('a.txt'))
  await settled()
  await kivo.press(item('a.txt'))
  await kivo.find(tab('a.txt'))
  await kivo.find('ligne 1')
  // The stories type right after this, so the editor must have come to rest first.
  await settled()
  const text = (name: string) => readFileSync(join(dir, name), 'utf8')
  return { kivo, dir, text, write: (name: string, content: string) => writeFileSync(join(dir, name), content) }
}

/** Moves the cursor to the beginning of a line. */
async function goTo(kivo: Running, line: number): Promise<void> {
  await kivo.key('Ctrl+G')
  await kivo.type(`${line}\n`)
  // While the editor's input box is visible, it could still take the next Enter.
  await kivo.gone('Atteindre la ligne')
  // The shown position confirms that the cursor has arrived. Text typed earlier would land at the
  // old place.
  await kivo.find(`Ligne ${line}, col. 1`)
}

test('files of every kind open in tabs, and are saved in the form that they had', async (t) => {
  // The bytes FF FE mark UTF-16 in little-endian order. Together with the CRLF line ends, they
  // give the file a form that a plain save as UTF-8 would destroy.
  const utf16 = Buffer.concat([Buffer.from([0xff, 0xfe]), Buffer.from('été\r\nhiver\r\n', 'utf16le')])
  // `d.bin` counts as binary for its zero byte. `e-long.txt` has 21,000 lines of 100 bytes, which
  // makes 2,100,000 bytes.
  const files = {
    'b-utf16.txt': utf16,
    'c-latin.txt': Buffer.from('été\n', 'latin1'),
    'd.bin': Buffer.from([1, 0, 2]),
    'e-long.txt': `${'x'.repeat(99)}\n`.repeat(21_000),
  }
  const { kivo, dir, text } = await edit(t, files, join(import.meta.dirname, 'editor/main.ts'))
  await kivo.press(item('b-utf16.txt'))
  await kivo.find('UTF-16')
  await kivo.find('CRLF')
  await kivo.press('hiver')
  await goTo(kivo, 2)
  await kivo.type('automne\n')
  await kivo.key('Ctrl+S')
  // The typed line must get CRLF like its neighbours, and the mark at the beginning must be there
  // exactly once.
  const saved = Buffer.concat([Buffer.from([0xff, 0xfe]), Buffer.from('été\r\nautomne\r\nhiver\r\n', 'utf16le')])
  await soon('saved as it was', () => readFileSync(join(dir, 'b-utf16.txt')).equals(saved))

  await kivo.press(item('c-latin.txt'))
  // In this file `é` is the single byte E9, which can't stand before a `t` in UTF-8. The editor
  // has to fall back to another encoding.
  await kivo.find('Windows-1252')
  await kivo.press('été')
  await kivo.key('Ctrl+S')
  await kivo.find('Ce fichier n’est pas en UTF-8')

  await kivo.press(item('d.bin'))
  await kivo.find('Fichier binaire : il ne s’ouvre pas dans l’éditeur.')

  await kivo.press(item('e-long.txt'))
  await kivo.find('Ligne 1, col. 1')
  await kivo.press('xxx')
  await goTo(kivo, 20_000)
  await kivo.type('fin')
  await kivo.key('Ctrl+S')
  // The three letters of `fin` come on top of the 2,100,000 bytes.
  await soon('2 MiB saved', () => text('e-long.txt').length === 2_100_003)

  // From the file opened last, this goes round to `a.txt`, where `ligne 7` occurs once.
  await kivo.key('Ctrl+Tab')
  await kivo.find('Ligne 1, col. 1')
  await kivo.key('Ctrl+F')
  await kivo.type('ligne 7')
  await kivo.find('1 sur 1')
  await kivo.key('Ctrl+H')
  await kivo.find(button('Tout remplacer'))
  // With the row for the replacement open, no button of the search box may lie over another.
  assert.deepEqual(await kivo.call('overlapping', '.find-widget .button'), [])
  await kivo.key('Escape')
  // The match stays selected when the box closes, with the cursor at its end. `ligne 7` has seven
  // characters, so that is column 8.
  await kivo.find('Ligne 7, col. 8')

  // The next editor shows one file after the other. It takes no text until all are there: the next letter would go into
  // another file. It also saves none that the person didn't choose.
  await kivo.press(tab('b-utf16.txt'))
  await kivo.press('hiver')
  await goTo(kivo, 1)
  // This draft stays unsaved on purpose: the next editor has to bring it back.
  await kivo.type('brouillon ')
  await kivo.press(tab('a.txt'))
  await kivo.press(button('Éditeur'))
  await kivo.gone(tab('a.txt'))
  // Until the next call of `holdBack`, this file is kept from arriving, so the new editor is still
  // incomplete while the story types into it.
  await kivo.call('holdBack', 'c-latin.txt')
  await kivo.press(button('Éditeur'))
  await kivo.point('hiver')
  await settled()
  await kivo.hold()
  await kivo.release()
  await kivo.type('égaré')
  await kivo.key('Ctrl+S')
  // A save that should not happen gets half a second to reach the disk.
  await wait(500)
  await kivo.call('holdBack', '')
  await kivo.find(tab('e-long.txt'))
  await kivo.press(tab('b-utf16.txt'))
  await kivo.find('brouillon été')
  await kivo.gone('égaré')
  // The file still equals the first save, so neither the draft nor the stray Ctrl+S was written.
  assert.ok(readFileSync(join(dir, 'b-utf16.txt')).equals(saved))
})

test('what changes on the disk comes together with what the person writes, or asks', async (t) => {
  const { kivo, dir, text, write } = await edit(t, {})
  // Nothing is unsaved yet, so the new version must appear without a question.
  write('a.txt', TEN.replace('ligne 2', 'deuxième'))
  await kivo.find('deuxième')

  await kivo.press('ligne 3')
  await goTo(kivo, 4)
  await kivo.type('à moi ')
  write('a.txt', TEN.replace('ligne 2', 'deuxième').replace('ligne 9', 'neuvième'))
  await kivo.find('neuvième')
  await kivo.find('à moi ligne 4')
  await kivo.press(button('Enregistrer'))
  await soon('both saved', () => /à moi ligne 4[\s\S]*neuvième/.test(text('a.txt')))

  // Both sides change the same line. Nothing may be overwritten before the person chooses.
  await kivo.press('à moi ligne 4')
  await goTo(kivo, 5)
  await kivo.type('mien ')
  const theirs = text('a.txt').replace('ligne 5', 'leur cinq')
  write('a.txt', theirs)
  await kivo.find(button('Garder ma version'))
  await kivo.key('Ctrl+S')
  await kivo.find(button('Enregistrer quand même'))
  // The first Ctrl+S may only ask: the other program's text must still be on the disk, unchanged.
  assert.equal(text('a.txt'), theirs)
  await kivo.press(button('Comparer'))
  await kivo.find('Avant : le fichier sur le disque · Après : votre version.')
  await kivo.press(button('Afficher côte à côte'))
  await kivo.find('À gauche : le fichier sur le disque ; à droite : votre version.')
  await kivo.press(button('Ouvrir le fichier'))
  await kivo.press(button('Enregistrer quand même'))
  await soon('mine', () => text('a.txt').includes('mien ligne 5'))

  await kivo.press('mien ligne 5')
  await goTo(kivo, 5)
  await kivo.type('encore ')
  // The disk holds `mien ligne 5` by now, so the same text as before is a new change and conflicts
  // with `encore`. This time the disk's side wins.
  write('a.txt', theirs)
  await kivo.press(button('Prendre celle du disque'))
  await kivo.find('leur cinq')
  await kivo.gone(button('Prendre celle du disque'))

  await kivo.press('leur cinq')
  await kivo.type('!')
  // The click decides where the `!` lands, so the test only waits until the text is no longer
  // `leur cinq`.
  await soon('the typed letter', async () => (await kivo.find('leur')).text !== 'leur cinq')
  // The file goes while a letter is unsaved, so the editor must keep the text and offer to write
  // it again.
  rmSync(join(dir, 'a.txt'))
  await kivo.press(button('Recréer le fichier'))
  await soon('there again', () => existsSync(join(dir, 'a.txt')) && text('a.txt').includes('!'))

  // To the tab of `a.txt`, a rename by another program is a deletion.
  renameSync(join(dir, 'a.txt'), join(dir, 'b.txt'))
  await kivo.find('Ce fichier a été supprimé du disque.')
})

test('what came from the disk is not taken off it by an undo without a question', async (t) => {
  const { kivo, text, write } = await edit(t, {})
  await kivo.press('ligne 3')
  await kivo.key('End')
  await kivo.type(' à moi')
  // The other program doesn't know of the unsaved `à moi`. The editor joins the two, which makes
  // the disk's change the latest step for an undo.
  write('a.txt', TEN.replace('ligne 9', 'neuvième'))
  await kivo.find('neuvième')
  await kivo.key('Ctrl+Z')
  await kivo.gone('neuvième')
  // Written anew, but the same: no reason to put it into the text again.
  write('a.txt', text('a.txt'))
  // Nothing should happen here, so there is no sign to wait for.
  await wait(800)
  await kivo.key('Ctrl+S')
  // The text now lacks a change that the disk has. Saving it would remove `neuvième` from the
  // file, so it must ask first.
  await kivo.find(button('Enregistrer quand même'))
  assert.match(text('a.txt'), /neuvième/)
  await kivo.press('ligne 3')
  // The redo puts the disk's change back into the text, so the next save takes nothing away and
  // needs no question.
  await kivo.key('Ctrl+Y')
  await kivo.find('neuvième')
  await kivo.key('Ctrl+S')
  await soon('both saved', () => /à moi[\s\S]*neuvième/.test(text('a.txt')))

  // The save must also ask when the undone change was the only one.
  write('a.txt', text('a.txt').replace('ligne 5', 'cinquième'))
  await kivo.find('cinquième')
  await kivo.key('Ctrl+Z')
  await kivo.find('ligne 5')
  // Two questions follow: whether to save at all, and then whether to overwrite the `cinquième` on
  // the disk.
  await kivo.key('Ctrl+W')
  await kivo.press(button('Enregistrer'))
  await kivo.press(button('Enregistrer quand même'))
  await soon('the person’s choice', () => text('a.txt').includes('ligne 5'))
})

test('an undo restores the text that a formatter rewrote with other line breaks', async (t) => {
  const { kivo, text, write } = await edit(t, {})
  await kivo.press('ligne 3')
  // One word and all line breaks change at once. In the editor this makes two steps: the first
  // undo takes back the word, the second the line breaks.
  write('a.txt', TEN.replace('ligne 2', 'deuxième').replaceAll('\n', '\r\n'))
  await kivo.find('deuxième')
  await kivo.key('Ctrl+Z')
  await kivo.gone('deuxième')
  // The old text is back, so the save must already ask.
  await kivo.key('Ctrl+S')
  await kivo.find(button('Enregistrer quand même'))
  assert.match(text('a.txt'), /deuxième/)
  // The line breaks come back last.
  await kivo.press('ligne 3')
  await kivo.key('Ctrl+Z')
  // A redo of both leads to the disk's version again, so the save needs no question.
  await kivo.key('Ctrl+Y')
  await kivo.key('Ctrl+Y')
  await kivo.find('deuxième')
  await kivo.type('!')
  await kivo.key('Ctrl+S')
  await soon('saved', () => text('a.txt').includes('!'))
  // The three steps are the `!`, the word and the line breaks.
  for (let step = 0; step < 3; step++) await kivo.key('Ctrl+Z')
  await kivo.key('Ctrl+S')
  await kivo.press(button('Enregistrer quand même'))
  // This compares the whole file, so the plain line feeds must be back too.
  await soon('the text as it was', () => text('a.txt') === TEN)
})

test('a file that comes back, or is open through a link, is what the disk holds', async (t) => {
  const { kivo, dir, text, write } = await edit(t, {})
  const mixed = TEN.replace('ligne 2\n', 'ligne 2\r\n').replace('ligne 6\n', 'ligne 6\r\n')
  write('a.txt', mixed)
  await settled()
  renameSync(join(dir, 'a.txt'), join(dir, 'away.txt'))
  await kivo.find('Ce fichier a été supprimé du disque.')
  // The file is back under its name, so the message must go without any action by the person.
  renameSync(join(dir, 'away.txt'), join(dir, 'a.txt'))
  await kivo.gone('Ce fichier a été supprimé du disque.')
  await kivo.press('ligne 4')
  await kivo.key('End')
  await kivo.type('!')
  await kivo.key('Ctrl+S')
  // Only this line may change, although the file has mixed line ends.
  await soon('one line changed', () => text('a.txt') === mixed.replace('ligne 4', 'ligne 4!'))

  // A formatter changes all lines. The cursor must stay at its word.
  await kivo.key('ArrowLeft')
  write('a.txt', text('a.txt').replaceAll('ligne', 'la ligne'))
  await kivo.find('la ligne 4!')
  // The cursor stood between `4` and `!`. Had it kept its column, 7 characters into the line, the
  // result would be `la lign?e 4!`.
  await kivo.type('?')
  await kivo.key('Ctrl+S')
  await soon('typed where the cursor was', () => text('a.txt').includes('la ligne 4?!'))

  symlinkSync('a.txt', join(dir, 'lien.txt'))
  await kivo.press(item('lien.txt'))
  await kivo.find({ role: 'tab', name: 'lien.txt' })
  await kivo.find('la ligne 4?!')
  // The change is made to `a.txt` while `lien.txt` is in front, so the tab has to follow the
  // link's target.
  write('a.txt', TEN.replace('ligne 8', 'huitième'))
  await kivo.find('huitième')
})

test('unsaved text stays when another file takes the name of its own', async (t) => {
  // `b (1).txt` is the name that the text of the deleted `b.txt` gets once `a.txt` takes over its
  // own. A file already has that name too, so the text meets a second stranger.
  const { kivo, dir, text } = await edit(t, { 'b.txt': 'bé\n', 'b (1).txt': 'autre\n' })
  await kivo.press('ligne 1')
  await kivo.type('à garder ')
  await kivo.press(item('b.txt'))
  await kivo.press('bé')
  await kivo.type('perdu ? ')
  rmSync(join(dir, 'b.txt'))
  await kivo.find('Ce fichier a été supprimé du disque.')
  await kivo.press(item('a.txt'))
  await kivo.key('F2')
  // F2 doesn't select the ending, so Ctrl+A is needed to replace the whole name.
  await kivo.key('Ctrl+A')
  await kivo.type('b.txt\n')
  // The tab of `a.txt` is now called `b.txt`, and the text of the deleted file has moved aside to
  // `b (1).txt`.
  await kivo.gone(tab('a.txt'))
  await kivo.press(tab('b (1).txt'))
  await kivo.find('perdu ?')
  await kivo.press(button('Recréer le fichier'))
  await kivo.find('votre version n’est pas enregistrée')
  // Recreating must not overwrite the file that stands at the new name, nor the renamed one.
  assert.deepEqual([text('b (1).txt'), text('b.txt')], ['autre\n', TEN])
  await kivo.press(button('Enregistrer quand même'))
  await soon('the person’s text', () => text('b (1).txt').includes('perdu ?'))
  await kivo.press(tab('b.txt'))
  // The unsaved words of `a.txt` went along with its new name.
  await kivo.find('à garder')
})

test('Enter ends a line whatever is suggested, and no line of Clojure stops the editor', async (t) => {
  // This makes a line of 120 characters. It must be shown, and the editor must go on answering,
  // both in a file of its own and in a code block in Markdown.
  const odd = 'a.'.repeat(60)
  const { kivo, text } = await edit(t, {
    'notes.md': `Le prix et le prixTotal\n\n\`\`\`clojure\n${odd}\n\`\`\`\n`,
    'odd.clj': `${odd}\n`,
  })
  await kivo.press(item('odd.clj'))
  await kivo.find(odd)
  await kivo.press(item('notes.md'))
  await kivo.find(odd)
  await kivo.press('prixTotal')
  await goTo(kivo, 2)
  await kivo.type('prix')
  await kivo.find({ role: 'option', name: 'prixTotal' })
  // The list offers `prixTotal` at this moment. Enter must not accept it, or the line would no
  // longer be `prix`.
  await kivo.type('\nsuite')
  await kivo.key('Escape')
  await kivo.key('Ctrl+S')
  await soon('as it was typed', () => /^prix\nsuite$/m.test(text('notes.md')))
})

test('in the search box keys correct the search and lead on, and the file stays as it is', async (t) => {
  const { kivo, text } = await edit(t, {})
  const box = (name: string) => ({ role: 'textbox', name })
  await kivo.press('ligne 1')
  await kivo.key('Ctrl+F')
  await kivo.type('ligne 77')
  // `ligne 77` is nowhere in the file, `ligne 7` once. Backspace must shorten the search and not
  // the text behind it.
  await kivo.key('Backspace')
  await soon('the corrected word', async () => (await kivo.find(box('Rechercher'))).value === 'ligne 7')
  await kivo.find('1 sur 1')
  await kivo.key('Ctrl+H')
  await kivo.find(box('Remplacer'))
  // Tab has to lead to the next control and must not put a tab into the file.
  await kivo.key('Tab')
  await soon('the next control', async () => !(await kivo.find(box('Rechercher'))).focused)
  await kivo.press('ligne 9')
  await kivo.type('x')
  await kivo.key('Ctrl+S')
  await soon('a saved letter', () => text('a.txt').includes('x'))
  // Without the one typed letter, the file is what it was, so no key meant for the search box has
  // reached it.
  assert.equal(text('a.txt').replace('x', ''), TEN)
})

test('a name with hidden characters can’t pass for another one', async (t) => {
  // U+202E turns the direction of the text after it, so the raw name would look like
  // `photoexe.png`.
  const { kivo } = await edit(t, { 'photo\u202egnp.exe': 'un mot rare\n' })
  const shown = 'photo⟨U+202E⟩gnp.exe'
  await kivo.press(item(shown))
  await kivo.find(tab(shown))
  await kivo.press(button('Chercher'))
  await settled()
  await kivo.press({ role: 'textbox', name: 'Rechercher' })
  await kivo.type('mot rare')
  // The results of a search must spell out the hidden character as well.
  await kivo.find(button(shown))
})

test('a screen reader finds the text of the editor and of a terminal', async (t) => {
  const { kivo } = await edit(t, {}, join(import.meta.dirname, 'editor/main.ts'))
  const reads = async (panel: string, text: string) => String(await kivo.call('readable', panel)).includes(text)
  await kivo.press('ligne 1')
  // Without a screen reader the text isn't offered. This shows that the later success comes from
  // `startScreenReader`.
  assert.equal(await reads('editor', 'ligne 2'), false)
  await kivo.call('startScreenReader')
  await soon('the text of the file', () => reads('editor', 'ligne 2'))
  await kivo.press(button('Terminal'))
  await kivo.press(button('Nouveau terminal'))
  await kivo.point('Cliquez ici pour démarrer le terminal.')
  await kivo.hold()
  await kivo.release()
  await kivo.gone('Cliquez ici pour démarrer le terminal.')
  // The typed command doesn't contain `42000`; only its result does. Finding that number proves
  // that the terminal's output can be read, not just the input.
  await kivo.type('echo $((6 * 7000))\n')
  await soon('what the terminal shows', () => reads('terminal', '42000'))
})

test('unsaved text outlives its editor, and nothing ends it without a question', async (t) => {
  const { kivo, text, write } = await edit(t, {})
  await kivo.press('ligne 1')
  await goTo(kivo, 2)
  await kivo.type('à garder ')
  // Closing the panel with unsaved text asks nothing, because the text is kept for the next
  // editor.
  await kivo.press(button('Éditeur'))
  await kivo.gone(tab('a.txt'))
  // The file changes while its editor is closed.
  write('a.txt', TEN.replace('ligne 9', 'neuvième'))
  await kivo.press(button('Éditeur'))
  await kivo.find('à garder ligne 2')
  // The change made in the meantime must be joined with the kept text when the editor opens again.
  await kivo.find('neuvième')
  await settled()

  // The tab was found in the editor's own view, so this ends the editor's page. The unsaved text
  // must come back although that page had no orderly end.
  await kivo.system.crash((await kivo.find(tab('a.txt'))).view.contents)
  // Before the site knows of the crash, its button would close the panel.
  await kivo.find('Ce panneau s’est arrêté.')
  await kivo.press(button('Éditeur'))
  await kivo.find('à garder ligne 2')
  await settled()

  await kivo.press('à garder ligne 2')
  await kivo.key('Ctrl+W')
  await kivo.find('Enregistrer les modifications de « a.txt » ?')
  await kivo.key('Escape')
  // The question has French no-break spaces, which become plain ones for the comparison.
  const asked = async () => (await kivo.read()).questions[0]?.message.replaceAll('\u00a0', ' ')
  // Closing the last window and quitting the application must both ask, and `Annuler` must leave
  // everything open for the next round.
  for (const leave of [() => kivo.frame('close'), () => kivo.key('Ctrl+Q')]) {
    await kivo.press('Ce panneau s’est arrêté.')
    await leave()
    await soon('a question', async () => (await asked()) === '« a.txt » n’est pas enregistré')
    await kivo.answer('Annuler')
  }
  await kivo.press('à garder ligne 2')
  await kivo.key('Ctrl+S')
  await soon('saved', () => text('a.txt').includes('à garder') && text('a.txt').includes('neuvième'))
  // The editor learns only a moment later that the file is saved.
  await settled()
  // Nothing is unsaved any more, so the application must end without a question.
  assert.equal(await kivo.quit(), 0)
})

test('a comparison with the index is written in and saved like the file', async (t) => {
  const { kivo, dir, text, write } = await edit(t, {})
  write('a.txt', TEN.replace('ligne 5', 'cinquième'))
  // The `M` is Git's mark for a changed file, and it is part of the entry's name.
  await kivo.find({ role: 'treeitem', name: 'a.txtM' })
  await kivo.press(item('a.txt'), { button: 'right' })
  await kivo.press({ role: 'menuitem', name: 'Voir les changements Git' })
  await kivo.find('Changements non indexés.')
  await kivo.find('ligne 5')
  await kivo.press('cinquième')
  await kivo.type('?')
  await kivo.key('Ctrl+S')
  // Typing into the comparison changes the file itself. The click decides where the `?` lands, so
  // the pattern accepts it anywhere after `cinq` on that line.
  await soon('saved where it was written', () => /^cinq.*\?/m.test(text('a.txt')))
  // Beside the conversation, the comparison has one column. The person can still choose two.
  await kivo.press(button('Afficher côte à côte'))
  await kivo.find(button('Afficher en une colonne'))
  const saved = text('a.txt')

  // Once the change is staged, the same file opens as a comparison of the index, which has its own
  // rules for typing.
  git(dir, 'add', '.')
  await kivo.press(button('Git'))
  await kivo.find(button('a.txt'))
  await settled()
  await kivo.press(button('a.txt'))
  await kivo.find('Changements indexés.')
  // The staged version can't be edited, and typing must not change the file either.
  await kivo.press('ligne 9')
  await kivo.type('x')
  await kivo.press(button('Ouvrir le fichier'))
  // This would save a stray `x` if one had reached the file's text.
  await kivo.key('Ctrl+S')
  await wait(300)
  assert.equal(text('a.txt'), saved)
  // After a commit, there is no difference left.
  await kivo.press({ role: 'tab', name: 'Git, indexé' })
  await kivo.find('ligne 5')
  git(dir, 'commit', '-qm', 'Cinquième')
  // `ligne 5` stood only on the old side. After the commit, both sides have `cinquième`.
  await kivo.gone('ligne 5')
  await kivo.press(button('Ouvrir le fichier'))
  await kivo.press('ligne 7')
  await goTo(kivo, 7)
  await kivo.key('Shift+Down')
  await kivo.key('Ctrl+L')
  await soon('the line in the message', async () => {
    return (await kivo.find({ role: 'textbox', name: 'Écrire à Kivo' })).value.includes('@a.txt#7-7')
  })
})

/** Provides a git whose commands with these arguments, a shell pattern, wait between `begin` and `finish`. */
function slowGit(pattern: string) {
  const bin = newFolder('bin')
  const busy = join(bin, 'busy')
  const path = process.env.PATH
  // The pattern is compared with all arguments joined by spaces, and a `|` in it separates
  // alternatives. While the file `busy` exists, a matching command looks again every 0.1 seconds;
  // others go on at once.
  const waits = `case "$*" in ${pattern}) while [ -e '${busy}' ]; do sleep 0.1; done;; esac`
  // The real git runs with the old `PATH`. With the new one, the script would find itself and call
  // itself without end.
  writeFileSync(join(bin, 'git'), `#!/bin/sh\n${waits}\nPATH='${path}' exec git "$@"\n`, { mode: 0o755 })
  // The script's folder comes first, so that it is found before the real git. Each `finish` needs
  // a `begin` before it, since removing a missing file throws.
  return { env: { PATH: `${bin}:${path}` }, begin: () => writeFileSync(busy, ''), finish: () => rmSync(busy) }
}

test('a comparison that is read slowly leaves the person in the file that they chose after it', async (t) => {
  const dir = project({ 'a.txt': TEN, 'b.txt': 'bé\n' })
  writeFileSync(join(dir, 'a.txt'), TEN.replace('ligne 9', 'neuvième'))
  // Only the reading of the earlier `a.txt` is slowed down; the rest of Git works as usual.
  const { env, begin, finish } = slowGit('*cat-file*a.txt')
  const kivo = await openProject(t, dir, { env, main: join(import.meta.dirname, 'editor/main.ts') })
  await kivo.press(button('Fichiers'))
  await kivo.find(item('a.txtM'))
  await settled()
  await kivo.press(item('b.txt'))
  await kivo.find(tab('b.txt'))
  await settled()

  begin()
  await kivo.press(item('a.txtM'), { button: 'right' })
  await kivo.press('Voir les changements Git')
  // The comparison was asked for first but is still waiting for Git, so this file is the person's
  // latest choice.
  await kivo.press(item('b.txt'))
  await kivo.press('bé')
  await kivo.key('End')
  await kivo.type(' écrit')
  finish()
  await kivo.find(tab('a.txtGit'))
  // The comparison's tab is there now. Had it also come to the front, these letters would not
  // follow `écrit`.
  await kivo.type(' ici')
  await kivo.find('bé écrit ici')

  await kivo.press(tab('a.txtGit'))
  await kivo.find('neuvième')

  await kivo.press(tab('b.txt'))
  writeFileSync(join(dir, 'b.txt'), 'leur bé\n')
  await kivo.find(button('Garder ma version'))
  await kivo.press('bé écrit ici')
  await kivo.key('Ctrl+S')
  await kivo.find(button('Enregistrer quand même'))
  // The same story again with the comparison to the disk: it is held back while the person goes to
  // another tab.
  await kivo.call('holdBack', 'b.txt')
  await kivo.press(button('Comparer'))
  await kivo.press(tab('a.txtGit'))
  await kivo.call('holdBack', '')
  await kivo.find(tab('b.txtDisque'))
  // The tab in front must still be the one chosen last, where this word stands.
  await kivo.find('neuvième')
})

test('what the person writes while a closing file is saved keeps its tab open', async (t) => {
  const dir = project({ 'a.txt': TEN })
  // The earlier version of a file that Kivo changed is read from Git during a save.
  const { env, begin, finish } = slowGit('*cat-file*--batch*')
  const kivo = await openProject(t, dir, { env })
  await kivo.press(button('Fichiers'))
  await kivo.find(item('a.txt'))
  await kivo.press({ role: 'textbox', name: 'Écrire à Kivo' })
  // The agent has to change the file itself, so that the later save needs its earlier version from
  // Git.
  await kivo.type('lance sed -i s/9/neuf/ a.txt\n')
  await kivo.press(button('Toujours autoriser'))
  await kivo.find(button('a.txt+1 −1'))
  await kivo.press('a.txt')
  await kivo.find('ligne neuf')
  await settled()

  await kivo.press('ligne 1')
  await kivo.key('End')
  await kivo.type(' un')
  begin()
  await kivo.key('Ctrl+W')
  await kivo.press(button('Enregistrer'))
  // The text is on the disk, but the save hasn't ended: it still waits for Git. What is typed now
  // is in no file yet.
  await soon('written', () => readFileSync(join(dir, 'a.txt'), 'utf8').includes('ligne 1 un\n'))
  await kivo.type(' deux')
  await kivo.find('ligne 1 un deux')
  finish()
  // The tab would close as soon as the save ends.
  await settled()
  await kivo.find('ligne 1 un deux')
  await kivo.key('Ctrl+S')
  await soon('saved', () => readFileSync(join(dir, 'a.txt'), 'utf8').includes('ligne 1 un deux\n'))
})

test('what the person writes while Kivo’s changes are abandoned stays', async (t) => {
  const dir = project({ 'a.txt': TEN, 'b.txt': TEN, 'c.txt': TEN })
  // Two kinds of Git command are slowed down, so that there is time to type while an abandoning is
  // under way.
  const { env, begin, finish } = slowGit('*ls-tree*|*cat-file*--batch*')
  const kivo = await openProject(t, dir, { env })
  const text = (name: string) => readFileSync(join(dir, name), 'utf8')
  const write = async (words: string) => {
    await kivo.press('ligne 5')
    await kivo.key('End')
    await kivo.type(words)
  }
  await kivo.press(button('Fichiers'))
  await kivo.find(item('a.txt'))
  await kivo.press({ role: 'textbox', name: 'Écrire à Kivo' })
  await kivo.type('lance sed -i "s/ 9/ neuf/; s/ 2/ deux/" a.txt b.txt c.txt; echo "ligne 5" > d.txt\n')
  await kivo.press(button('Toujours autoriser'))
  // A row has the file, the counts on its button, the button that abandons, and the message that
  // tells of the end.
  for (const [name, lines, abandon, told] of [
    ['a.txt', '+2 −2', 'Abandonner', 'Morceau abandonné.'],
    ['b.txt', '+2 −2', 'Tout abandonner…', '« b.txt » est revenu à sa version d’avant Kivo.'],
    ['d.txt', 'nouveau+1 −0', 'Tout abandonner…', '« d.txt » avait été créé par Kivo'],
  ] as const) {
    await kivo.press(button(`${name}${lines}`))
    await kivo.find(tab(`${name}Kivo`))
    await kivo.find('Morceau 1 sur')
    await settled()
    // Git must be stopped before the press, or the abandoning could end before the person has
    // typed.
    begin()
    await kivo.press(button(abandon))
    await write(` de ${name}`)
    finish()
    await kivo.find(told)
    await kivo.find(`de ${name}`)
    // The site then draws its list of changes again. A press at that moment would be lost, or reach another file.
    await kivo.gone(button(`${name}${lines}`))
  }
  // Kivo had created `d.txt`, so abandoning removed it from the disk. The person's words are only
  // in the editor until this press.
  await kivo.press(button('Recréer le fichier'))
  await soon('there again', () => existsSync(join(dir, 'd.txt')) && text('d.txt').includes('de d.txt'))
  await kivo.press(tab('b.txt'))
  await kivo.find('ligne 5 de b.txt')
  await kivo.key('Ctrl+S')
  await soon('saved', () => text('b.txt') === TEN.replace('ligne 5', 'ligne 5 de b.txt'))

  // What was unsaved before is lost, as the person was told.
  await kivo.press(button('c.txt+2 −2'))
  await kivo.find(tab('c.txtKivo'))
  await settled()
  // Here the words come before the press and not during the work, so a question follows and they
  // go with the rest.
  await write(' perdu')
  await kivo.press(button('Tout abandonner…'))
  await kivo.press(button('Abandonner les changements'))
  await kivo.gone(tab('c.txtKivo'))
  await kivo.gone(tab('c.txt'))
  assert.equal(text('c.txt'), TEN)
})

test('a file follows its name, a reload of the page, and a word of the agent', async (t) => {
  const { kivo, text } = await edit(t, { 'src/prix.ts': 'export {}\n' })
  await kivo.press('ligne 1')
  await goTo(kivo, 2)
  await kivo.type('écrit ')
  await kivo.press(item('a.txt'))
  await kivo.key('F2')
  // F2 selects the name without its ending, so one letter is enough to make `c.txt`.
  await kivo.type('c\n')
  await kivo.find({ role: 'tab', name: 'c.txt' })

  await kivo.press({ role: 'textbox', name: 'Écrire à Kivo' })
  // The focus is in the conversation, so its page is what reloads, and the unsaved text has to
  // outlast that.
  await kivo.key('Ctrl+R')
  await kivo.press(button('Ouvrir'))
  await kivo.find('écrit ligne 2')
  await kivo.press({ role: 'textbox', name: 'Écrire à Kivo' })
  await kivo.type('lis src/prix.ts\n')
  await kivo.press('src/prix.ts')
  await kivo.find(tab('prix.ts'))
  await settled()
  await kivo.press(tab('c.txt'))
  await kivo.key('Ctrl+S')
  // The words were begun in `a.txt`, and their save must go to the new name.
  await soon('saved under its new name', () => text('c.txt').includes('écrit ligne 2'))
})

test('closing several tabs asks for each that is not saved, and goes on', async (t) => {
  const { kivo, text } = await edit(t, { 'b.txt': 'un mot\n', 'c.txt': 'fin\n' })
  await kivo.press(item('c.txt'))
  await kivo.find(tab('c.txt'))
  await kivo.press(tab('a.txt'))
  // Quick clicks at the same place close one tab after the other.
  await kivo.press(button('Fermer l’onglet'), { clicks: 2 })
  await kivo.find('Aucun fichier ouvert')
  await kivo.press(item('a.txt'))
  // A double click selects the word under the pointer, here `ligne`, which then goes to the
  // clipboard.
  await kivo.press('ligne 10', { clicks: 2 })
  await kivo.key('Ctrl+C')
  await kivo.press(item('c.txt'))
  await kivo.press(item('b.txt'))
  // The menu's own entry must work, although the page may not read the clipboard itself.
  await kivo.press('un mot', { button: 'right' })
  await kivo.press('Coller')
  await kivo.find('ligne')
  await kivo.press(tab('a.txt'))
  await kivo.press('ligne 1')
  await kivo.type('!')
  await kivo.press(tab('b.txt'), { button: 'right' })
  // `a.txt` and `b.txt` have unsaved text and `c.txt` has none, so two questions follow. `Annuler`
  // keeps the first tab but must not stop the others from closing.
  await kivo.press({ role: 'menuitem', name: 'Tout fermer' })
  await kivo.find('Enregistrer les modifications de « a.txt » ?')
  await kivo.press(button('Annuler'))
  await kivo.find('Enregistrer les modifications de « b.txt » ?')
  await kivo.press(button('Enregistrer'))
  await kivo.gone(tab('b.txt'))
  await kivo.gone(tab('c.txt'))
  assert.match(text('b.txt'), /ligne/)
  // The `!` was neither saved nor thrown away: the disk has the old text, and the tab stays open.
  assert.equal(text('a.txt'), TEN)
  await kivo.find(tab('a.txt'))
})

test('the person’s own instructions are a new file until they are saved', async (t) => {
  const config = newFolder('config')
  const kivo = await openProject(t, project(), { config })
  await kivo.press(button('Consignes'))
  await kivo.find({ role: 'tab', name: 'AGENTS.md' })
  await kivo.find('Vos consignes personnelles')
  await settled()
  await kivo.press({ role: 'code' })
  await kivo.type('Réponds en français.')
  // Another program has created the file first. It must not be overwritten.
  const file = join(config, 'kivo/AGENTS.md')
  mkdirSync(dirname(file), { recursive: true })
  writeFileSync(file, 'Be brief.')
  await kivo.key('Ctrl+S')
  await kivo.find(button('Enregistrer quand même'))
  // The file of the other program stays as it is until the person has chosen.
  assert.equal(readFileSync(file, 'utf8'), 'Be brief.')
  await kivo.press(button('Enregistrer quand même'))
  await soon('the person’s choice', () => readFileSync(file, 'utf8') === 'Réponds en français.')
})

test('what was not saved in a second window comes back in the first one', async (t) => {
  const { kivo } = await edit(t, {})
  await kivo.key('Ctrl+N')
  await kivo.find('Bonjour, que puis-je faire pour vous ?')
  // The second window goes to the same project, so the same file is open in two editors.
  await kivo.press({ role: 'link', name: 'Code' })
  await kivo.press({ role: 'link', name: 'boutique' })
  await kivo.press(button('Ouvrir'))
  await kivo.find(tab('a.txt'))
  await settled()
  await kivo.press('ligne 2')
  await kivo.type('à garder')
  // The unsaved text needs a moment to get out of the editor before its window goes.
  await settled()
  await kivo.frame('close')
  // The window closes without an answer from the story, so no question may hold it up.
  await soon('one window', async () => (await kivo.read()).windows.length === 1)

  await kivo.press(button('Éditeur'))
  await kivo.gone(tab('a.txt'))
  // The editor that opens anew in the first window must take up the text left by the second.
  await kivo.press(button('Éditeur'))
  await kivo.find('à garder')
})
