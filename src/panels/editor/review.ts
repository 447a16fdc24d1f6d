import type { EarlierVersion, ShownHunk } from '../../shared/panels/operations.ts'
import type { TabPlace } from '../../shared/panels/tabs.ts'
import { panelBridge } from '../common/bridge.ts'
import { actConfirmed, armingTexts, CANCELLED } from '../common/confirmed.ts'
import { chooseDialog } from '../common/dialogs.ts'
import { t } from '../common/texts.ts'
import { showToast, withErrorToast } from '../common/toast.ts'
import { baseName, type Changes, gatherChanges } from '../common/tools.ts'
import { refreshSide } from './diffs.ts'
import { syncFromDisk } from './disk.ts'
import { baseOf, isDirty, markClean, replaceText } from './documents.ts'
import { HunkRows } from './reviewRows.ts'
import type { EditorBar, EditorTab, Workbench } from './workbench.ts'

const REFRESH_MS = 250

type Known = Extract<EarlierVersion, { available: true }>

interface TabReview {
  readonly note: 'created' | 'deleted' | ''
  hunks: readonly ShownHunk[]
  /** The fingerprint of the file for which the hunks were computed. */
  stamp: string | null
  /** The index of the current hunk. */
  at: number
}

const NOTES = {
  created: ['editor.agentCreated', 'editor.agentCreatedShort'],
  deleted: ['editor.agentDeleted', 'editor.agentDeletedShort'],
  '': ['editor.agentBar', 'editor.agentBarShort'],
} as const

/** Returns the line of the current text above which a hunk's row is shown, counted from 1. */
function lineOf({ newStart, newCount }: ShownHunk): number {
  return Math.max(1, newCount > 0 ? newStart + 1 : newStart)
}

/** Lets the person review the agent's changes in a file, and keep or revert single hunks or the whole file. */
export class AgentReview {
  readonly #bench: Workbench
  readonly #reviews = new WeakMap<EditorTab, TabReview>()
  readonly #rows: HunkRows

  constructor(bench: Workbench) {
    this.#bench = bench
    this.#rows = new HunkRows(bench.editors.diff)
    const refresh = gatherChanges((changes) => void this.#refresh(changes), REFRESH_MS)
    bench.review.opened = (tab, before) => this.#open(tab, before)
    bench.review.whole = (tab) => bench.setTabBar(tab, this.#barOf(tab, '', []))
    bench.review.shown = () => this.#draw()
    bench.review.changed = ({ paths, all }) => refresh({ paths: [...paths], all })
  }

  async #open(tab: EditorTab, before: Known): Promise<void> {
    const document = this.#bench.documents.get(tab.path)
    const isGone = !document?.model || document.missing
    const note = before.exists ? (isGone ? 'deleted' : '') : 'created'
    this.#reviews.set(tab, { note, hunks: [], stamp: null, at: 0 })
    await this.#fetchHunks(tab)
    this.#drawBar(tab)
  }

  async #fetchHunks(tab: EditorTab): Promise<void> {
    const review = this.#reviews.get(tab)
    const reply = await withErrorToast(() => panelBridge.call('reviewHunks', { path: tab.path }))
    if (!review) return
    review.hunks = reply?.available ? reply.hunks : []
    review.stamp = reply?.available ? reply.stamp : null
    review.at = Math.max(0, Math.min(review.at, review.hunks.length - 1))
  }

