/*
 * Opens documents of a folder in the running application and checks what their previews show, how
 * they close and what they can't reach. Most stories begin with `namedDocuments`, after which a
 * press on a file's name opens a preview in a second window. Requests to a local server and calls
 * of the system's browser are recorded, so a story can prove that nothing went out. The last story
 * needs no window: it calls the reader itself with good and bad paths.
 */
import assert from 'node:assert/strict'
import { once } from 'node:events'
import { mkdirSync, readFileSync, symlinkSync, truncateSync, writeFileSync } from 'node:fs'
import { createServer } from 'node:http'
import type { AddressInfo } from 'node:net'
import { join } from 'node:path'
import { type TestContext, test } from 'node:test'
import { setTimeout as wait } from 'node:timers/promises'
import { createCanvas, loadImage } from '@napi-rs/canvas'
import { strToU8, zipSync } from 'fflate'
import type { Running } from '../runtime/control.ts'
import { newFolder } from '../src/main/core/testFolder.ts'
import { readDocFile } from '../src/main/documents/docFile.ts'
import { readUpTo } from '../src/main/panels/fileContent.ts'
import { FolderPaths } from '../src/main/panels/folderPaths.ts'
import { MAX_DOC_BYTES } from '../src/shared/documents/kinds.ts'
import { systemBrowser } from './browser.ts'
import { redPdf } from './documents/pdf.ts'
import { startKivo } from './kivo.ts'
import { button } from './panels/folder.ts'
import { soon } from './soon.ts'

const heading = (name: string) => ({ role: 'heading', name })
const written = (name: string) => join(import.meta.dirname, 'documents', name)

/** Opens a conversation in a folder with these files, whose names the agent has just written. */
async function namedDocuments(t: TestContext, files: Readonly<Record<string, string | Buffer>>, env = {}) {
  const dir = join(newFolder('documents'), 'boutique')
  mkdirSync(dir)
  // The files must be there before the start, because the agent's answer lists what the folder
  // holds.
  for (const [name, content] of Object.entries(files)) writeFileSync(join(dir, name), content)
  const { kivo } = await startKivo(t, {
    main: written('main.ts'),
    args: [`--open-folder=${dir}`],
    env: { KIVO_DEV_WITH: 'quick', ...env },
  })
  await kivo.press(button('Faire confiance à ce dossier'))
  await kivo.press({ role: 'textbox', name: 'Écrire à Kivo' })
  await kivo.type('Quels documents ?\n')
  // The names can be pressed once this answer is on the screen, so the helper returns no sooner.
  await kivo.find('Voici les documents du dossier :')
  return { kivo, dir }
}

/** Returns how many pixels of the screen have the red of the PDF. */
async function redPixels(kivo: Running): Promise<number> {
  const picture = await loadImage(await kivo.picture())
  const context = createCanvas(picture.width, picture.height).getContext('2d')
  context.drawImage(picture, 0, 0)
  const { data } = context.getImageData(0, 0, picture.width, picture.height)
  let red = 0
  // Each pixel has four bytes: red, green, blue and alpha. The pure red 255, 0, 0 counts, while
  // white fails at its green of 255. The fallbacks are chosen so that a missing byte never counts
  // as red.
  for (let at = 0; at < data.length; at += 4) {
    if ((data[at] ?? 0) > 240 && (data[at + 1] ?? 255) < 20 && (data[at + 2] ?? 255) < 20) red++
  }
  return red
}

