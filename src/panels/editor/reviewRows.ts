import type { editor } from 'monaco-editor/editor'
import { whenReleased } from '../common/arming.ts'
import { makeElement, textButton } from '../common/elements.ts'
import { t } from '../common/texts.ts'

const ROW_PX = 32

/** The content of a hunk's row. Lines count from 1. */
interface HunkRow {
  readonly id: string
  /** The line above which the row is shown. */
  readonly line: number
  readonly isCurrent: boolean
  /** The first and the last line that the hunk adds. */
  readonly added: readonly number[] | undefined
  keep(): void
  revert(): void
}

interface Shown {
  readonly zone: string
  readonly widget: editor.IOverlayWidget
}

/**
 * Shows a row with buttons above each hunk, on the right side of a comparison. Each row is an overlay above an empty
 * zone that the editor reserves for it.
 */
export class HunkRows {
  readonly #editor: editor.IStandaloneCodeEditor
  readonly #current: editor.IEditorDecorationsCollection
  #rows: Shown[] = []
  #drawn: unknown

  constructor(diff: editor.IStandaloneDiffEditor) {
    this.#editor = diff.getModifiedEditor()
    this.#current = this.#editor.createDecorationsCollection()
    this.#editor.onDidLayoutChange(() => this.#fit())
  }

  draw(hunks: readonly HunkRow[]): void {
    whenReleased(() => {
      const model = this.#editor.getModel()
      const looks = JSON.stringify([model?.id, hunks])
      if (looks === this.#drawn) return
      this.#drawn = looks
      for (const { widget } of this.#rows) this.#editor.removeOverlayWidget(widget)
      this.#editor.changeViewZones((zones) => {
        for (const { zone } of this.#rows) zones.removeZone(zone)
        this.#rows = hunks.map((hunk, index) => {
          const widget = rowWidget(hunk, index, hunks.length)
          const zone = zones.addZone({
            afterLineNumber: hunk.line - 1,
            heightInPx: ROW_PX,
            domNode: makeElement('div'),
            // Called at every redraw, with a position far outside while the zone is not visible.
            onDomNodeTop: (top) => {
              widget.getDomNode().style.top = `${Math.round(top)}px`
            },
          })
          return { zone, widget }
        })
      })
      for (const { widget } of this.#rows) this.#editor.addOverlayWidget(widget)
      this.#mark(hunks.find(({ isCurrent }) => isCurrent)?.added)
      this.#fit()
    })
  }

  #mark([startLineNumber, endLineNumber]: readonly number[] = []): void {
    const range = startLineNumber && endLineNumber && { startLineNumber, startColumn: 1, endLineNumber, endColumn: 1 }
    const options = { isWholeLine: true, linesDecorationsClassName: 'hunk-current-gutter' }
    this.#current.set(range ? [{ range, options }] : [])
  }

  /** Makes the rows as wide as the text. */
  #fit(): void {
    const { contentLeft, contentWidth, verticalScrollbarWidth } = this.#editor.getLayoutInfo()
    for (const { widget } of this.#rows) {
      const { style } = widget.getDomNode()
      style.left = `${contentLeft}px`
      style.width = `${Math.max(0, contentWidth - verticalScrollbarWidth)}px`
    }
  }
}

function rowWidget({ isCurrent, keep, revert }: HunkRow, index: number, total: number): editor.IOverlayWidget {
  const button = (label: string, title: string, run: () => void, style: string) => {
    const element = textButton(label, run, style)
    element.title = title
    return element
  }
  const row = makeElement(
    'div',
    { class: isCurrent ? 'hunk-actions current' : 'hunk-actions' },
    makeElement('span', { text: t('editor.hunkLabel', { n: index + 1, total }) }),
    button(t('editor.hunkKeep'), t('editor.hunkKeepTitle'), keep, 'btn small primary'),
    button(t('editor.hunkRevert'), t('editor.hunkRevertTitle'), revert, 'btn small'),
  )
  // The editor must not handle the press as a click in the text.
  row.addEventListener('mousedown', (event) => event.stopPropagation())
  return { getId: () => `kivo.hunk.${index}`, getDomNode: () => row, getPosition: () => null }
}