  async #refresh({ paths, all }: Changes): Promise<void> {
    const tabs = this.#bench.tabs.filter(({ kind, path }) => kind === 'agent' && (all || paths.has(path)))
    if (tabs.length === 0) return
    await Promise.all(tabs.map((tab) => this.#load(tab, all)))
    this.#draw()
  }

  async #load(tab: EditorTab, withBase = false): Promise<void> {
    // With `withBase`, the baseline is read again, because kept changes have become a part of it.
    await Promise.all([this.#fetchHunks(tab), withBase && refreshSide(tab.before, tab.path, 'agent')])
    if (this.#bench.tabs.includes(tab)) this.#drawBar(tab)
  }

  // Drawing

  #drawBar(tab: EditorTab): void {
    const review = this.#reviews.get(tab)
    if (review) this.#bench.setTabBar(tab, this.#barOf(tab, review.note, review.hunks, review.at))
  }

  #barOf(tab: TabPlace, note: TabReview['note'], hunks: readonly ShownHunk[], at = 0): EditorBar {
    const [text, short] = NOTES[note]
    const step = (by: number) => () => this.#step(tab, by)
    return {
      kind: 'kivo',
      text: t(text),
      short: t(short),
      ...(hunks.length > 1 && { steps: { at, total: hunks.length, previous: step(-1), next: step(1) } }),
      actions: [
        { label: t('editor.keepFile'), primary: true, run: () => void this.#keepFile(tab) },
        { label: t('editor.revert'), run: () => void this.#revertFile(tab) },
      ],
    }
  }

  #draw(): void {
    const { active } = this.#bench
    const review = active && this.#reviews.get(active)
    if (!active || !review) {
      this.#rows.draw([])
      return
    }
    const { hunks, at } = review
    this.#rows.draw(
      hunks.map((hunk, index) => ({
        id: hunk.id,
        line: lineOf(hunk),
        isCurrent: index === at,
        added: hunk.newCount > 0 ? [hunk.newStart + 1, hunk.newStart + hunk.newCount] : undefined,
        keep: () => void this.#keepHunk(active, hunk.id),
        revert: () => void this.#revertHunk(active, hunk.id),
      })),
    )
  }

  #step(place: TabPlace, by: number): void {
    const tab = this.#bench.findTab(place)
    const review = tab && this.#reviews.get(tab)
    if (!review || review.hunks.length === 0) return
    review.at = (review.at + by + review.hunks.length) % review.hunks.length
    const hunk = review.hunks[review.at]
    if (hunk) this.#bench.editors.diff.getModifiedEditor().revealLineInCenter(lineOf(hunk))
    this.#drawBar(tab)
    this.#draw()
  }

