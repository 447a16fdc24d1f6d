import { type JsonRecord, recordOf } from '../../shared/core/json.ts'
import { PanelError } from '../../shared/panels/contract.ts'
import { renamedPaths } from '../../shared/panels/tabs.ts'
import { folderKey, type PanelView } from './host.ts'

const MAX_TEXTS = 64 * 1024 * 1024

/** What one editor left, and the editor that took it over when that one was gone. */
interface Kept {
  readonly view: PanelView
  readonly dirty: JsonRecord
  readonly bases: JsonRecord
  heir?: PanelView
}

/**
 * What the person wrote in the editors and has not saved. It outlives its editor, and ends with the application: no unsaved
 * text reaches the disk. Two editors of one folder each have their own, so that neither makes the other's forgotten.
 */
export class UnsavedTexts {
  readonly #folders = new Map<string, readonly Kept[]>()

  /** Takes the texts out of what an editor wants kept, and answers the rest. */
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
   * Hands the texts of the editors that are gone to a new one, and those of its own window first. They stay until that one
   * says what it has. When two editors left a text of the same file, the second one waits for the next editor.
   */
  handOver(folder: string, view: PanelView): { readonly dirty: JsonRecord; readonly bases: JsonRecord } {
    const left = this.#of(folder).filter((kept) => kept.view.closed)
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

  /** A text belongs to its file under any name, also while no editor is open. */
  renamed(folder: string, from: string, to: string): void {
    const moved = this.#of(folder).map((kept) => {
      const paths = renamedPaths(Object.keys(kept.dirty), from, to)
      const move = (texts: JsonRecord) =>
        Object.fromEntries(Object.entries(texts).map(([path, text]) => [paths.get(path) ?? path, text]))
      return { ...kept, dirty: move(kept.dirty), bases: move(kept.bases) }
    })
    if (moved.length > 0) this.#folders.set(folderKey(folder), moved)
  }

  #of(folder: string): readonly Kept[] {
    return this.#folders.get(folderKey(folder)) ?? []
  }

  /** The paths of the files that are not saved, in these folders or in all; with a page, those of its editors. */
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
