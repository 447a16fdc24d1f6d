import type { PanelTextKey } from '../../shared/panels/strings.ts'

let platform: NodeJS.Platform = 'win32'

export function setPlatform(given: NodeJS.Platform): void {
  platform = given
}

export const isMac = () => platform === 'darwin'

/** Stands before a key in the hint of a shortcut. */
export const shortcutPrefix = () => (isMac() ? '⌘' : 'Ctrl+')

export function primaryModifier({ metaKey, ctrlKey }: MouseEvent | KeyboardEvent): boolean {
  return isMac() ? metaKey : ctrlKey
}

/** What showing a file in the system's own program is called. */
export function revealLabelKey(): PanelTextKey {
  if (isMac()) return 'explorer.revealMac'
  return platform === 'linux' ? 'explorer.revealLinux' : 'explorer.revealWin'
}
