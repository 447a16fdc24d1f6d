import { editor } from 'monaco-editor/editor'
import { makeElement, makeIcon } from '../common/elements.ts'
import { shortcutPrefix } from '../common/keys.ts'
import { t } from '../common/texts.ts'

/** Choosing "Ask" takes the keyboard from the editor for a moment; the button must still be there. */
const BLUR_MS = 120

/** Offers to ask the agent about what is selected, at the end of the selection. */
export function addAskButton(code: editor.IStandaloneCodeEditor, ask: () => void): void {
  const keys = `${shortcutPrefix()}L`
  const button = makeElement(
    'button',
    { type: 'button', class: 'btn small primary ask-kivo', title: `${t('editor.ask')} (${keys})`, onClick: ask },
    makeIcon('kivo'),
    makeElement('span', { text: t('editor.ask') }),
    makeElement('span', { class: 'keys', text: keys }),
  )
  button.addEventListener('mousedown', (event) => {
    event.preventDefault()
    event.stopPropagation()
  })
  // The editor gives what it places a form of its own.
  const place = makeElement('div', {}, button)
  const { BELOW, ABOVE } = editor.ContentWidgetPositionPreference
  const widget: editor.IContentWidget = {
    allowEditorOverflow: true,
    getId: () => 'kivo.ask',
    getDomNode: () => place,
    getPosition: () => {
      const selection = code.getSelection()
      if (!selection || selection.isEmpty() || !code.hasTextFocus() || !document.hasFocus()) return null
      return { position: selection.getEndPosition(), preference: [BELOW, ABOVE] }
    },
  }
  code.addContentWidget(widget)
  const update = () => code.layoutContentWidget(widget)
  code.onDidChangeCursorSelection(update)
  code.onDidFocusEditorText(update)
  code.onDidBlurEditorText(() => setTimeout(update, BLUR_MS))
  window.addEventListener('focus', update)
  window.addEventListener('blur', update)
}
