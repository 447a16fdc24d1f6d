/*
 * Pairs each shortcut with a label and formats the pairs for one platform and language. The first
 * four follow the person's settings, while the others are fixed here and differ only by platform.
 */
import type { Settings } from '../../shared/core/settings.ts'
import { type Lang, NBSP } from '../../shared/texts/language.ts'
import { type MessageKey, t } from '../../shared/texts/messages.ts'
import { shortcutLabel } from '../../shared/texts/shortcutLabel.ts'

/** Returns the application's shortcuts with what they do, one per line. */
export function shortcutLines(settings: Settings, lang: Lang, platform: NodeJS.Platform): string[] {
  const isMac = platform === 'darwin'
  const ctrl = isMac ? 'Cmd' : 'Ctrl'
  // A shortcut set to null is switched off, so a text saying so takes the place of the keys.
  const everywhere = (keys: string | null) =>
    keys === null ? t(lang, 'shortcuts.off') : shortcutLabel(keys, lang, platform)
  // The zoom entry is put together from three keys: on Windows it reads “Ctrl+=, Ctrl+-, Ctrl+0”.
  // The F10 entry is left out on macOS, so the list is one line shorter there.
  const lines: readonly (readonly [MessageKey, string])[] = [
    ['shortcuts.quick', everywhere(settings.quickShortcut)],
    ['shortcuts.capture', everywhere(settings.captureShortcut)],
    ['shortcuts.clipboard', everywhere(settings.clipboardShortcut)],
    ['shortcuts.dictate', everywhere(settings.dictateShortcut)],
    ['shortcuts.newChat', shortcutLabel('CommandOrControl+Shift+O', lang, platform)],
    ['shortcuts.newWindow', `${ctrl}+N`],
    ['shortcuts.reload', isMac ? 'Cmd+R' : 'Ctrl+R, F5'],
    ['shortcuts.zoom', ['=', '-', '0'].map((key) => `${ctrl}+${key}`).join(', ')],
    ['shortcuts.fullscreen', isMac ? 'Ctrl+Cmd+F' : 'F11'],
    ['shortcuts.back', isMac ? 'Cmd+[, Cmd+]' : 'Alt+←, Alt+→'],
    ['shortcuts.closeWindow', `${ctrl}+W`],
    ...(isMac ? [] : [['shortcuts.menu', 'F10'] as const]),
  ]
  // French puts a space before the colon. It is a no-break space, so the colon can't wrap onto a
  // line of its own.
  const colon = lang === 'fr' ? `${NBSP}: ` : ': '
  return lines.map(([key, keys]) => t(lang, key) + colon + keys)
}
