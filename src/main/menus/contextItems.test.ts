/*
 * Checks which items `buildContextMenu` offers, without starting Electron. Each row changes a few
 * fields of `nothing` and `around`, and `menu` writes the result as one line, so that a row covers
 * the choice, order, grouping and state of the items together.
 */
import assert from 'node:assert/strict'
import { test } from 'node:test'
import { buildContextMenu, type ClickedPlace, type ContextSurroundings } from './contextItems.ts'

const SITE = 'https://chat.example'
/**
 * The edit flags are mixed on purpose, so that enabled and disabled items both occur. `canCopy` is
 * false, yet selected text outside a field must still offer `copy`.
 */
const nothing: ClickedPlace = {
  isEditable: false,
  selectionText: '',
  linkURL: '',
  mediaType: 'none',
  srcURL: '',
  misspelledWord: '',
  dictionarySuggestions: [],
  editFlags: { canUndo: true, canRedo: false, canCut: false, canCopy: false, canPaste: true, canSelectAll: true },
}
const around: ContextSurroundings = {
  lang: 'fr',
  allowedOrigins: [SITE],
  devtools: false,
  onCodePage: false,
}

/** Returns the menu's actions. Groups are separated by a bar, and disabled items are in parentheses. */
const menu = (place: Partial<ClickedPlace>, where: Partial<ContextSurroundings> = {}) =>
  buildContextMenu({ ...nothing, ...place }, { ...around, ...where })
    .map((group) => group.map(({ action, enabled }) => (enabled ? action : `(${action})`)).join(' '))
    .join(' | ')

test('a right click offers what can be done there, and nothing else', () => {
  // Follows from the flags in `nothing`: what they forbid is in parentheses.
  const editing = 'undo (redo) | (cut) (copy) paste paste-plain select-all'
  const text = { selectionText: ' du texte ' }
  for (const [place, where, items] of [
    [{}, {}, ''],
    [{}, { devtools: true }, 'inspect'],
    [text, {}, 'ask-kivo | copy'],
    [text, { onCodePage: true }, 'add-to-message ask-kivo | copy'],
    [{ ...text, isEditable: true }, { onCodePage: true }, `ask-kivo | ${editing}`],
    [{ isEditable: true, misspelledWord: 'kivoo' }, {}, `(suggestion) add-to-dictionary | ${editing}`],
    [{ linkURL: 'https://other.example/a' }, {}, 'open-link copy-link'],
    [{ linkURL: `${SITE}/c/1` }, {}, 'open-in-new-window copy-link'],
    [{ linkURL: `${SITE}/code/?local=f_1` }, {}, ''],
    [{ linkURL: 'javascript:alert(1)' }, {}, ''],
    [{ mediaType: 'image', srcURL: 'DATA:image/png;base64,' }, {}, 'copy-image save-image'],
    [{ mediaType: 'image', srcURL: 'file:///etc/passwd' }, {}, ''],
  ] as const) {
    // The row is the message, because the line number is the same for all rows.
    assert.equal(menu(place, where), items, JSON.stringify([place, where]))
  }
  const [[long] = []] = buildContextMenu({ ...nothing, selectionText: 'x'.repeat(30_000) }, around)
  assert.equal(long?.value.length, 20_000)
  const words = [...'abcdefg']
  // Of seven suggestions five remain, and the item for the dictionary follows directly.
  assert.match(menu({ isEditable: true, misspelledWord: 'x', dictionarySuggestions: words }), /^(suggestion ){5}add/)
})
