import { access, constants, mkdir, readdir, stat } from 'node:fs/promises'
import { homedir } from 'node:os'
import { dirname, join, resolve } from 'node:path'

/** What the dialogs for files and folders ask about the disk. */

export type Entry = [name: string, isFolder: boolean]

/** What lies at a path: nothing at all, or something that the person may not open. */
export type Kind = 'folder' | 'file' | 'missing' | 'refused'

export interface Place {
  /** From the root on. */
  path: string
  is: Kind
  /** The folder around it, and whether something can be saved there. */
  folder: string
  around: Kind
}

/** A path as people write it: `~` is their home, and what has no beginning lies in the folder that they see. */
export function written(path: string, from: string): string {
  return resolve(homedir(), from, path.replace(/^~(?=$|[/\\])/, homedir()))
}

async function kindOf(path: string, right: number): Promise<Kind> {
  try {
    const isFolder = (await stat(path)).isDirectory()
    await access(path, right)
    return isFolder ? 'folder' : 'file'
  } catch (error) {
    return /^(ENOENT|ENOTDIR|ENAMETOOLONG)$/.test((error as NodeJS.ErrnoException).code ?? '') ? 'missing' : 'refused'
  }
}

export async function look(path: string): Promise<Place> {
  const folder = dirname(path)
  const [is, around] = await Promise.all([kindOf(path, constants.R_OK), kindOf(folder, constants.W_OK)])
  return { path, is, folder, around }
}

/** All that a folder holds, in no order; a link counts as what it leads to. */
export async function list(path: string): Promise<Entry[]> {
  const entries = await readdir(path, { withFileTypes: true })
  const leadsToFolder = (name: string) =>
    stat(join(path, name)).then(
      (found) => found.isDirectory(),
      () => false,
    )
  return Promise.all(
    entries.map(async (entry): Promise<Entry> => {
      return [entry.name, entry.isSymbolicLink() ? await leadsToFolder(entry.name) : entry.isDirectory()]
    }),
  )
}

export async function create(path: string): Promise<void> {
  await mkdir(path, { recursive: true })
}
