import type { editor } from 'monaco-editor/editor'
import type { EarlierVersion } from '../../shared/panels/operations.ts'
import { isEditable, renamedPath, type TabPlace, tabKey } from '../../shared/panels/tabs.ts'
import { panelBridge } from '../common/bridge.ts'
import { chooseDialog } from '../common/dialogs.ts'
import { t } from '../common/texts.ts'
import { errorText, showToast, withErrorToast } from '../common/toast.ts'
import { baseName, type Changes } from '../common/tools.ts'
import type { Editors } from './component.ts'
import { compareWithDisk, nameSides } from './diffs.ts'
import { markMissing, syncFromDisk } from './disk.ts'
import { baseOf, Documents, type EditorDocument, isDirty, markClean, replaceText } from './documents.ts'
import { withOwnLineEnds } from './merge.ts'

export interface EditorTab extends TabPlace {
  path: string
  /** The two sides of a comparison. `after` is usually the document's own model. */
  readonly before?: editor.ITextModel
  readonly after?: editor.ITextModel
  viewState?: editor.ICodeEditorViewState | editor.IDiffEditorViewState | null
}

/** The bar under the tabs that reports something special about the active tab. */
export interface EditorBar {
  readonly kind: 'info' | 'warn' | 'kivo'
  readonly text: string
  /** The text for narrow panels. */
  readonly short?: string
  readonly steps?: { readonly at: number; readonly total: number; previous(): void; next(): void }
  readonly actions: readonly { readonly label: string; readonly primary?: boolean; run(): void }[]
}

/** The callbacks with which the review of the agent's changes follows its tabs. */
interface ReviewHooks {
  /** Called when a comparison was created, before it is shown. */
  opened?(tab: EditorTab, before: Extract<EarlierVersion, { available: true }>): Promise<void>
  /** Called when the file can't be compared and its own tab is shown instead. */
  whole?(tab: TabPlace): void
  /** Called when another tab is shown or the same tab was redrawn. */
  shown?(): void
  changed?(changes: Changes): void
}

/** The parts of the page that show the workbench. The workbench calls them when they must be redrawn. */
export interface Surfaces {
  drawTabs(): void
  drawBar(): void
  drawStatus(): void
  /** Shows one of the two editors, or a message in their place. */
  show(what: 'code' | 'diff' | 'empty' | EditorDocument): void
  /** Called when the state for the next editor of this folder has changed. */
  keepSoon(): void
}

const docKey = (path: string) => `doc:${path}`

/** In a narrower panel, comparisons have one column, because each side would show only a few characters. */
const TWO_SIDES_FROM_PX = 600

/** The open documents and their tabs. */
export class Workbench {
  readonly editors: Editors
  readonly documents: Documents
  readonly review: ReviewHooks = {}
  agentPaths: ReadonlySet<string>
  readonly #surfaces: Surfaces
  readonly #tabs: EditorTab[] = []
  readonly #bars = new Map<string, EditorBar>()
  readonly #saves = new Map<EditorDocument, { readonly now: Promise<boolean>; next?: Promise<boolean> }>()
  /** The documents with an open question about their unsaved text. */
  readonly #asking = new Set<EditorDocument>()
  #active: EditorTab | undefined
  /** The number of the person's latest choice of a tab, and of the one that is shown. */
  #choices = 0
  #shownChoice = 0
  /** The layout that the person chose for comparisons. Undefined means that it depends on the width. */
  #inline: boolean | undefined

