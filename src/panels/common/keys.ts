import type { PanelTextKey } from '../../shared/panels/strings.ts'

let platform: NodeJS.Platform = 'win32'

export function setPlatform(given: NodeJS.Platform): void {
  platform = given
}

export const isMac = () => platform === 'darwin'

/** Returns the modifier as the hint of a shortcut shows it before the key. */
export const shortcutPrefix = () => (isMac() ? '⌘' : 'Ctrl+')

export function primaryModifier({ metaKey, ctrlKey }: MouseEvent | KeyboardEvent): boolean {
  return isMac() ? metaKey : ctrlKey
}

/** Returns the text key for showing a file in the system's file manager. */
export function revealLabelKey(): PanelTextKey {
  if (isMac()) return 'explorer.revealMac'
  return platform === 'linux' ? 'explorer.revealLinux' : 'explorer.revealWin'
}
