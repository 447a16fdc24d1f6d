import { byId } from './elements.ts'
import { words } from './words.ts'

/** A page may not know where a file lies: its content is stored again, where the application can open it. */

const AT_ONCE = 6
/** A folder with more would take minutes, and a disk. */
const MOST_FILES = 20_000
const SAID_MS = 8000

type Brought = FileSystemEntry | File

export const holdsFiles = ({ dataTransfer }: DragEvent) => dataTransfer?.types.includes('Files') ?? false

/** What was dropped or pasted. Only as long as its event lasts can it be asked for. */
export function brought(transfer: DataTransfer | null): Brought[] {
  const items = [...(transfer?.items ?? [])].filter(({ kind }) => kind === 'file')
  return items.map((item) => item.webkitGetAsEntry() ?? item.getAsFile()).filter((item) => item !== null)
}

let silence: ReturnType<typeof setTimeout> | undefined

/** A sentence in the panel, for a while. */
export function say(...text: (string | Node)[]): void {
  byId('said').replaceChildren(...text)
  clearTimeout(silence)
  silence = setTimeout(() => say(''), SAID_MS)
}

class TooMany extends Error {}

function isFolder(item: Brought): item is FileSystemDirectoryEntry {
  return 'isDirectory' in item && item.isDirectory
}

/** Everything below, folders before what lies in them. */
async function* walk(item: Brought, name: string): AsyncGenerator<[name: string, item: Brought]> {
  yield [name, item]
  if (!isFolder(item)) return
  const reader = item.createReader()
  for (;;) {
    // Each time it gives a part, and at last nothing.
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
    // The first one is what was brought itself.
    if (count === 1) path = await stored
    else if (open.size >= AT_ONCE) await Promise.race(open)
    if (failure) break
  }
  await Promise.all(open)
  if (failure) throw failure
  if (count >= 100) say('')
  return path
}

/** Stores what was brought, and tells where it lies now. What can't be stored is left out, and named. */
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
