import type { Page } from './chromium/page.ts'

/** The editing commands for a page, with the names of Electron's menu roles and methods. */
export type EditCommand = 'undo' | 'redo' | 'cut' | 'copy' | 'paste' | 'pasteAndMatchStyle' | 'selectAll'

const COMMANDS: readonly string[] = ['undo', 'redo', 'cut', 'copy', 'paste', 'pasteAndMatchStyle', 'selectAll']

export function isEditCommand(name: string | undefined): name is EditCommand {
  return name !== undefined && COMMANDS.includes(name)
}

/** Runs an editing command. The protocol can send it only with a key, so this presses one that types nothing. */
export function edit(page: Page, command: EditCommand): void {
  page.tell('Input.dispatchKeyEvent', { type: 'rawKeyDown', key: 'Unidentified', commands: [command] })
  page.tell('Input.dispatchKeyEvent', { type: 'keyUp', key: 'Unidentified' })
}
