import { editor, Uri } from 'monaco-editor/editor'
import type { ReadResult } from '../../shared/panels/contract.ts'
import { freePath, renamedPath, renamedPaths } from '../../shared/panels/tabs.ts'
import type { TextEncoding } from '../../shared/panels/text.ts'
import { panelBridge } from '../common/bridge.ts'
import { t } from '../common/texts.ts'
import { languageForPath } from './component.ts'
import { type DiskVersion, DiskVersions } from './diskVersions.ts'
import { changedLines, lineEndOf } from './merge.ts'
import { type Unsaved, withCommon, withoutCommon } from './unsaved.ts'

/** An open file. There is one document for each path, even if several tabs show it. */
export interface EditorDocument {
  path: string
  /** Undefined for a file that can't be shown as text. */
  model: editor.ITextModel | undefined
  encoding: TextEncoding
  readOnly: boolean
  readonly versions: DiskVersions
  /** The file's real path in the project, if `path` leads through a link. */
  target: string | undefined
  /** The model's version that matches the file on the disk, or `NO_VERSION`. */
  savedVersion: number
  missing: boolean
  problem: Exclude<ReadResult['kind'], 'text'> | null
  size: number
  /** The number of started saves. If it changes during a read, the read may have returned the old content. */
  saves: number
  /** The number of changes to the text, without those that came from the disk. */
  edits: number
  /** The version on the disk that could not be merged, until the person has chosen a version. */
  theirs?: DiskVersion | undefined
}

export const NO_VERSION = -1

export type TextOnDisk = Extract<ReadResult, { kind: 'text' }>

/** Returns the version on the disk that the current text is based on. A save may replace only this version. */
export function baseOf({ model, versions }: EditorDocument): DiskVersion {
  return versions.at(model?.getAlternativeVersionId() ?? 0)
}

/** Applies a new version from the disk. `text` becomes the document's text and may include the person's changes. */
export function takeVersion(document: EditorDocument, version: DiskVersion, text: string): void {
  const { model, versions, edits } = document
  if (!model) return
  const before = replaceText(model, text)
  document.edits = edits
  if (model.getAlternativeVersionId() === before) versions.settle(before, version)
  else versions.merged(before, version)
  document.savedVersion = NO_VERSION
  document.theirs = undefined
}

/** Returns true when the text has unsaved changes. When the person undoes all of them, the document is clean again. */
export function isDirty({ model, savedVersion }: EditorDocument): boolean {
  return model !== undefined && model.getAlternativeVersionId() !== savedVersion
}

export function markClean(document: EditorDocument): void {
  document.savedVersion = document.model?.getAlternativeVersionId() ?? 0
}

const NO_FILE: DiskVersion = { text: '', fingerprint: null }

interface DocumentEvents {
  onText(document: EditorDocument): void
  /** Called when a document has got the unsaved text of an earlier editor. The file may have changed since then. */
  onRevived(document: EditorDocument): void
}

export class Documents {
  readonly #events: DocumentEvents
  readonly #all = new Map<string, EditorDocument>()
  /** The reads in flight. `path` changes when the file is renamed during the read. */
  readonly #loads = new Map<{ path: string }, Promise<EditorDocument>>()
  #models = 0
  /** The unsaved texts of earlier editors whose files are not open yet. */
  readonly left = new Map<string, Unsaved>()

  constructor(events: DocumentEvents) {
    this.#events = events
  }

  get all(): EditorDocument[] {
    return [...this.#all.values()]
  }

  /** Gives tests access to the documents by their paths. */
  get map(): ReadonlyMap<string, EditorDocument> {
    return this.#all
  }

  get(path: string): EditorDocument | undefined {
    return this.#all.get(path)
  }

  /** Returns the document of a path. Concurrent calls share one read. With `create`, the file need not exist. */
  async ensure(path: string, create = false): Promise<EditorDocument> {
    const known = this.#all.get(path)
    return known && !(create && known.problem === 'missing') ? known : this.reload(path, create)
  }

  /** Reads a file that is not open yet or could not be shown as text. */
  async reload(path: string, create = false): Promise<EditorDocument> {
    for (const [{ path: loaded }, document] of this.#loads) if (loaded === path) return document
    const load = { path }
    const document = this.#load(load, create).finally(() => this.#loads.delete(load))
    this.#loads.set(load, document)
    return document
  }

  async #load(load: { path: string }, create: boolean): Promise<EditorDocument> {
    const { path } = load
    const reply = await panelBridge.call('read', { path })
    if (path !== load.path) return this.#load(load, create)
    const known = this.#all.get(path)
    if (known?.model) return known
    const left = this.left.get(path)
    const document = left ? this.#revive(path, left) : this.#read(path, reply, create)
    this.#all.set(path, document)
    this.left.delete(path)
    if (left) this.#events.onRevived(document)
    return document
  }

  #read(path: string, reply: ReadResult, create: boolean): EditorDocument {
    const plain = newDocument(path, reply.kind === 'text' ? reply : NO_FILE)
    const { target } = reply
    if (reply.kind === 'text') {
      const { encoding, readOnly, size } = reply
      return this.#withModel({ ...plain, target, encoding, readOnly, size })
    }
    if (reply.kind === 'missing' && create) return this.#withModel({ ...plain, missing: true })
    const size = 'size' in reply ? reply.size : 0
    return { ...plain, target, readOnly: true, missing: reply.kind === 'missing', problem: reply.kind, size }
  }