test('each kind of document opens with a click on its name, and closes with Escape', async (t) => {
  const picture = createCanvas(40, 30)
  // Three of these files have nothing to show: `scan.docx` holds a picture but no text, `vide.txt`
  // only white space, and `abîmé.docx` just the four bytes that begin a zip file. Each must lead
  // to a message and not to an empty window.
  const { kivo } = await namedDocuments(t, {
    'conditions.docx': readFileSync(written('conditions.docx')),
    'ventes.xlsx': readFileSync(written('ventes.xlsx')),
    'scan.docx': Buffer.from(zipSync({ 'word/document.xml': strToU8('<w:p><w:r><pic:pic/></w:r></w:p>') })),
    // The encoding and separator that Excel uses in French.
    'prix.csv': Buffer.from('Désignation;Prix\nBol;18,00\n', 'latin1'),
    'logo.png': picture.toBuffer('image/png'),
    'notes.md': '# Lundi\n<b>Marie</b>\n',
    'vide.txt': ' \n',
    'abîmé.docx': 'PK\x03\x04',
  })
  // A row has the name, the label of its kind, and then whatever the preview must show. A string
  // is text on the page; an object is an element with that role and name. In `prix.csv` the first
  // line is made of ordinary cells, since the column headers are letters such as `B`.
  for (const [name, kind, ...shown] of [
    ['conditions.docx', 'Document Word', heading('Conditions de livraison'), 'Belgique', 'en France'],
    ['ventes.xlsx', 'Classeur Excel', { role: 'cell', name: '586.5' }, { role: 'cell', name: 'VRAI' }],
    ['scan.docx', 'Document Word', 'Cet aperçu montre seulement le texte'],
    ['prix.csv', 'Fichier CSV', { role: 'cell', name: 'Désignation' }, { role: 'columnheader', name: 'B' }],
    ['logo.png', 'Image', { role: 'img', name: 'logo.png' }],
    ['notes.md', 'Markdown', '<b>Marie</b>'],
    ['vide.txt', 'Texte', 'Ce document est vide.'],
    ['abîmé.docx', 'Document Word', 'Ce document n’a pas pu être lu pour l’aperçu.'],
  ] as const) {
    await kivo.press(button(name))
    await kivo.find(heading(name))
    await kivo.find(`${kind} · Aperçu en lecture seule`)
    for (const target of shown) await kivo.find(target)
    if (name === 'ventes.xlsx') {
      await kivo.press({ role: 'tab', name: 'Stock' })
      await kivo.find({ role: 'cell', name: 'Commence en C3' })
      // The arrow key moves on from the pressed tab to the next sheet, which is empty.
      await kivo.key('ArrowRight')
      await kivo.find('Ce document est vide.')
    }
    await kivo.key('Escape')
    // The preview must be gone before the next name is pressed, or two of them would be open at
    // once.
    await kivo.gone(heading(name))
  }
  assert.equal((await kivo.read()).windows.length, 1)
})

test('the largest sheet goes to its end at one key', async (t) => {
  // A cell holds the product of its row and column, both counted from 0, so row 2 has `Valeur 6`
  // in column 3. With 2000 rows of 60 cells, the sheet has 120,000 of them.
  const cells = (row: number) => Array.from({ length: 60 }, (_, column) => `Valeur ${row * column}`).join(',')
  const { kivo } = await namedDocuments(t, {
    'grand.csv': Array.from({ length: 2000 }, (_, row) => cells(row)).join('\n'),
  })
  await kivo.press(button('grand.csv'))
  // Row headers count from 1, so the last one is `2000`. It can be found before it is in sight;
  // `free` tells the two states apart.
  const last = { role: 'rowheader', name: '2000' }
  assert.equal((await kivo.find(last)).free, false)
  await kivo.key('Ctrl+End')
  await soon('the last row is in sight', async () => (await kivo.find(last)).free)
})

test('a PDF is shown, and nothing that it wants to do happens', async (t) => {
  const asked: string[] = []
  const server = createServer(({ url }, answer) => {
    asked.push(url ?? '')
    answer.end()
  }).listen(0, '127.0.0.1')
  // Port 0 lets the system choose a free port, and the number is known only once the server
  // listens.
  await once(server, 'listening')
  t.after(() => server.close())
  const away = `http://127.0.0.1:${(server.address() as AddressInfo).port}`
  // The script runs as the PDF opens and tries a dialog, a form sent to the server and an address
  // for the browser. The link over the page is a fourth way out.
  const wants = `app.alert("Bonjour"); this.submitForm("${away}/form"); app.launchURL("${away}/launched")`
  const browser = systemBrowser()
  const { kivo, dir } = await namedDocuments(t, { 'facture.pdf': redPdf(`${away}/link`, wants) }, browser.env)
  await kivo.press(button('facture.pdf'))
  await kivo.find(heading('facture.pdf'))
  // The page measures 400 by 300, which makes 120,000 red pixels at full size. The limit of 50,000
  // is passed from a scale of about 0.65 on.
  await soon('the page of the PDF is there', async () => (await redPixels(kivo)) > 50_000)

  // This presses the middle of the front window. The whole page is a link.
  await kivo.press({ role: '' })
  // Nothing can signal that something did not happen, so a request or a dialog gets one second to
  // appear.
  await wait(1000)
  const { questions, windows } = await kivo.read()
  // The two windows are the main one and the preview. A third would mean that the link had opened
  // its own.
  assert.deepEqual([asked, browser.opened(), questions.length, windows.length], [[], [], 0, 2])
  await soon('the page is there again', async () => (await redPixels(kivo)) > 50_000)

  await kivo.press(button('Afficher dans le dossier'))
  // The recorder gets an entry here, which also shows that its empty list above was not empty for
  // lack of listening.
  await soon('the folder opens', () => browser.opened().length > 0)
  assert.deepEqual(browser.opened(), [dir])
  // After this click in the PDF, Escape must still close the window.
  await kivo.press({ role: '' })
  await kivo.key('Escape')
  await kivo.gone(heading('facture.pdf'))
})