  /** Asks the person for consent when a revert would also delete text that they wrote. */
  async #mayAbandon(place: TabPlace): Promise<boolean> {
    const tab = this.#bench.findTab(place)
    const document = this.#bench.documents.get(place.path)
    if (!tab || !document) return true
    // A file that Kivo created goes to the trash as a whole, with what the person has saved in it. But it stays as soon as
    // the earlier version has lines of theirs.
    let isTheirsToo = document.saves > 0 && this.#reviews.get(tab)?.note === 'created'
    if (isTheirsToo) {
      const before = await panelBridge.call('baseline', { path: place.path, source: 'agent' }).catch(() => undefined)
      isTheirsToo = !(before?.available && before.exists)
    }
    if (!isDirty(document) && !isTheirsToo) return true
    const choice = { label: t('editor.revertButton'), value: 'revert', primary: true }
    const name = baseName(place.path)
    const text = t(isDirty(document) ? 'editor.revertDirty' : 'explorer.trashFile', { name })
    return (await chooseDialog(t('editor.revertTitle'), text, [choice], t('common.keep'))) === 'revert'
  }

  // One hunk

  /**
   * Makes a hunk the current one and returns the request for it. Returns undefined while the file has unsaved text. If
   * the hunk has disappeared since its row was drawn, the application refuses the request.
   */
  #choose(tab: EditorTab, id: string) {
    const review = this.#reviews.get(tab)
    if (!review) return undefined
    const document = this.#bench.documents.get(tab.path)
    if (document && isDirty(document)) {
      showToast(t('editor.hunkSaveFirst'), 'error')
      return undefined
    }
    const at = review.hunks.findIndex((hunk) => hunk.id === id)
    if (at >= 0) review.at = at
    return { path: tab.path, id, stamp: review.stamp }
  }

  async #keepHunk(tab: EditorTab, id: string): Promise<void> {
    const choice = this.#choose(tab, id)
    if (!choice) return
    const reply = await withErrorToast(() => panelBridge.call('keepHunk', choice))
    if (!reply) return this.#reload(tab)
    const name = baseName(tab.path)
    await this.#after(tab, reply.remaining, reply.remaining > 0 ? t('editor.hunkKept') : t('editor.kept', { name }))
  }

  async #revertHunk(tab: EditorTab, id: string): Promise<void> {
    const choice = this.#choose(tab, id)
    if (!choice) return
    if (!(await this.#mayAbandon(tab))) return
    const texts = armingTexts(t('editor.revertHunkButton'))
    const reply = await withErrorToast(() => actConfirmed('revertHunk', choice, texts))
    if (reply === CANCELLED) return
    if (!reply) return this.#reload(tab)
    const name = baseName(tab.path)
    if (reply.deleted) await this.#onDeleted(tab)
    else {
      const message = reply.remaining > 0 ? t('editor.hunkReverted') : revertedText(name, reply.trashed)
      await this.#after(tab, reply.remaining, message)
    }
  }

  async #after(tab: EditorTab, remaining: number, message: string): Promise<void> {
    // Without `force`, because the person may have typed something during the request.
    await syncFromDisk(this.#bench, tab.path)
    if (remaining === 0) await this.#bench.closeTab(tab, true)
    else {
      await this.#load(tab, true)
      this.#draw()
    }
    showToast(message)
  }

  /** Shows the current state of the file after the application has refused a request. */
  async #reload(tab: EditorTab): Promise<void> {
    await syncFromDisk(this.#bench, tab.path)
    await this.#load(tab, true)
    this.#draw()
  }

  /** Closes the tabs of a file that the agent had created and that is now in the trash. */
  async #onDeleted({ path }: TabPlace): Promise<void> {
    for (const tab of this.#bench.tabs.filter((one) => one.path === path)) await this.#bench.closeTab(tab, true)
    showToast(t('editor.revertedDeleted', { name: baseName(path) }))
  }

  // The whole file

  /** Closes a finished comparison. A file stays open, only its bar about the agent disappears. */
  async #finish(tab: TabPlace): Promise<void> {
    const shown = this.#bench.findTab(tab)
    if (shown?.kind === 'agent') await this.#bench.closeTab(shown, true)
    else this.#bench.setTabBar(tab, undefined)
  }

  async #keepFile(tab: TabPlace): Promise<void> {
    const { path } = tab
    if ((await withErrorToast(() => panelBridge.call('keep', { path }))) === undefined) return
    await this.#finish(tab)
    showToast(t('editor.kept', { name: baseName(path) }))
  }

  async #revertFile(tab: TabPlace): Promise<void> {
    const { path } = tab
    const name = baseName(path)
    if (!(await this.#mayAbandon(tab))) return
    const edits = this.#bench.documents.get(path)?.edits
    const texts = armingTexts(t('editor.revertButton'))
    const reply = await withErrorToast(() => actConfirmed('revert', { path }, texts))
    if (!reply || reply === CANCELLED) return
    // The person has agreed to lose the unsaved text, but not what they typed during the request.
    const document = this.#bench.documents.get(path)
    if (document?.model && isDirty(document) && document.edits === edits) {
      replaceText(document.model, baseOf(document).text)
      markClean(document)
      this.#bench.setDocumentBar(document)
    }
    if (reply.deleted) return this.#onDeleted(tab)
    await syncFromDisk(this.#bench, path)
    await this.#finish(tab)
    showToast(revertedText(name, reply.trashed))
  }
}

/** Only a file that was there has left a version in the trash. */
function revertedText(name: string, trashed = false): string {
  return t(trashed ? 'editor.reverted' : 'editor.restored', { name })
}