  /** Restores a document as the earlier editor left it. The caller then compares it with the disk. */
  #revive(path: string, { text, base }: Unsaved): EditorDocument {
    const { fingerprint, encoding, missing } = base
    const plain = newDocument(path, { fingerprint, text: withCommon(base, text) })
    const document = this.#withModel({ ...plain, encoding, missing })
    if (document.model) replaceText(document.model, text)
    return document
  }

  #withModel(document: EditorDocument): EditorDocument {
    this.#models += 1
    const model = createModel(`file-${this.#models}`, document.path, baseOf(document).text)
    document.model = model
    markClean(document)
    let state = model.getAlternativeVersionId()
    model.onDidChangeContent(() => {
      // An undo or a redo restores an older id. Its event doesn't say so when it changed only the line breaks.
      if (model.getAlternativeVersionId() === model.getVersionId()) document.versions.edited(state)
      state = model.getAlternativeVersionId()
      document.edits += 1
      this.#events.onText(document)
    })
    return document
  }

  /** Applies a rename to the files that are still being read, and to the unsaved texts that are not open yet. */
  renameComing(from: string, to: string): void {
    for (const load of this.#loads.keys()) load.path = renamedPath(load.path, from, to)
    const left = [...this.left]
    const paths = renamedPaths([...this.left.keys()], from, to)
    this.left.clear()
    for (const [path, unsaved] of left) this.left.set(paths.get(path) ?? path, unsaved)
  }

  /** Returns a path for which there is no document, based on this one. */
  freePath(path: string): string {
    return freePath(path, (one) => this.#all.has(one) || this.left.has(one))
  }

  release(path: string): void {
    const document = this.#all.get(path)
    this.#all.delete(path)
    document?.model?.dispose()
  }

  move(document: EditorDocument, path: string): void {
    this.#all.delete(document.path)
    document.path = path
    this.#all.set(path, document)
    if (document.model) editor.setModelLanguage(document.model, languageForPath(path) ?? 'plaintext')
  }
}

function newDocument(path: string, version: DiskVersion): EditorDocument {
  const { text, fingerprint } = version
  return {
    path,
    model: undefined,
    encoding: 'utf8',
    readOnly: false,
    versions: new DiskVersions({ text, fingerprint }),
    target: undefined,
    savedVersion: 0,
    missing: false,
    problem: null,
    size: 0,
    saves: 0,
    edits: 0,
  }
}

function createModel(authority: string, path: string, text: string): editor.ITextModel {
  try {
    return editor.createModel(text, languageForPath(path), Uri.from({ scheme: 'kivo', authority, path: `/${path}` }))
  } catch {
    throw new Error(t('editor.openFailed'))
  }
}

/** Creates the model for a side of a comparison that belongs to no document. */
export function createSideModel(path: string, side: 'base' | 'index' | 'gone' | 'disk', text: string) {
  const random = Math.random().toString(36).slice(2, 8).padEnd(6, '0')
  return createModel(`${side}-${random}`, path, text)
}

/**
 * Replaces the text of a model in one step that can be undone, and its line breaks in another one. Changes only the lines
 * that differ, so that the cursor stays in its place while the person types. Returns the last state with the old text.
 */
export function replaceText(model: editor.ITextModel, text: string): number {
  const old = model.getLinesContent()
  const edits = changedLines(old, text.split(/\r\n|\r|\n/)).flatMap(({ start, end, lines }) => {
    // Each new line replaces one old line. If they were replaced together, the cursor could move to another line.
    const pairs = lines.slice(0, end - start).map((line, at) => editLine(start + at + 1, old[start + at] ?? '', line))
    const rest = start + pairs.length
    return rest === end && pairs.length === lines.length
      ? pairs
      : [...pairs, editLines(old, rest, end, lines.slice(pairs.length))]
  })
  model.pushStackElement()
  let before = model.getAlternativeVersionId()
  const lineEnd = lineEndOf(text)
  if (text.includes('\n') && model.getEOL() !== lineEnd) {
    model.pushEOL(lineEnd === '\n' ? editor.EndOfLineSequence.LF : editor.EndOfLineSequence.CRLF)
    // In a shared step, an undo would look for the changes in the wrong places and mix up both texts.
    model.pushStackElement()
  }
  if (edits.length > 0) {
    before = model.getAlternativeVersionId()
    model.pushEditOperations([], edits, () => null)
  }
  model.pushStackElement()
  return before
}

/** Replaces only the part of a line that differs, so that the cursor stays at its word. */
function editLine(number: number, old: string, line: string) {
  const { start, end } = withoutCommon(old, line)
  const [before, after] = [old.slice(0, start), old.slice(old.length - end)]
  // The editor component can't replace one half of a character, such as an emoji.
  if (!before.isWellFormed() || !after.isWellFormed()) return edit(number, 1, number, old.length + 1, line)
  return edit(number, start + 1, number, old.length - end + 1, line.slice(start, line.length - end))
}

/** Replaces the lines `start` to `end` (without `end`). */
function editLines(old: readonly string[], start: number, end: number, lines: readonly string[]) {
  // A whole line includes the line break after it. At the end of the text it includes the one before it.
  if (end < old.length) return edit(start + 1, 1, end + 1, 1, lines.map((line) => `${line}\n`).join(''))
  const last = old.at(-1)?.length ?? 0
  const before = old[start - 1]?.length ?? 0
  return edit(start, before + 1, old.length, last + 1, lines.map((line) => `\n${line}`).join(''))
}

function edit(startLineNumber: number, startColumn: number, endLineNumber: number, endColumn: number, text: string) {
  return { range: { startLineNumber, startColumn, endLineNumber, endColumn }, text, forceMoveMarkers: false }
}