test('a document that takes over its page still reaches nothing, and one that ends it is told of', async (t) => {
  const browser = systemBrowser()
  const { kivo } = await namedDocuments(t, { 'notes.txt': 'Lundi' }, browser.env)
  await kivo.press(button('notes.txt'))
  await kivo.find('Lundi')
  // The click that opened this window doesn't count as a click in it.
  await kivo.call('inDocument', "document.getElementById('reveal').click(); kivoaiShell.docAction('reveal')")
  // Neither a script's `click()` nor a direct call of `docAction` counts as a gesture of the
  // person.
  await soon('the refusal', () => kivo.log.includes('« Afficher dans le dossier » sans geste, refusé'))
  // An Escape made by a script must not close the window, and the new address must not replace the
  // document: `Lundi` has to be there after both.
  await kivo.call(
    'inDocument',
    "dispatchEvent(new KeyboardEvent('keydown', { key: 'Escape' })); location = 'https://kivo.example/'",
  )
  await kivo.find('Lundi')
  assert.deepEqual(browser.opened(), [])

  const preview = (await kivo.read()).windows.at(-1)
  // The preview opened last, so it is the last window in the list. The crash ends the document's
  // page, but the window stays to tell of it and to offer its button.
  await kivo.system.crash(preview?.views[0]?.contents ?? 0)
  await kivo.find('Ce document n’a pas pu être lu pour l’aperçu.')
  await kivo.press(button('Fermer'))
  await kivo.gone(heading('notes.txt'))
})

test('only documents of the folder are read, up to their size', async () => {
  // The documents' folder gets a parent of its own, so that `../secret.txt` and the link lead to a
  // file that really exists. A refusal then can't be due to a missing file.
  const home = newFolder('read')
  const dir = join(home, 'boutique')
  mkdirSync(join(dir, '.git'), { recursive: true })
  mkdirSync(join(dir, 'dossier.pdf'))
  writeFileSync(join(home, 'secret.txt'), 'x')
  writeFileSync(join(dir, '.git/config.txt'), 'x')
  symlinkSync(join(home, 'secret.txt'), join(dir, 'lien.txt'))
  writeFileSync(join(dir, 'faux.pdf'), 'x')
  writeFileSync(join(dir, 'a.txt'), 'Bonjour')
  for (const [name, size] of [
    ['juste.txt', MAX_DOC_BYTES],
    ['trop.pdf', MAX_DOC_BYTES + 1],
  ] as const) {
    // Lengthening an empty file gives it the wanted size without writing that many bytes from
    // here.
    writeFileSync(join(dir, name), '')
    truncateSync(join(dir, name), size)
  }
  const disk = {
    paths: (folder: string) => new FolderPaths(folder),
    read: readUpTo,
  }
  // The expected value is a message or the number of bytes read. Some rows also fix the order of
  // the checks: `absent.exe` is refused for its kind before anyone looks whether it exists, and
  // `trop.pdf`, which holds only zeros, for its size before its content. An absolute path is
  // accepted for a file in the folder, but not for the folder itself.
  for (const [path, expected] of [
    ['', 'Chemin refusé.'],
    [dir, 'Chemin refusé.'],
    ['a\n.txt', 'Chemin refusé.'],
    [`${'a/'.repeat(2048)}a`, 'Chemin refusé.'],
    [7, 'Chemin refusé.'],
    ['../secret.txt', 'Chemin refusé : il n’est pas dans le dossier du projet.'],
    ['lien.txt', 'Chemin refusé : il sort du dossier du projet (lien ou raccourci).'],
    ['.git/config.txt', 'Chemin refusé : le dossier .git n’est pas modifiable ici.'],
    ['absent.exe', 'doc.unsupported'],
    ['absent.pdf', 'doc.notFile'],
    ['dossier.pdf', 'doc.notFile'],
    ['trop.pdf', 'doc.tooBig'],
    ['faux.pdf', 'doc.mismatch'],
    ['juste.txt', MAX_DOC_BYTES],
    ['a.txt', 7],
    [join(dir, 'a.txt'), 7],
  ] as const) {
    const read = await readDocFile(dir, path, disk)
    const told = read.ok ? read.file.bytes.length : 'key' in read.message ? read.message.key : read.message.text
    // French puts a no-break space before a colon, and the table above uses plain ones. The path
    // is cut because one of them has 4097 characters.
    assert.equal(typeof told === 'string' ? told.replaceAll('\u00a0', ' ') : told, expected, String(path).slice(0, 50))
  }
})
