import assert from 'node:assert/strict'
import { execFileSync } from 'node:child_process'
import { existsSync, readFileSync, utimesSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { test } from 'node:test'
import { setTimeout as wait } from 'node:timers/promises'
import type { Running } from '../runtime/control.ts'
import { button, openProject, project, settled } from './panels/folder.ts'
import { soon } from './soon.ts'

const QUERY = { role: 'textbox', name: 'Rechercher' }

async function openSearch(kivo: Running): Promise<void> {
  await kivo.press(button('Chercher'))
  await soon('the keyboard in the field', async () => (await kivo.find(QUERY)).focused)
  await settled()
}

/** Returns the processes that search or replace in a folder. */
function workers(dir: string): number[] {
  const processes = execFileSync('ps', ['-eo', 'pid=,ppid=,args='], { encoding: 'utf8' })
    .split('\n')
    .map((line) => line.trim().split(/\s+/))
  const own = processes.find((words) => words.includes(`--open-folder=${dir}`))?.[0]
  const isSearch = ([, parent = '', ...args]: string[]) => parent === own && args.join(' ').includes('searchWorker')
  return processes.filter(isSearch).map(([pid]) => Number(pid))
}

test('words are found as they are typed, and replaced where the person says so', async (t) => {
  const dir = project({
    'src/a.ts': 'const prix = 1\nlet prix2 = prix\n',
    'src/b.ts': 'prix()\n',
    'notes.md': 'Le PRIX des choses\n',
    '.gitignore': 'dist\n',
    'dist/a.js': 'prix\n',
  })
  // An earlier replacement was killed while it wrote this file.
  const left = join(dir, 'src/b.ts.kivo-01234567.tmp')
  writeFileSync(left, '')
  utimesSync(left, 1, 1)
  const kivo = await openProject(t, dir)
  await openSearch(kivo)
  await kivo.type('prix')
  await kivo.find('5 résultats dans 3 fichiers')
  await kivo.press(button('Respecter la casse'))
  await kivo.press(button('Mot entier'))
  await kivo.find('3 résultats dans 2 fichiers')

  await kivo.press(button('Remplacer'))
  await kivo.press({ role: 'textbox', name: 'Remplacer par' })
  await kivo.type('tarif')
  // Each letter starts a new search, which forgets the choice.
  await kivo.find('tarif')
  await kivo.find(button('Remplacer (3)'))
  // The person excludes one match, and another program changes a file in the meantime.
  await kivo.press({ role: 'checkbox', name: 'Remplacer celle-ci' })
  await kivo.find(button('Remplacer (2)'))
  writeFileSync(join(dir, 'src/a.ts'), 'const autre = 1\n')
  await kivo.press(button('Remplacer (2)'))
  await kivo.find('2 remplacements par « tarif » dans')
  await settled()
  await kivo.press(button('Remplacer'))
  await kivo.find('1 fichier n’a pas été touché : modifié depuis l’aperçu, protégé ou dans un autre encodage.')
  assert.equal(readFileSync(join(dir, 'src/a.ts'), 'utf8'), 'const autre = 1\n')

  writeFileSync(join(dir, 'src/b.ts'), 'prix()\n')
  await kivo.press(button('Mot entier'))
  await kivo.press(button('Remplacer (1)'))
  await settled()
  await kivo.press(button('Remplacer'))
  await soon('nothing left beside it', () => !existsSync(left))
  assert.equal(readFileSync(join(dir, 'src/b.ts'), 'utf8'), 'tarif()\n')
})

test('a pattern that runs wild ends with the next search, and nothing else notices', async (t) => {
  const dir = project({ 'a.txt': `${'a'.repeat(40)}!\n`, 'b.txt': 'fin\n' })
  const kivo = await openProject(t, dir)
  await openSearch(kivo)
  await kivo.press(button('Expression régulière'))
  await kivo.press(QUERY)
  await kivo.type('(a+)+$')
  // The searches for the first letters end by themselves.
  await soon('a search that runs wild', async () => {
    const before = workers(dir)
    await wait(1000)
    return before.length === 1 && workers(dir).join() === before.join()
  })
  // The system kills a process that uses too much memory.
  for (const pid of workers(dir)) process.kill(pid, 'SIGKILL')
  await kivo.find('La recherche s’est arrêtée.')
  await kivo.press(button('Relancer la recherche'))
  await soon('another one', () => workers(dir).length === 1)
  await kivo.press(QUERY)
  await kivo.key('Ctrl+A')
  await kivo.type('fin')
  await kivo.find('1 résultat dans 1 fichier')
  await soon('no search left', () => workers(dir).length === 0)
})

test('after a replacement that ended half way the list shows what is left', async (t) => {
  const dir = project({ 'a.txt': 'aaa\n', 'b.txt': 'aa\n', 'c.txt': 'aa\n' })
  const kivo = await openProject(t, dir)
  await openSearch(kivo)
  await kivo.press(button('Expression régulière'))
  await kivo.press(button('Remplacer'))
  await kivo.press({ role: 'textbox', name: 'Remplacer par' })
  await kivo.type('fait')
  await kivo.press(QUERY)
  // No part of this pattern finds anything, so the results can't be those of a search that is replaced later.
  await kivo.type('((a+)+$)')
  await kivo.find(button('Remplacer (3)'))
  await kivo.point(button('c.txt'))
  await kivo.press(button('Écarter ce fichier'))
  await kivo.press(button('Remplacer (2)'))
  await settled()
  // In the second file, the pattern backtracks endlessly, until its process is killed.
  writeFileSync(join(dir, 'a.txt'), `${'a'.repeat(40)}!\n`)
  await kivo.press(button('Remplacer'))
  await soon('the first file', () => readFileSync(join(dir, 'b.txt'), 'utf8') === 'fait\n')
  // A stopped process can't read the second file in its new form, however late it comes to it.
  const replacing = workers(dir)
  for (const pid of replacing) process.kill(pid, 'SIGSTOP')
  writeFileSync(join(dir, 'a.txt'), 'aaa\n')
  for (const pid of replacing) process.kill(pid, 'SIGKILL')
  await kivo.find('La recherche s’est arrêtée.')
  // The file that the person left out is found again, but stays out.
  await kivo.find('2 résultats dans 2 fichiers')
  await kivo.find(button('Remplacer (1)'))
})
