import { access, constants, mkdir, readdir, stat } from 'node:fs/promises'
import { homedir } from 'node:os'
import { dirname, join, resolve } from 'node:path'

/** Reads the disk for the dialogs that choose files and folders. */

export type Entry = [name: string, isFolder: boolean]

/** What is at a path. `refused` means that the person has no right to open it. */
export type Kind = 'folder' | 'file' | 'missing' | 'refused'

export interface Place {
  /** The absolute path. */
  path: string
  is: Kind
  /** The folder that contains it, and what is there. `refused` means that the person can't save in it. */
  folder: string
  around: Kind
}

/** Converts a typed path to an absolute one. `~` is the person's home, and a relative path starts at `from`. */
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

/** Lists the entries of a folder, in no order. A link to a folder counts as a folder. */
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