  constructor(editors: Editors, agentPaths: readonly string[], surfaces: Surfaces) {
    this.editors = editors
    this.agentPaths = new Set(agentPaths)
    this.#surfaces = surfaces
    this.documents = new Documents({
      onText: () => this.onDocumentState(),
      onRevived: ({ path }) => void syncFromDisk(this, path),
    })
    window.addEventListener('resize', () => this.#layOutSides())
  }

  /** True when comparisons are shown in one column. */
  get inline(): boolean {
    return this.#inline ?? innerWidth < TWO_SIDES_FROM_PX
  }

  get tabs(): readonly EditorTab[] {
    return this.#tabs
  }

  get active(): EditorTab | undefined {
    return this.#active
  }

  /** The editor that shows the active tab. For a comparison it is the right side. */
  get shownEditor(): editor.IStandaloneCodeEditor {
    const { code, diff } = this.editors
    return this.#active && this.#active.kind !== 'file' ? diff.getModifiedEditor() : code
  }

  findTab(place: TabPlace): EditorTab | undefined {
    const key = tabKey(place)
    return this.#tabs.find((tab) => tabKey(tab) === key)
  }

  // Bars

  /** The bar of the active tab. The bar of a document is shown only in its file tab. */
  get bar(): EditorBar | undefined {
    const tab = this.#active
    return tab && (this.#bars.get(tabKey(tab)) ?? (tab.kind === 'file' ? this.#bars.get(docKey(tab.path)) : undefined))
  }

  setTabBar(tab: TabPlace, bar: EditorBar | undefined): void {
    this.#setBar(tabKey(tab), bar)
  }

  setDocumentBar({ path }: EditorDocument, bar?: EditorBar): void {
    this.#setBar(docKey(path), bar)
  }

  /** Returns true while a bar warns the person that the file on the disk is not what they may expect. */
  hasWarning({ path }: EditorDocument): boolean {
    return this.#bars.get(docKey(path))?.kind === 'warn'
  }

  #setBar(key: string, bar: EditorBar | undefined): void {
    if (bar) this.#bars.set(key, bar)
    else this.#bars.delete(key)
    this.#surfaces.drawBar()
  }

  // Opening and showing

  async openFile(path: string, options: OpenOptions = {}): Promise<void> {
    const { line, create = false, focus = true, choice = this.newChoice() } = options
    let document: EditorDocument
    try {
      document = await this.documents.ensure(path, create)
    } catch (error) {
      showToast(errorText(error) || t('editor.openFailed'), 'error')
      return
    }
    // The file may have been renamed during the read.
    const place = { kind: 'file', path: document.path } as const
    const tab = this.findTab(place) ?? this.insertTab(place)
    if (!this.showChosen(tab, choice, focus)) return
    if (line !== undefined && document.model) {
      const { code } = this.editors
      code.revealLineInCenter(line)
      code.setPosition({ lineNumber: line, column: 1 })
    }
  }

  /** Inserts a new tab after the active one. */
  insertTab<Tab extends EditorTab>(tab: Tab): Tab {
    const at = this.#active ? this.#tabs.indexOf(this.#active) + 1 : this.#tabs.length
    this.#tabs.splice(at, 0, tab)
    return tab
  }

  /** Must be called when the person chooses a file or comparison, before it is read. Returns the choice's number. */
  newChoice(): number {
    this.#choices += 1
    return this.#choices
  }

  /**
   * Shows a chosen tab after it was read. Returns false if a later choice is already shown: the person may be typing
   * there, so the tab stays in the background.
   */
  showChosen(tab: EditorTab, choice: number, focus = true): boolean {
    if (this.#active && choice < this.#shownChoice) {
      this.#surfaces.drawTabs()
      this.#surfaces.keepSoon()
      return false
    }
    this.#shownChoice = choice
    this.activateTab(tab, focus)
    return true
  }

  activateTab(tab: EditorTab | undefined, focus = true): void {
    this.#keepView()
    this.#active = tab
    this.#surfaces.drawTabs()
    this.#surfaces.drawBar()
    if (!tab) this.#surfaces.show('empty')
    else if (tab.kind === 'file') this.#showFile(tab, focus)
    else this.#showComparison(tab, focus)
    this.review.shown?.()
    this.#surfaces.drawStatus()
    this.#surfaces.keepSoon()
  }

  /** Saves the cursor and scroll position of the active tab. */
  #keepView(): void {
    const tab = this.#active
    const { code, diff } = this.editors
    if (tab) tab.viewState = tab.kind === 'file' ? code.saveViewState() : diff.saveViewState()
  }

