import { byId } from './elements.ts'
import { words } from './words.ts'

/** A page can't learn the path of a file. So its content is stored again where the application can open it. */

const AT_ONCE = 6
/** The limit for a folder. More files would take minutes and much disk space. */
const MOST_FILES = 20_000
const SAID_MS = 8000

type Brought = FileSystemEntry | File

export const holdsFiles = ({ dataTransfer }: DragEvent) => dataTransfer?.types.includes('Files') ?? false

/** Returns what was dropped or pasted. This works only during the event. */
export function brought(transfer: DataTransfer | null): Brought[] {
  const items = [...(transfer?.items ?? [])].filter(({ kind }) => kind === 'file')
  return items.map((item) => item.webkitGetAsEntry() ?? item.getAsFile()).filter((item) => item !== null)
}

let silence: ReturnType<typeof setTimeout> | undefined

/** Shows a sentence in the panel for some seconds. */
export function say(...text: (string | Node)[]): void {
  byId('said').replaceChildren(...text)
  clearTimeout(silence)
  silence = setTimeout(() => say(''), SAID_MS)
}

class TooMany extends Error {}

function isFolder(item: Brought): item is FileSystemDirectoryEntry {
  return 'isDirectory' in item && item.isDirectory
}

/** Yields an item and everything below it, each folder before its content. */
async function* walk(item: Brought, name: string): AsyncGenerator<[name: string, item: Brought]> {
  yield [name, item]
  if (!isFolder(item)) return
  const reader = item.createReader()
  for (;;) {
    // Each call returns a part of the entries, and the last call an empty list.
    const entries = await new Promise<FileSystemEntry[]>((resolve, reject) => reader.readEntries(resolve, reject))
    if (entries.length === 0) return
    for (const entry of entries) yield* walk(entry, `${name}/${entry.name}`)
  }
}

async function store(into: string, name: string, item: Brought): Promise<string> {
  const file = item instanceof File ? item : new Promise<File>((yes, no) => (item as FileSystemFileEntry).file(yes, no))
  const body = isFolder(item) ? null : await file
  const query = new URLSearchParams({ into, name, ...(isFolder(item) && { folder: '1' }) })
  const answer = await fetch(`file?${query}`, { method: 'POST', body })
  if (!answer.ok) throw new Error(await answer.text())
  return answer.text()
}

async function storeAll(item: Brought): Promise<string> {
  const into = crypto.randomUUID()
  const open = new Set<Promise<string>>()
  let path = ''
  let count = 0
  let failure: unknown
  for await (const [name, found] of walk(item, item.name)) {
    count += 1
    if (count > MOST_FILES) throw new TooMany()
    if (count % 100 === 0) say(words.copying(count))
    const stored = store(into, name, found).catch((error) => {
      failure ??= error
      return ''
    })
    open.add(stored)
    stored.then(() => open.delete(stored))
    // The first item is the dropped one itself, so its path is the result.
    if (count === 1) path = await stored
    else if (open.size >= AT_ONCE) await Promise.race(open)
    if (failure) break
  }
  await Promise.all(open)
  if (failure) throw failure
  if (count >= 100) say('')
  return path
}

/** Stores the items and returns their new paths. Items that can't be stored are left out, and the panel names them. */
export async function upload(items: readonly Brought[]): Promise<string[]> {
  const paths: string[] = []
  for (const item of items) {
    try {
      paths.push(await storeAll(item))
    } catch (error) {
      say(error instanceof TooMany ? words.tooMany(item.name) : words.notCopied(item.name))
    }
  }
  return paths
}
