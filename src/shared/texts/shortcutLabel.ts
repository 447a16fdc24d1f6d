/*
 * Turns an accelerator string into the text shown to a person. The string is cut at each `+`, each
 * part is looked up in one table merged from the three kinds of names below (the same everywhere,
 * by platform, by language), and the parts are joined again in their order. A part that no table
 * knows, such as a letter, passes through unchanged. The lookup is case-sensitive.
 */
import type { Lang } from './language.ts'
import { t } from './messages.ts'

/**
 * Only names that differ from the accelerator's own word are listed: `Space` has no English entry
 * because it already reads as "Space".
 */
const NAMES: Readonly<Record<Lang, Readonly<Record<string, string>>>> = {
  fr: { Space: 'Espace', Shift: 'Maj', Enter: 'Entrée', Return: 'Entrée', Escape: 'Échap', Esc: 'Échap' },
  en: { Return: 'Enter', Escape: 'Esc' },
}
/**
 * `Plus` stands for the key itself, since `+` separates the parts: "Control+Plus" becomes
 * "Ctrl++".
 */
const EVERYWHERE: Readonly<Record<string, string>> = { Command: 'Cmd', Control: 'Ctrl', Plus: '+' }
const ON_MAC: Readonly<Record<string, string>> = {
  Alt: 'Option',
  CommandOrControl: 'Cmd',
  CmdOrCtrl: 'Cmd',
  Super: 'Cmd',
  Meta: 'Cmd',
}
/**
 * `Alt` has no entry here, so it keeps its name, while a Mac shows "Option".
 */
const ELSEWHERE: Readonly<Record<string, string>> = {
  CommandOrControl: 'Ctrl',
  CmdOrCtrl: 'Ctrl',
  Super: 'Win',
  Meta: 'Win',
}

/** Returns a shortcut with the names on the person's keyboard: "CommandOrControl+Space" becomes "Ctrl+Espace". */
export function shortcutLabel(accelerator: string | null | undefined, lang: Lang, platform: NodeJS.Platform): string {
  // No shortcut at all, an empty one and the word `off` all give the same text, before anything is
  // split.
  if (!accelerator || accelerator === 'off') return t(lang, 'settings.shortcutOff')
  // In the spread, a later table wins over an earlier one, so a name by language would replace one
  // by platform if both had the same key. A `Map` finds only these entries, while a lookup on a
  // plain object would also find inherited names such as `constructor`.
  const names = new Map(
    Object.entries({ ...EVERYWHERE, ...(platform === 'darwin' ? ON_MAC : ELSEWHERE), ...NAMES[lang] }),
  )
  return accelerator
    .split('+')
    .map((part) => names.get(part) ?? part)
    .join('+')
}
