/*
 * Drives the Git panel of the running application by clicks and keys, and compares what the panel
 * shows with what Git and the disk say. The tests build their own repositories and start their own
 * application, so they depend on no order among themselves. Within a test the order matters: the
 * index, the typed message and the rows that are left carry over from one step to the next. Some
 * steps change the repository from outside, and the panel must then catch up.
 */
import assert from 'node:assert/strict'
import { execFileSync } from 'node:child_process'
import { existsSync, mkdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { test } from 'node:test'
import { setTimeout as wait } from 'node:timers/promises'
import type { Running } from '../runtime/control.ts'
import { newFolder } from '../src/main/core/testFolder.ts'
import { button, git, openProject, project, settled } from './panels/folder.ts'
import { soon } from './soon.ts'

/**
 * Matches only while the application runs in French. After the restart in English, the field has
 * to be found by its English name.
 */
const MESSAGE = { role: 'textbox', name: 'Message de commit' }

async function confirm(kivo: Running, name: string): Promise<void> {
  await settled()
  await kivo.press(button(name))
}

test('from a folder without history to a pushed branch, by clicks alone', async (t) => {
  // The settings, the remote and the colleague's clone lie beside the repository in this folder,
  // so they never count as its changes.
  const home = newFolder('git')
  const dir = join(home, 'boutique')
  mkdirSync(dir)
  writeFileSync(join(dir, 'prix.ts'), 'export const prix = 3\n')
  const config = join(home, 'gitconfig')
  // The application's commits get their author from here. The branch name must equal the one given
  // to the bare repository below, or the clone would check out nothing.
  writeFileSync(config, '[user]\n\tname = Marie\n\temail = marie@example.com\n[init]\n\tdefaultBranch = main\n')
  const kivo = await openProject(t, dir, { env: { GIT_CONFIG_GLOBAL: config } })
  await kivo.press(button('Git'))
  await kivo.find('Ce dossier n’est pas un dépôt Git.')
  await settled()
  await kivo.press(button('Créer un dépôt'))
  // A commit would not include the files of another repository in the folder.
  const inner = join(dir, 'outils')
  execFileSync('git', ['init', '-q', inner])
  // Git can add an inner repository only as a link to its current commit, and refuses one without
  // any commit. The empty commit rules out that simple refusal.
  git(inner, 'commit', '-q', '--allow-empty', '-m', 'À part')
  await kivo.find(button('Changements, 2'))

  await kivo.press(button('Message de Kivo'))
  await kivo.find('Message proposé par Kivo : relisez-le avant de valider.')
  assert.equal((await kivo.find(MESSAGE)).value, 'Met les fichiers à jour')
  await kivo.press(MESSAGE)
  // Nothing is staged, so the shortcut commits the changes by itself. It must take prix.ts and
  // leave outils/, which is why the log below names a single file.
  await kivo.key('Ctrl+Enter')
  await kivo.find('Commit créé.')
  await kivo.find(button('outils/, Nouveau'))
  for (const all of ['Tout indexer', 'Tout abandonner…']) {
    await kivo.press(button(all))
    await kivo.find('Ce dossier est un dépôt à part')
    await settled()
  }
  rmSync(inner, { recursive: true })
  await kivo.find('Aucun changement.')
  assert.equal(git(dir, 'log', '--name-only', '--format=%an %s').trim(), 'Marie Met les fichiers à jour\n\nprix.ts')
  assert.equal((await kivo.find(MESSAGE)).value, '')

  // Another person works in the same repository.
  const remote = join(home, 'serveur.git')
  execFileSync('git', ['init', '-q', '--bare', '-b', 'main', remote])
  git(dir, 'remote', 'add', 'origin', remote)
  await kivo.press(button('Actualiser'))
  await kivo.press(button('Publier la branche'))
  await confirm(kivo, 'Publier')
  await kivo.find('Branche publiée.')
  const other = join(home, 'collègue')
  execFileSync('git', ['clone', '-q', remote, other])
  writeFileSync(join(other, 'prix.ts'), 'export const prix = 4\n')
  git(other, 'commit', '-qam', 'Augmente le prix')
  git(other, 'push', '-q')

  await kivo.press(button('Actualiser'))
  // The colleague's push reached only serveur.git. The refresh therefore has to fetch before the
  // panel can count 1 commit, and prix.ts goes from 3 to 4 only with the pull.
  await kivo.find(button('Récupérer les commits (pull), 1'))
  await kivo.press(button('Récupérer les commits (pull)'))
  await kivo.find('La branche est à jour.')
  assert.equal(readFileSync(join(dir, 'prix.ts'), 'utf8'), 'export const prix = 4\n')

  await kivo.press(button('Historique'))
  await kivo.find('Augmente le prix')
})

test('files are staged, left out and given up one by one, and giving up is always asked', async (t) => {
  const dir = project()
  writeFileSync(join(dir, 'src/prix.ts'), 'export const prix = 9\n')
  writeFileSync(join(dir, 'src/panier.ts'), 'export const panier = [9]\n')
  writeFileSync(join(dir, 'brouillon.txt'), '')
  const kivo = await openProject(t, dir)
  await kivo.press(button('Git'))
  await kivo.find(button('Changements, 3'))
  await settled()

  await kivo.press(button('src/prix.ts, Modifié'))
  await kivo.press(button('src/prix.ts, Modifié'), { button: 'right' })
  await kivo.press({ role: 'menuitem', name: 'Indexer' })
  await kivo.find(button('Indexés, 1'))
  assert.equal(git(dir, 'diff', '--cached', '--name-only').trim(), 'src/prix.ts')

  // The two files take different ways out. Git still has the committed panier.ts and can restore
  // it, from [9] to []. It has no copy of brouillon.txt, so that file must end up in the trash.
  for (const [path, menu, question] of [
    ['src/panier.ts, Modifié', 'Abandonner les changements', 'Les changements de « panier.ts » seront perdus.'],
    [
      'brouillon.txt, Nouveau',
      'Abandonner les changements',
      '« brouillon.txt » n’est pas suivi par Git : il part à la corbeille.',
    ],
  ] as const) {
    await kivo.press(button(path), { button: 'right' })
    await kivo.press({ role: 'menuitem', name: menu })
    await kivo.find(question)
    await confirm(kivo, 'Abandonner')
    await kivo.gone(button(path))
  }
  // After a press on the button in a row, the focus must move to the next row.
  writeFileSync(join(dir, 'package.json'), '')
  await kivo.point(button('package.json, Modifié'))
  await kivo.press(button('Abandonner les changements…'))
  await confirm(kivo, 'Abandonner')
  await kivo.gone(button('package.json, Modifié'))
  // No row is left under the changes: panier.ts and brouillon.txt were given up, and prix.ts is
  // staged. The focus therefore goes on to the button that follows.
  await soon('the next row', async () => (await kivo.find(button('Historique'))).focused)
  assert.equal(readFileSync(join(dir, 'src/panier.ts'), 'utf8'), 'export const panier = []\n')
  assert.ok(existsSync(join(dir, '../data/Trash/files/brouillon.txt')))

  await kivo.press(button('Branches'))
  await kivo.press({ role: 'menuitem', name: 'Nouveau worktree' })
  await settled()
  await kivo.press(button('Valider'))
  await kivo.find({ role: 'heading', name: 'boutique-session-' })
  // Worktrees share the branches of their repository, so the new branch can be seen from the first
  // folder.
  await soon('the new branch', () => git(dir, 'branch').includes('kivo/session-'))
})

test('a commit message outlives all that comes between, and so does what is typed elsewhere', async (t) => {
  const dir = project()
  git(dir, 'config', 'user.name', 'Marie')
  git(dir, 'config', 'user.email', 'marie@example.com')
  const config = newFolder('config')
  const hook = join(dir, '.git/hooks/pre-commit')
  // Replaces the hook at each call. The mode applies only when the file is created, and later
  // calls keep it, so the script stays executable.
  const runs = (script: string) => writeFileSync(hook, `#!/bin/sh\n${script}\n`, { mode: 0o755 })
  for (const name of ['panier', 'prix']) writeFileSync(join(dir, `src/${name}.ts`), '')
  const kivo = await openProject(t, dir, { config })
  await kivo.press(button('Git'))
  await kivo.find(button('Changements, 2'))
  await settled()

  await kivo.press(MESSAGE)
  await kivo.type('Vide tout')
  await kivo.press(button('Git'))
  await kivo.gone(MESSAGE)
  await kivo.press(button('Git'))
  await soon('the message', async () => (await kivo.find(MESSAGE)).value === 'Vide tout')
  await settled()
  runs('echo hook failed; exit 1')
  await kivo.press(button('Tout valider'))
  await kivo.find('Un script du dépôt (hook) a refusé l’opération : hook failed')
  assert.equal((await kivo.find(MESSAGE)).value, 'Vide tout')

  // When the person stages a row with the keyboard, the next row gets the focus.
  runs('while [ ! -e done ]; do sleep 0.1; done; rm done')
  await kivo.press(button('Tout désindexer'))
  await kivo.find(button('Changements, 2'))
  await kivo.press(MESSAGE)
  // Three Tabs lead from the message to the list, and the arrow to panier.ts. Shift+F10 opens its
  // menu, where two arrows and Enter stage it. Another control on the way or another menu entry
  // would change these counts.
  for (const key of ['Tab', 'Tab', 'Tab', 'ArrowDown', 'Shift+F10', 'ArrowDown', 'ArrowDown', 'Enter'])
    await kivo.key(key)
  await kivo.find(button('Indexés, 1'))
  await soon('the next row', async () => (await kivo.find(button('src/prix.ts, Modifié'))).focused)

  // The hook now holds this commit until the file “done” exists. The commit thus ends in the
  // middle of typing a branch name, and must neither close the field nor take its focus: “frais”
  // and “-de-port” have to form one name.
  await kivo.press(button('Valider (1)'))
  await kivo.press(button('Branches'))
  await kivo.press({ role: 'menuitem', name: 'Nouvelle branche' })
  await kivo.type('frais')
  writeFileSync(join(dir, 'done'), '')
  await kivo.find('Commit créé.')
  await kivo.type('-de-port')
  // Only prix.ts is left. The hook deletes “done” before it ends, or that file would count as a
  // second change.
  await kivo.find(button('Changements, 1'))
  await kivo.key('Enter')
  await kivo.find('Branche « frais-de-port » créée.')
  assert.equal((await kivo.find(MESSAGE)).value, '')
  assert.equal(git(dir, 'log', '-1', '--format=%s').trim(), 'Vide tout')

  await kivo.press(MESSAGE)
  await kivo.type('À finir demain')
  // Quits right after the typing, so the text must be stored on the way out. The second start uses
  // the same config folder to find it.
  await kivo.key('Ctrl+Q')
  assert.equal(await kivo.ended, 0)
  const again = await openProject(t, dir, { config, trust: 'kept', env: { KIVOAI_DESKTOP_LANG: 'en' } })
  await settled()
  await again.press(button('Git'))
  const message = { role: 'textbox', name: 'Commit message' }
  await soon('the message', async () => (await again.find(message)).value === 'À finir demain')
  await again.find(button('Branches: frais-de-port'))
})

test('nothing is staged, given up or committed that the person did not see', async (t) => {
  const names = ['a', 'b', 'c', 'd', 'e'].map((name) => `${name}.txt`)
  const dir = project(Object.fromEntries(names.map((name) => [name, '1'])))
  git(dir, '-c', 'protocol.file.allow=always', 'submodule', '--quiet', 'add', project(), 'module')
  git(dir, 'commit', '-qm', 'Module')
  // Moves the submodule away from the commit that the outer repository records, which makes it a
  // changed row. With five text files and one new file, that gives 7.
  git(join(dir, 'module'), 'commit', '-q', '--allow-empty', '-m', 'Avance')
  for (const name of [...names, '\u202Egnp.exe']) writeFileSync(join(dir, name), '2')
  git(dir, 'config', 'user.name', 'Marie')
  git(dir, 'config', 'user.email', 'marie@example.com')
  // Git is slow to tell that c.txt is staged.
  const bin = newFolder('bin')
  const slow = join(bin, 'slow')
  // The diff fails once c.txt is staged, and the “!” turns that into true. Status thus hangs from
  // that moment until the file “slow” is removed. Other Git commands go through.
  const waits = `while [ -e '${slow}' ] && ! git diff --cached --quiet c.txt; do sleep 0.1; done`
  // The script restores the former PATH first. Otherwise “git” would find this script again and
  // call it without end.
  const script = `#!/bin/sh\nPATH='${process.env.PATH}'\ncase "$*" in *status*) ${waits};; esac\nexec git "$@"\n`
  writeFileSync(join(bin, 'git'), script, { mode: 0o755 })
  const kivo = await openProject(t, dir, { env: { PATH: `${bin}:${process.env.PATH}` } })
  await kivo.press(button('Git'))
  await kivo.find(button('Changements, 7'))
  await kivo.find(button('⟨U+202E⟩gnp.exe, Nouveau'))
  await settled()

  // The rows move after the first click, and "Tout indexer" is then under the pointer. The person clicks on, even if the
  // page is slow.
  await kivo.point(button('b.txt, Modifié'))
  await kivo.point(button('Indexer'))
  const clicks: Promise<void>[] = []
  for (let click = 1; click <= 6; click++) {
    // Not awaited here, so that the clicks keep their pace of 100 ms even when the page answers
    // late.
    clicks.push(kivo.hold(), kivo.release())
    await wait(100)
  }
  await Promise.all(clicks)
  await kivo.find(button('Indexés, 1'))
  // Leaves time for a wrong second staging to show up before the index is read.
  await wait(1000)
  assert.equal(git(dir, 'diff', '--cached', '--name-only').trim(), 'b.txt')
  await kivo.press(button('Tout désindexer'))
  await kivo.find(button('Changements, 7'))

  await kivo.press(MESSAGE)
  await kivo.type('Change c')
  writeFileSync(slow, '')
  await kivo.press(button('c.txt, Modifié'), { button: 'right' })
  await kivo.press({ role: 'menuitem', name: 'Indexer' })
  await soon('staged', () => git(dir, 'diff', '--cached', '--name-only').trim() === 'c.txt')
  await kivo.press(MESSAGE)
  // The panel cannot know yet that c.txt is staged. With nothing staged, this shortcut commits all
  // changes, as in the first test, so here it must do nothing. The button below still counts 1,
  // and the commit holds c.txt alone.
  await kivo.key('Ctrl+Enter')
  await wait(500)
  rmSync(slow)
  await kivo.press(button('Valider (1)'))
  await kivo.find('Commit créé.')
  assert.equal(git(dir, 'show', '--name-only', '--format=').trim(), 'c.txt')

  await kivo.press(button('module, Modifié'))
  await kivo.find('Ce dossier est un dépôt à part')
  git(dir, 'reset', '-q', '--hard')
  git(dir, 'clean', '-qfd')
  // A hard reset leaves the submodule at its own commit, so it has to be put back separately.
  git(dir, 'submodule', '--quiet', 'update')
  git(dir, 'switch', '-qc', 'autre')
  // Both branches start from a.txt with “1” and change it to “3” and “4”, so the merge must
  // conflict. The order leaves main checked out.
  for (const [branch, text] of [
    ['autre', '3'],
    ['main', '4'],
  ] as const) {
    git(dir, 'switch', '-q', branch)
    writeFileSync(join(dir, 'a.txt'), text)
    git(dir, 'commit', '-qam', branch)
  }
  assert.throws(() => git(dir, 'merge', 'autre'))
  await kivo.find(button('Conflits, 1'))
  await kivo.point(button('a.txt, Conflit'))
  await kivo.press(button('Marquer comme résolu'))
  await kivo.find('« a.txt » montre encore les deux versions')
  await kivo.find(button('Indexés, 1'))
  // This is the text of main, so nothing differs from the last commit although the merge is still
  // open. The panel must allow a commit even then.
  writeFileSync(join(dir, 'a.txt'), '4')
  git(dir, 'add', '.')
  await kivo.find('Aucun changement.')
  await kivo.press(MESSAGE)
  await kivo.type('Garde le mien')
  await kivo.press(button('Valider'))
  await kivo.find('Commit créé.')
  // Three words of the message and two parents make 5. An ordinary commit has one parent and would
  // give 4.
  assert.equal(git(dir, 'log', '-1', '--format=%s %p').trim().split(' ').length, 5)
})

test('git stays shut in a folder that nobody trusts', async (t) => {
  const dir = project()
  // Git runs this command when it looks for changes, so the file “ran” would betray any such call
  // before the answer. It lies outside the repository and adds no change.
  git(dir, 'config', 'core.fsmonitor', `touch ${join(dir, '..', 'ran')}`)
  const kivo = await openProject(t, dir, { trust: false })
  await kivo.press(button('Git'))
  await kivo.find('Ce dossier vient-il d’une source de confiance ?')
  assert.equal(existsSync(join(dir, '..', 'ran')), false)
  await settled()
  // This button alone does not open the repository. It refers to the question in the main window,
  // and the changes appear after the answer there.
  await kivo.press(button('Faire confiance'))
  await kivo.find('Répondez dans la fenêtre de Kivo Desktop.')
  await settled()
  await kivo.press(button('Faire confiance à ce dossier'))
  await kivo.find('Aucun changement.')
})
