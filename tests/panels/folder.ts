/*
 * Creates a small Git project and opens it in the application, for tests of the panels. The
 * project sits in a subfolder of a new folder, which leaves room beside it for the application's
 * data.
 */
import { execFileSync } from 'node:child_process'
import { mkdirSync, writeFileSync } from 'node:fs'
import { dirname, join } from 'node:path'
import type { TestContext } from 'node:test'
import { setTimeout as wait } from 'node:timers/promises'
import type { Running, StartOptions } from '../../runtime/control.ts'
import { newFolder } from '../../src/main/core/testFolder.ts'
import { startKivo } from '../kivo.ts'

/** Waits until a panel that has just appeared or moved accepts keys and changes. */
export const settled = () => wait(1500)
export const button = (name: string) => ({ role: 'button', name })

/**
 * `.gitignore` names `dist`, so `dist/panier.js` exists on disk but stays out of the commit.
 */
const FILES = {
  'README.md': '# Boutique\n',
  'package.json': '{ "name": "boutique" }\n',
  'src/panier.ts': 'export const panier = []\n',
  'src/prix.ts': 'export const prix = 3\n',
  'src/pages/accueil.tsx': 'export const Accueil = () => null\n',
  '.gitignore': 'dist\n',
  'dist/panier.js': '',
}

/**
 * Passes an identity with the command, so commits work on a computer where none is configured. A
 * failing command throws.
 */
export function git(dir: string, ...args: string[]): string {
  return execFileSync('git', ['-C', dir, '-c', 'user.name=a', '-c', 'user.email=a@b', ...args], { encoding: 'utf8' })
}

/** Makes a project with a history, in its own folder. */
export function project(files: Readonly<Record<string, string>> = FILES): string {
  const dir = join(newFolder('panels'), 'boutique')
  for (const [path, text] of Object.entries(files)) {
    mkdirSync(dirname(join(dir, path)), { recursive: true })
    writeFileSync(join(dir, path), text)
  }
  git(dir, 'init', '-q', '-b', 'main')
  git(dir, 'add', '.')
  git(dir, 'commit', '-qm', 'Début')
  return dir
}

/** Opens this folder in the Code page. It is trusted unless `trust` says otherwise. */
export async function openProject(
  t: TestContext,
  dir: string,
  {
    trust = true,
    config,
    main,
    env = {},
  }: Pick<StartOptions, 'config' | 'env' | 'main'> & { trust?: boolean | 'kept' } = {},
): Promise<Running> {
  // The caller's `env` is spread last and can replace these defaults, including the data folder.
  const { kivo } = await startKivo(t, {
    args: [`--open-folder=${dir}`],
    ...(config && { config }),
    ...(main && { main }),
    env: { KIVO_DEV_WITH: 'quick', XDG_DATA_HOME: join(dir, '..', 'data'), ...env },
  })
  // With `kept` the question isn't expected, so waiting for its button would fail.
  if (trust === 'kept') return kivo
  await kivo.press(button(trust ? 'Faire confiance à ce dossier' : 'Pas maintenant'))
  await kivo.gone('Ce dossier vient-il d’une source de confiance ?')
  return kivo
}
