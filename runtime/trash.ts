import { cp, mkdir, rename, rm, writeFile } from 'node:fs/promises'
import { homedir } from 'node:os'
import { basename, extname, join, resolve } from 'node:path'
import { refused } from './desk/surroundings.ts'

/** Returns the person's trash folders: one has the deleted files, the other has a note on where each came from. */
function bin(): { files: string; info: string } {
  const data = process.env.XDG_DATA_HOME || join(homedir(), '.local', 'share')
  return { files: join(data, 'Trash', 'files'), info: join(data, 'Trash', 'info') }
}

function infoOf(path: string): string {
  const when = new Date().toISOString().slice(0, 19)
  const from = path.split('/').map(encodeURIComponent).join('/')
  return `[Trash Info]\nPath=${from}\nDeletionDate=${when}\n`
}

/** Moves a file or folder to the trash. If there is none, it throws and leaves the file where it is. */
export async function trashItem(path: string): Promise<void> {
  if (refused.has('trash')) throw new Error('Failed to move item to trash')
  const source = resolve(path)
  const { files, info } = bin()
  await mkdir(files, { recursive: true })
  await mkdir(info, { recursive: true })
  const ending = extname(source)
  const stem = basename(source, ending)
  for (let turn = 1; ; turn++) {
    const name = turn === 1 ? `${stem}${ending}` : `${stem}.${turn}${ending}`
    const note = join(info, `${name}.trashinfo`)
    try {
      // The name belongs to the process that creates the note.
      await writeFile(note, infoOf(source), { flag: 'wx' })
    } catch (error) {
      if ((error as NodeJS.ErrnoException).code === 'EEXIST') continue
      throw error
    }
    try {
      await move(source, join(files, name))
      return
    } catch (error) {
      await rm(note, { force: true })
      throw error
    }
  }
}

async function move(source: string, target: string): Promise<void> {
  try {
    await rename(source, target)
  } catch (error) {
    if ((error as NodeJS.ErrnoException).code !== 'EXDEV') throw error
    await cp(source, target, { recursive: true, preserveTimestamps: true, verbatimSymlinks: true })
    await rm(source, { recursive: true })
  }
}