  #showFile(tab: EditorTab, focus: boolean): void {
    const { code } = this.editors
    const document = this.documents.get(tab.path)
    if (!document?.model) {
      code.setModel(null)
      if (document) this.#surfaces.show(document)
      return
    }
    this.#surfaces.show('code')
    if (code.getModel() !== document.model) code.setModel(document.model)
    code.updateOptions({ readOnly: document.readOnly, readOnlyMessage: { value: readOnlyText(document) } })
    if (tab.viewState) code.restoreViewState(tab.viewState as editor.ICodeEditorViewState)
    code.layout()
    if (focus) this.focus()
  }

  #showComparison(tab: EditorTab, focus: boolean): void {
    const { before, after } = tab
    if (!before || !after) return
    const { diff } = this.editors
    const document = this.documents.get(tab.path)
    this.#surfaces.show('diff')
    const shown = diff.getModel()
    if (shown?.original !== before || shown.modified !== after) diff.setModel({ original: before, modified: after })
    const readOnly = !isEditable(tab) || !document?.model || document.readOnly
    diff.updateOptions({ readOnly, renderSideBySide: !this.inline })
    if (tab.viewState) diff.restoreViewState(tab.viewState as editor.IDiffEditorViewState)
    diff.layout()
    if (focus) this.focus()
  }

  /**
   * Focuses the active tab's editor if the panel has the focus. Otherwise the editor would not notice when the other
   * one gets the focus, and would receive the text that the person types there.
   */
  focus(): void {
    if (document.hasFocus()) this.shownEditor.focus()
  }

  /** Shows the active tab again if it shows this path, because its document has changed. */
  refresh(path: string): void {
    if (this.#active?.path === path) this.activateTab(this.#active, false)
  }

  toggleInline(): void {
    this.#inline = !this.inline
    this.#layOutSides()
  }

  #layOutSides(): void {
    this.editors.diff.updateOptions({ renderSideBySide: !this.inline })
    for (const tab of this.#tabs) if (tab.kind === 'disk') nameSides(this, tab)
    this.#surfaces.drawTabs()
  }

  step(by: number): void {
    if (!this.#active || this.#tabs.length < 2) return
    const next = this.#tabs.at((this.#tabs.indexOf(this.#active) + by) % this.#tabs.length)
    if (next) this.showChosen(next, this.newChoice())
  }

  // Closing

  /**
   * Closes a tab. Asks the person first if it is the last one in which an unsaved document can be saved. With `force`,
   * it doesn't ask but opens the document in a tab of its own.
   */
  async closeTab(tab: EditorTab, force = false): Promise<void> {
    const document = this.documents.get(tab.path)
    if (document && isDirty(document) && !this.#isEditableElsewhere(tab)) {
      if (force) this.#tabs.splice(this.#tabs.indexOf(tab) + 1, 0, { kind: 'file', path: tab.path })
      else if (!(await this.#mayForget(document))) return
    }
    if (this.#tabs.includes(tab)) this.#handOn(this.removeTab(tab), tab.path)
  }

  async closeTabs(tabs: readonly EditorTab[]): Promise<void> {
    for (const tab of tabs) if (this.#tabs.includes(tab)) await this.closeTab(tab)
  }

  #isEditableElsewhere(tab: EditorTab): boolean {
    return this.#tabs.some((other) => other !== tab && other.path === tab.path && isEditable(other))
  }

  async #mayForget(document: EditorDocument): Promise<boolean> {
    if (this.#asking.has(document)) return false
    this.#asking.add(document)
    const answer = await chooseDialog(
      t('editor.unsavedTitle'),
      t('editor.unsaved', { name: baseName(document.path) }),
      [
        { label: t('editor.dontSave'), value: 'forget' },
        { label: t('editor.save'), value: 'save', primary: true },
      ],
    )
    this.#asking.delete(document)
    // The person may have typed something during the save, which would be lost with the tab.
    if (answer === 'save') return (await this.#saveSeen(document.path)) && !isDirty(document)
    if (answer !== 'forget') return false
    if (document.model) replaceText(document.model, baseOf(document).text)
    markClean(document)
    // After an undo, the text may be older than the file on the disk, and a comparison may still show it.
    void syncFromDisk(this, document.path)
    return true
  }

  /** Removes a tab at once, and disposes the models that only it used. Returns its index if it was the active tab. */
  removeTab(tab: EditorTab): number | undefined {
    const at = this.#tabs.indexOf(tab)
    const wasActive = this.#active === tab
    // The component must release a model before it is disposed.
    if (wasActive && tab.kind !== 'file') this.editors.diff.setModel(null)
    if (wasActive) this.#active = undefined
    this.#tabs.splice(at, 1)
    this.#bars.delete(tabKey(tab))
    tab.before?.dispose()
    if (tab.after !== this.documents.get(tab.path)?.model) tab.after?.dispose()
    return wasActive ? at : undefined
  }

  /** Cleans up after a removed tab. If it was the active one, the tab that took its place is shown. */
  #handOn(at: number | undefined, path: string): void {
    this.#release(path)
    if (at !== undefined) this.activateTab(this.#tabs[at] ?? this.#tabs[at - 1])
    else this.#surfaces.drawTabs()
    this.#surfaces.keepSoon()
  }

  /** Cleans up after a comparison that could not be opened again. Unsaved text gets a tab of its own. */
  settle(at: number | undefined, path: string): void {
    const document = this.documents.get(path)
    const isSeen = this.#tabs.some((tab) => tab.path === path && isEditable(tab))
    if (document && isDirty(document) && !isSeen) this.#tabs.splice(at ?? this.#tabs.length, 0, { kind: 'file', path })
    this.#handOn(at, path)
  }

  /** Releases a document that no tab shows. */
  #release(path: string): void {
    if (this.#tabs.some((tab) => tab.path === path)) return
    this.#bars.delete(docKey(path))
    this.documents.release(path)
  }

  // Saving

  /** Saves the document of the active tab, if it can be edited there. */
  async saveActive(): Promise<void> {
    const tab = this.#active
    if (tab && isEditable(tab)) await this.#saveSeen(tab.path)
  }

  /** Saves a document. If it fails, the file's own tab is shown, because its bar explains the reason. */
  async #saveSeen(path: string): Promise<boolean> {
    const saved = await this.saveDocument(path)
    const document = this.documents.get(path)
    if (!saved && document && this.hasWarning(document) && this.#active?.kind !== 'file') await this.openFile(path)
    return saved
  }

  /** Runs one save at a time for each document. Text that is typed during a save is saved by another one afterwards. */
  saveDocument(path: string, force = false): Promise<boolean> {
    const document = this.documents.get(path)
    if (!document?.model) return Promise.resolve(false)
    const running = this.#saves.get(document)
    if (running) {
      running.next ??= running.now.then((saved) =>
        saved && isDirty(document) ? this.saveDocument(document.path) : saved,
      )
      return running.next
    }
    const now = this.#save(document, document.model, force).finally(() => this.#saves.delete(document))
    this.#saves.set(document, { now })
    return now
  }

  /** Resolves when no save of the document is in flight. */
  async saved(document: EditorDocument): Promise<void> {
    for (let save = this.#saves.get(document); save; save = this.#saves.get(document)) await save.now
  }

  async #save(document: EditorDocument, model: editor.ITextModel, force: boolean): Promise<boolean> {
    if (document.readOnly) {
      showToast(readOnlyText(document), 'error')
      return false
    }
    document.saves += 1
    const result = await withErrorToast(async () => {
      // Another program may have created the new file before this save.
      const isTaken = document.missing && !force && (await panelBridge.call('stamp', { path: document.path })) !== null
      if (isTaken) return { ok: false, conflict: 'changed' } as const
      const version = model.getAlternativeVersionId()
      const { path, encoding, missing } = document
      const { fingerprint, text: before } = baseOf(document)
      const text = withOwnLineEnds(before, model.getValue())
      // Without a known version, no file matches, so the host reports a conflict.
      const expected = missing ? null : (fingerprint ?? '')
      const reply = await panelBridge.call('write', { path, text, encoding, expected, force })
      return reply.ok ? { ...reply, text, version } : reply
    })
    if (!result) return false
    if (!result.ok) {
      this.#showSaveConflict(document, result.conflict)
      return false
    }
    document.versions.settle(result.version, result)
    document.savedVersion = result.version
    document.missing = false
    document.theirs = undefined
    this.setDocumentBar(document)
    this.onDocumentState()
    return true
  }

  #showSaveConflict(document: EditorDocument, conflict: 'deleted' | 'changed'): void {
    const isGone = conflict === 'deleted'
    document.missing = isGone
    this.setDocumentBar(document, {
      kind: 'warn',
      text: t(isGone ? 'editor.saveDeleted' : 'editor.saveConflict'),
      actions: [
        { label: t('editor.compare'), run: () => void compareWithDisk(this, document) },
        {
          label: t(isGone ? 'editor.recreate' : 'editor.overwrite'),
          primary: true,
          run: () => void this.saveDocument(document.path, true),
        },
      ],
    })
  }

  /** Must be called when a document's text or its version on the disk has changed. */
  onDocumentState(): void {
    this.#surfaces.drawTabs()
    this.#surfaces.keepSoon()
  }

  // Events from the application

  setAgentPaths(paths: readonly string[]): void {
    this.agentPaths = new Set(paths)
    this.#surfaces.drawTabs()
    this.review.changed?.({ paths: new Set(), all: true })
  }

  /** Applies the rename of a file or folder to the open documents and tabs. */
  rename(from: string, to: string): void {
    this.documents.renameComing(from, to)
    for (const document of this.documents.all) {
      const path = renamedPath(document.path, from, to)
      if (path !== document.path) this.#move(document, path)
    }
    if (!this.#active) this.activateTab(this.#tabs[0], false)
    this.#surfaces.drawTabs()
    this.#surfaces.drawBar()
    this.#surfaces.drawStatus()
    this.#surfaces.keepSoon()
  }

  #move(document: EditorDocument, path: string): void {
    const old = document.path
    const other = this.documents.get(path)
    // The renamed file replaces a deleted one. If only the deleted one has unsaved text, this text is merged into it.
    if (other && isDirty(other) && !isDirty(document)) {
      this.#drop(document)
      return
    }
    if (other && isDirty(other)) {
      this.#move(other, this.documents.freePath(path))
      markMissing(this, other)
    } else if (other) this.#drop(other)
    const bar = this.#bars.get(docKey(old))
    this.#bars.delete(docKey(old))
    if (bar) this.#bars.set(docKey(path), bar)
    this.documents.move(document, path)
    for (const tab of this.#tabs.filter((one) => one.path === old)) {
      const own = this.#bars.get(tabKey(tab))
      this.#bars.delete(tabKey(tab))
      tab.path = path
      if (own) this.#bars.set(tabKey(tab), own)
    }
  }

  #drop({ path }: EditorDocument): void {
    for (const tab of this.#tabs.filter((one) => one.path === path)) this.removeTab(tab)
    this.#bars.delete(docKey(path))
    this.documents.release(path)
  }
}

interface OpenOptions {
  readonly line?: number | undefined
  readonly create?: boolean | undefined
  readonly focus?: boolean
  /** The number of the person's choice, if it began before this call. */
  readonly choice?: number
}

/** Returns why a document can't be edited. */
const readOnlyText = ({ encoding }: EditorDocument) => t(encoding === 'latin1' ? 'editor.notUtf8' : 'editor.readOnly')
