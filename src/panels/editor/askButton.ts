import { editor } from 'monaco-editor/editor'
import { makeElement, makeIcon } from '../common/elements.ts'
import { shortcutPrefix } from '../common/keys.ts'
import { t } from '../common/texts.ts'

/** How long the button stays after the editor has lost the focus, because a click on the button takes it away. */
const BLUR_MS = 120

/** Shows a button at the end of the selection, with which the person asks the agent about the selected text. */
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
  // The editor component changes the style of this element, so the button is inside it.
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
