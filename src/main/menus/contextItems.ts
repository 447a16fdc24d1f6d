/*
 * Decides from the clicked place and its surroundings which items a context menu offers.
 * `buildContextMenu` asks one function for each kind of content, and each returns an empty list
 * when its kind doesn't apply. The groups keep a fixed order and the empty ones are removed at the
 * end. Nothing is carried out here: an item only names its action and holds the value for it, so
 * whoever shows the menu must handle each `ContextAction`.
 */
import { appPath, externalUrl, isAppUrl } from '../../shared/site/urls.ts'
import type { Lang } from '../../shared/texts/language.ts'
import { type MessageKey, t } from '../../shared/texts/messages.ts'

/** The items of the context menu in a page of the site. */

const MAX_SELECTION_TEXT = 20_000
const MAX_SUGGESTIONS = 5

/** The part of Electron's `ContextMenuParams` that decides which items are offered. */
export interface ClickedPlace {
  readonly isEditable: boolean
  readonly selectionText: string
  readonly linkURL: string
  readonly mediaType: string
  readonly srcURL: string
  readonly misspelledWord: string
  readonly dictionarySuggestions: readonly string[]
  readonly editFlags: {
    readonly canUndo: boolean
    readonly canRedo: boolean
    readonly canCut: boolean
    readonly canCopy: boolean
    readonly canPaste: boolean
    readonly canSelectAll: boolean
  }
}

export interface ContextSurroundings {
  readonly lang: Lang
  readonly allowedOrigins: readonly string[]
  readonly devtools: boolean
  readonly onCodePage: boolean
}

type ContextAction =
  | 'suggestion'
  | 'add-to-dictionary'
  | 'ask-kivo'
  | 'add-to-message'
  | 'open-link'
  | 'open-in-new-window'
  | 'copy-link'
  | 'copy-image'
  | 'save-image'
  | 'undo'
  | 'redo'
  | 'cut'
  | 'copy'
  | 'paste'
  | 'paste-plain'
  | 'select-all'
  | 'inspect'

export interface ContextItem {
  readonly action: ContextAction
  readonly label: string
  readonly enabled: boolean
  /** The text, word, address or path on which the action works. */
  readonly value: string
}

/** Whether the link leads to a local folder on the Code page. Such a link doesn't work in another window. */
function isCodeFolderLink(address: string, allowedOrigins: readonly string[]): boolean {
  // `URL.parse` returns null for an invalid address, where the constructor would throw.
  const url = URL.parse(address)
  return (
    url !== null &&
    isAppUrl(address, allowedOrigins) &&
    /^\/code\/?$/.test(url.pathname) &&
    url.searchParams.has('local')
  )
}

/** Returns the menu items in groups. An empty result means that no menu is shown. */
export function buildContextMenu(place: ClickedPlace, around: ContextSurroundings): ContextItem[][] {
  // Holds the language, so the functions below need only a message key. By default an item is
  // enabled and has an empty value.
  const item = (action: ContextAction, key: MessageKey, value = '', enabled = true): ContextItem => ({
    action,
    label: t(around.lang, key),
    enabled,
    value,
  })
  const groups = [selection(place, around, item), spelling(place, item), link(place, around, item), image(place, item)]
  // Editing can give two groups, so they are added one by one and get a separator between them.
  groups.push(...editing(place, item))
  if (around.devtools) groups.push([item('inspect', 'context.inspect')])
  return groups.filter((group) => group.length > 0)
}

type MakeItem = (action: ContextAction, key: MessageKey, value?: string, enabled?: boolean) => ContextItem

function selection(place: ClickedPlace, around: ContextSurroundings, item: MakeItem): ContextItem[] {
  // Trimmed before it is cut, so spaces at the start don't use up the limit. A selection of
  // nothing but spaces gives no items.
  const text = place.selectionText.trim().slice(0, MAX_SELECTION_TEXT)
  if (text === '') return []
  // Text inside an input field doesn't count as part of the conversation, even on the Code page.
  // The same condition chooses the label of `ask-kivo`.
  const inConversation = around.onCodePage && !place.isEditable
  return [
    ...(inConversation ? [item('add-to-message', 'context.addToMessage', text)] : []),
    item('ask-kivo', inConversation ? 'context.askInChat' : 'context.askKivo', text),
  ]
}

function spelling(place: ClickedPlace, item: MakeItem): ContextItem[] {
  const { isEditable, misspelledWord, dictionarySuggestions } = place
  if (!isEditable || misspelledWord === '') return []
  const words = dictionarySuggestions.slice(0, MAX_SUGGESTIONS)
  // Built without `item`, because the label is the suggested word itself and not a translated
  // message.
  const suggestions = words.map((word) => ({ action: 'suggestion' as const, label: word, enabled: true, value: word }))
  // Without suggestions a disabled item says so, and the word can still be added to the
  // dictionary.
  return [
    ...(suggestions.length > 0 ? suggestions : [item('suggestion', 'context.noSuggestion', '', false)]),
    item('add-to-dictionary', 'context.addToDictionary', misspelledWord),
  ]
}

function link({ linkURL }: ClickedPlace, { allowedOrigins }: ContextSurroundings, item: MakeItem): ContextItem[] {
  // An address that `externalUrl` doesn't accept gives no items at all, not even one for copying.
  const address = externalUrl(linkURL)
  if (!address || isCodeFolderLink(address, allowedOrigins)) return []
  const copy = item('copy-link', 'context.copyLink', address)
  if (!isAppUrl(address, allowedOrigins)) return [item('open-link', 'context.openLink', address), copy]
  // The link's own origin is used because several origins can be allowed. The item for a new
  // window therefore holds a path, while the item for copying holds the full address.
  const path = appPath(address, new URL(address).origin)
  return path === undefined ? [copy] : [item('open-in-new-window', 'context.openInNewWindow', path), copy]
}

function image({ mediaType, srcURL }: ClickedPlace, item: MakeItem): ContextItem[] {
  // The scheme is matched without regard to capitals, so `DATA:` passes. Others, such as `file:`,
  // get no items.
  if (mediaType !== 'image' || !/^(?:https?|data|blob):/i.test(srcURL)) return []
  // Only saving needs the address. The item for copying has an empty value.
  return [item('copy-image', 'context.copyImage'), item('save-image', 'context.saveImage', srcURL)]
}

function editing({ isEditable, selectionText, editFlags }: ClickedPlace, item: MakeItem): ContextItem[][] {
  // Outside a field the edit flags aren't used: selected text alone decides whether `copy` is
  // offered, and it is then enabled.
  if (!isEditable) return selectionText.trim() === '' ? [] : [[item('copy', 'menu.copy')]]
  const { canUndo, canRedo, canCut, canCopy, canPaste, canSelectAll } = editFlags
  // In a field the items are all listed, and the flags only disable them, so the menu keeps its
  // shape. Both ways of pasting depend on `canPaste`.
  return [
    [item('undo', 'menu.undo', '', canUndo), item('redo', 'menu.redo', '', canRedo)],
    [
      item('cut', 'menu.cut', '', canCut),
      item('copy', 'menu.copy', '', canCopy),
      item('paste', 'menu.paste', '', canPaste),
      item('paste-plain', 'menu.pasteAndMatchStyle', '', canPaste),
      item('select-all', 'menu.selectAll', '', canSelectAll),
    ],
  ]
}
