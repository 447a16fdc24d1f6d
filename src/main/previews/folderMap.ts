import { resolve } from 'node:path'

const MAX_FOLDERS = 100

/** Returns the same key for different spellings of a folder. */
export function previewFolderKey(folder: string, platform: string = process.platform): string {
  const path = resolve(folder)
  return platform === 'win32' || platform === 'darwin' ? path.toLowerCase() : path
}

/** Stores a value for each folder until the application quits. Beyond `MAX_FOLDERS` the oldest entry is dropped. */
export class FolderMap<Value> {
  readonly #values = new Map<string, Value>()

  get(folder: string): Value | undefined {
    return this.#values.get(previewFolderKey(folder))
  }

  set(folder: string, value: Value): void {
    this.#values.set(previewFolderKey(folder), value)
    const [first] = this.#values.keys()
    if (this.#values.size > MAX_FOLDERS && first !== undefined) this.#values.delete(first)
  }

  all(): Value[] {
    return [...this.#values.values()]
  }
}
