import type { Page } from './chromium/page.ts'

/** What the editing entries of a menu do in a page, by the names that Electron gives to menu roles and methods. */
export type EditCommand = 'undo' | 'redo' | 'cut' | 'copy' | 'paste' | 'pasteAndMatchStyle' | 'selectAll'

const COMMANDS: readonly string[] = ['undo', 'redo', 'cut', 'copy', 'paste', 'pasteAndMatchStyle', 'selectAll']

export function isEditCommand(name: string | undefined): name is EditCommand {
  return name !== undefined && COMMANDS.includes(name)
}

/** The command rides on a key press that types nothing: the protocol has no other way. */
export function edit(page: Page, command: EditCommand): void {
  page.tell('Input.dispatchKeyEvent', { type: 'rawKeyDown', key: 'Unidentified', commands: [command] })
  page.tell('Input.dispatchKeyEvent', { type: 'keyUp', key: 'Unidentified' })
}
