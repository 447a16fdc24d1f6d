/*
 * Draws the two bars around the editor from the workbench's state. The message bar keeps the last
 * bar object and rebuilds its content only when it gets another one, while the status line is
 * rebuilt on each call. Both hide their element when there is nothing to report.
 */
import type { TextEncoding } from '../../shared/panels/text.ts'
import { whenReleased } from '../common/arming.ts'
import { iconButton, makeElement, makeIcon, textButton } from '../common/elements.ts'
import { t } from '../common/texts.ts'
import { languageName } from './component.ts'
import { placeText } from './tabBar.ts'
import type { EditorBar, Workbench } from './workbench.ts'

const ICONS = { warn: 'warning', kivo: 'kivo', info: 'check' } as const

/** The bar that reports something special about the active tab, with buttons for what the person can do about it. */
export class MessageBar {
  readonly element = makeElement('div', { class: 'message', role: 'status', hidden: true })
  #shown: EditorBar | undefined

  draw(bar: EditorBar | undefined): void {
    whenReleased(() => {
      // Compares by identity, so a changed message needs a new object; changing the fields of the
      // shown one draws nothing. The check runs inside the callback, so a delayed draw compares
      // with what is shown by then.
      if (bar === this.#shown) return
      this.#shown = bar
      this.element.hidden = !bar
      if (!bar) return
      const { kind, text, short, steps, actions } = bar
      // Replaces the whole class, which also drops the kind of the previous message.
      this.element.className = `message ${kind}`
      this.element.replaceChildren(
        makeIcon(ICONS[kind]),
        makeElement('p', { class: short && 'long', text }),
        ...(short ? [makeElement('p', { class: 'short', title: text, text: short })] : []),
        ...(steps ? [drawSteps(steps)] : []),
        makeElement(
          'div',
          { class: 'do' },
          ...actions.map(({ label, primary, run }) =>
            textButton(label, run, primary ? 'btn small primary' : 'btn small'),
          ),
        ),
      )
    })
  }
}

/**
 * `at` counts from zero, so the first of five steps reads as 1 of 5.
 */
function drawSteps({ at, total, previous, next }: NonNullable<EditorBar['steps']>): HTMLElement {
  return makeElement(
    'div',
    {},
    iconButton('up', t('editor.hunkPrev'), previous),
    makeElement('span', { class: 'count', text: t('editor.hunkOf', { n: at + 1, total }) }),
    iconButton('down', t('editor.hunkNext'), next),
  )
}

/**
 * Both byte orders of UTF-16 have the same label, so the status line doesn't tell them apart.
 */
const ENCODINGS: Readonly<Record<TextEncoding, string>> = {
  utf8: 'UTF-8',
  utf8bom: 'UTF-8 BOM',
  utf16le: 'UTF-16',
  utf16be: 'UTF-16',
  latin1: 'Windows-1252',
}

/** Draws the status line: the position in the active tab, and the properties of its file. */
export function drawStatus(element: HTMLElement, bench: Workbench): void {
  const { active, documents, shownEditor } = bench
  element.hidden = !active
  if (!active) return
  const document = documents.get(active.path)
  // A file tab without a loaded model gets null, so that the line doesn't describe whatever the
  // editor still holds. Null also leaves out the selection, position, language and line ending
  // below.
  const model = active.kind === 'file' && !document?.model ? null : shownEditor.getModel()
  const selection = model && shownEditor.getSelection()
  const position = model && shownEditor.getPosition()
  const lines = selection && !selection.isEmpty() ? selection.endLineNumber - selection.startLineNumber + 1 : 0
  const place = placeText(active.path)
  const less = (text: string) => makeElement('span', { class: 'less', text })
  element.replaceChildren(
    makeElement('span', { class: 'path', title: place, text: place }),
    ...(lines > 0 ? [less(t('editor.selection', { n: lines }))] : []),
    ...(position
      ? [makeElement('span', { text: t('editor.position', { line: position.lineNumber, col: position.column }) })]
      : []),
    ...(model ? [less(languageName(model.getLanguageId())), less(model.getEOL() === '\n' ? 'LF' : 'CRLF')] : []),
    ...(document?.model ? [less(ENCODINGS[document.encoding])] : []),
    ...(active.kind === 'file' && document?.model && document.readOnly
      ? [makeElement('span', { class: 'lock' }, makeIcon('lock'), t('editor.readOnly'))]
      : []),
  )
}
