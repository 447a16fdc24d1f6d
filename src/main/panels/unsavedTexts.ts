import { type JsonRecord, recordOf } from '../../shared/core/json.ts'
import { PanelError } from '../../shared/panels/contract.ts'
import { renamedPaths } from '../../shared/panels/tabs.ts'
import { folderKey, type PanelView } from './host.ts'

const MAX_TEXTS = 64 * 1024 * 1024

/** The unsaved texts of one editor. `heir` is the editor that got them after the first one was closed. */
interface Kept {
  readonly view: PanelView
  readonly dirty: JsonRecord
  readonly bases: JsonRecord
  heir?: PanelView
}

/**
 * Keeps the unsaved texts of the editors until the application quits. They are never written to the disk. Two editors
 * of the same folder each have their own texts, so that neither removes those of the other.
 */
export class UnsavedTexts {
  readonly #folders = new Map<string, readonly Kept[]>()

  /** Stores the unsaved texts from an editor's state, and returns the rest of that state. */
  keep(folder: string, view: PanelView, state: unknown): JsonRecord {
    const { dirty, bases, ...rest } = recordOf(state)
    const texts = recordOf(dirty)
    if (JSON.stringify([texts, bases]).length > MAX_TEXTS) throw new PanelError('État trop gros.')
    const others = this.#of(folder).filter((kept) => kept.view !== view && kept.heir !== view)
    const own = Object.keys(texts).length > 0 ? [{ view, dirty: texts, bases: recordOf(bases) }] : []
    this.#folders.set(folderKey(folder), [...others, ...own])
    return rest
  }

  /**
   * Returns the unsaved texts of closed editors for a new editor, those from its own page first. They stay stored until
   * the new editor reports its own texts. If two closed editors have a text of the same file, all texts of the second
   * one wait for the next editor.
   */
  handOver(folder: string, view: PanelView): { readonly dirty: JsonRecord; readonly bases: JsonRecord } {
    // An editor that got the texts a moment ago may not have reported them yet.
    const isFree = ({ heir }: Kept) => !heir || heir.closed || heir === view
    // The latest first: a closed editor may have sent its last words after the next one had begun.
    const left = this.#of(folder)
      .filter((kept) => kept.view.closed && isFree(kept))
      .reverse()
    const isOwn = (kept: Kept) => kept.view.owner === view.owner
    const taken = new Set<string>()
    const given = [...left.filter(isOwn), ...left.filter((kept) => !isOwn(kept))].filter(({ dirty }) => {
      const paths = Object.keys(dirty)
      if (paths.some((path) => taken.has(path))) return false
      for (const path of paths) taken.add(path)
      return true
    })
    for (const kept of given) kept.heir = view
    return {
      dirty: Object.assign({}, ...given.map(({ dirty }) => dirty)),
      bases: Object.assign({}, ...given.map(({ bases }) => bases)),
    }
  }

  /**
   * Moves the unsaved texts of a renamed file or folder to their new paths. This also works while no editor is open.
   */
  renamed(folder: string, from: string, to: string): void {
    const moved = this.#of(folder).map((kept) => {
      const paths = renamedPaths(Object.keys(kept.dirty), from, to)
      const move = (texts: JsonRecord) =>
        Object.fromEntries(Object.entries(texts).map(([path, text]) => [paths.get(path) ?? path, text]))
      return { ...kept, dirty: move(kept.dirty), bases: move(kept.bases) }
    })
    if (moved.length > 0) this.#folders.set(folderKey(folder), moved)
  }

  /** Moves the unsaved texts of a whole folder to its new place. */
  folderMoved(from: string, to: string): void {
    const moved = this.#of(from)
    if (moved.length === 0) return
    this.#folders.delete(folderKey(from))
    this.#folders.set(folderKey(to), [...this.#of(to), ...moved])
  }

  #of(folder: string): readonly Kept[] {
    return this.#folders.get(folderKey(folder)) ?? []
  }

  /**
   * Returns the paths of the files with unsaved text, in these folders or in all. With `owner`, only those that are
   * open in the editors of that page.
   */
  files(folders: Iterable<string> = this.#folders.keys(), owner?: number): string[] {
    const isOwn = ({ view, heir }: Kept) => owner === undefined || (heir ?? view).owner === owner
    const keys = new Set([...folders].map(folderKey))
    return [...keys].flatMap((key) => [
      ...new Set(
        this.#of(key)
          .filter(isOwn)
          .flatMap(({ dirty }) => Object.keys(dirty)),
      ),
    ])
  }
}
