/*
 * Builds a real folder tree on disk and runs a real `Workspace` on it, with only the trash and the
 * file manager replaced by recorders. A test calls the returned `workspace`, then reads `trashed`,
 * `shown` or the folders to see what happened. Comparing a `snapshot` of `outside` from before and
 * after an operation shows whether anything there changed.
 */
import assert from 'node:assert/strict'
import { lstatSync, mkdirSync, readdirSync, readFileSync, renameSync, writeFileSync } from 'node:fs'
import { basename, dirname, join } from 'node:path'
import { setTimeout as pause } from 'node:timers/promises'
import { newFolder } from '../core/testFolder.ts'
import { Workspace } from './workspace.ts'

/** Creates a project with these files, a folder in place of the system's trash, and one that no operation may touch. */
export function project(name: string, files: Readonly<Record<string, string>> = {}) {
  const base = newFolder(`workspace-${name}`)
  const [root, trash, outside] = ['project', 'trash', 'outside'].map((part) => join(base, part)) as [
    string,
    string,
    string,
  ]
  for (const folder of [root, trash, outside]) mkdirSync(folder, { recursive: true })
  writeFileSync(join(outside, 'secret'), 'secret')
  for (const [path, text] of Object.entries(files)) put(root, path, text)
  const trashed: string[] = []
  const shown: string[] = []
  const state = { full: false }
  const workspace = new Workspace(root, {
    async trashItem(path) {
      // The flag is read at each call, so a test can set `state.full` at any time.
      // `Workspace.trash` turns this error into its own message, and the file stays in place.
      if (state.full) throw new Error('no trash')
      trashed.push(path)
      // The number keeps deleted files with the same name apart: the first `a.txt` becomes
      // `1-a.txt`, the next `2-a.txt`.
      renameSync(path, join(trash, `${trashed.length}-${basename(path)}`))
    },
    showItemInFolder: (path) => shown.push(path),
    gitOutside: () => [],
  })
  const text = (path: string) => readFileSync(join(root, path), 'utf8')
  return { workspace, root, trash, outside, trashed, shown, state, text }
}

/** Returns all entries of a folder with their content, so that a test can compare them. */
export function snapshot(folder: string): string[] {
  return readdirSync(folder, { recursive: true, encoding: 'utf8' })
    .sort()
    .map((path) => {
      // `lstatSync` describes a link itself, so a broken link doesn't throw here. Only regular
      // files are read, because reading a named pipe would wait for a writer. The modification
      // time also reveals a file that was rewritten with the same content.
      const info = lstatSync(join(folder, path))
      return `${path} ${info.mode} ${info.isFile() ? `${info.mtimeMs} ${readFileSync(join(folder, path))}` : ''}`
    })
}

export const posixOnly = { skip: process.platform === 'win32' && 'needs links and named pipes' }

export async function until(what: string, holds: () => boolean, limitMs = 30_000): Promise<void> {
  const end = Date.now() + limitMs
  // The condition is checked before the deadline, so one that already holds returns without a
  // pause.
  while (!holds()) {
    assert.ok(Date.now() < end, `never told: ${what}`)
    await pause(5)
  }
}

export function put(folder: string, path: string, text = ''): void {
  mkdirSync(dirname(join(folder, path)), { recursive: true })
  writeFileSync(join(folder, path), text)
}
