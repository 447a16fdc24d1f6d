import { OPEN_FOLDER_SWITCH } from '../../shared/app/openFolder.ts'
import { ATTACH_SWITCH } from '../../shared/core/attach.ts'
import { regLines, regString, regValueLine } from '../../shared/core/regExport.ts'
import type { Lang } from '../../shared/texts/language.ts'

/** The application's entries in the context menu of the Windows Explorer, as the person's registry holds them. */

const CLASSES = 'HKCU\\Software\\Classes'
export const EXPLORER_FOLDER_KEY = `${CLASSES}\\Directory\\shell\\KivoDesktop`
/** The key for the empty space in a folder's window. */
export const EXPLORER_BACKGROUND_KEY = `${CLASSES}\\Directory\\Background\\shell\\KivoDesktop`
export const EXPLORER_FILE_KEY = `${CLASSES}\\*\\shell\\KivoDesktop.Ask`
export const EXPLORER_MENU_KEYS = [EXPLORER_FOLDER_KEY, EXPLORER_BACKGROUND_KEY, EXPLORER_FILE_KEY] as const

const EXPLORER_MENU_LABEL = { fr: 'Ouvrir dans Kivo Desktop', en: 'Open in Kivo Desktop' } as const
const EXPLORER_FILE_LABEL = { fr: 'Demander à Kivo AI', en: 'Ask Kivo AI' } as const

/** The Explorer replaces `%V` with the folder's path, and `%1` with the file's. */
const explorerMenuCommand = (exe: string) => `"${exe}" ${OPEN_FOLDER_SWITCH} "%V"`
const explorerFileCommand = (exe: string) => `"${exe}" ${ATTACH_SWITCH} "%1"`

interface ExplorerValue {
  readonly key: string
  /** Empty for the key's default value. */
  readonly name: string
  readonly data: string
  /** Set for labels, which must match exactly. Paths match in any letter case. */
  readonly exact?: true
}

export function explorerMenuEntries(exe: string, lang: Lang): readonly ExplorerValue[] {
  const [label, fileLabel, icon] = [EXPLORER_MENU_LABEL[lang], EXPLORER_FILE_LABEL[lang], `${exe},0`]
  return [
    { key: EXPLORER_FOLDER_KEY, name: '', data: label, exact: true },
    { key: EXPLORER_FOLDER_KEY, name: 'Icon', data: icon },
    // Shown only when one folder is selected.
    { key: EXPLORER_FOLDER_KEY, name: 'MultiSelectModel', data: 'Single' },
    { key: `${EXPLORER_FOLDER_KEY}\\command`, name: '', data: explorerMenuCommand(exe) },
    { key: EXPLORER_BACKGROUND_KEY, name: '', data: label, exact: true },
    { key: EXPLORER_BACKGROUND_KEY, name: 'Icon', data: icon },
    { key: `${EXPLORER_BACKGROUND_KEY}\\command`, name: '', data: explorerMenuCommand(exe) },
    { key: EXPLORER_FILE_KEY, name: '', data: fileLabel, exact: true },
    { key: EXPLORER_FILE_KEY, name: 'Icon', data: icon },
    { key: `${EXPLORER_FILE_KEY}\\command`, name: '', data: explorerFileCommand(exe) },
  ]
}

// Arguments for `reg.exe`

export function explorerMenuWriteArgs(exe: string, lang: Lang): string[][] {
  return explorerMenuEntries(exe, lang).map(({ key, name, data }) => {
    return ['add', key, ...(name ? ['/v', name] : ['/ve']), '/t', 'REG_SZ', '/d', data, '/f']
  })
}

export const explorerMenuRemoveArgs = EXPLORER_MENU_KEYS.map((key) => ['delete', key, '/f'])

// What the registry holds

/** The text values of each key. Names are in lower case, and the default value has an empty name. */
type RegTree = ReadonlyMap<string, ReadonlyMap<string, string>>

/** Returns the same text for every spelling of a key. */
function regKeyOf(name: string): string {
  return name
    .trim()
    .replace(/^HKEY_CURRENT_USER(?=\\|$)/i, 'HKCU')
    .replace(/\\+$/, '')
    .toLowerCase()
}

export function parseRegTree(text: string): RegTree {
  const tree = new Map<string, Map<string, string>>()
  let values: Map<string, string> | undefined
  for (const line of regLines(text)) {
    const [, section] = /^\[(.*)\]\s*$/.exec(line) ?? []
    if (section !== undefined) {
      const key = regKeyOf(section)
      // A section that begins with "-" removes its key.
      values = section.startsWith('-') ? undefined : (tree.get(key) ?? new Map())
      if (values) tree.set(key, values)
      continue
    }
    const value = line.startsWith('@=') ? { name: '', data: line.slice(2).trim() } : regValueLine(line)
    const data = value && regString(value.data)
    if (value && data !== undefined) values?.set(value.name.toLowerCase(), data)
  }
  return tree
}

export function mergeRegTrees(texts: readonly (string | null | undefined)[]): RegTree {
  return new Map(texts.flatMap((text) => (text ? [...parseRegTree(text)] : [])))
}

/** `outdated` means that there are entries, but not all, or not for this executable and language. */
export type ExplorerMenuStatus = 'absent' | 'outdated' | 'current'

export function explorerMenuStatus(tree: RegTree, exe: string, lang: Lang): ExplorerMenuStatus {
  const keys = EXPLORER_MENU_KEYS.flatMap((key) => [key, `${key}\\command`])
  if (!keys.some((key) => tree.has(regKeyOf(key)))) return 'absent'
  const asWritten = explorerMenuEntries(exe, lang).every(({ key, name, data, exact }) => {
    const found = tree.get(regKeyOf(key))?.get(name.toLowerCase())
    return exact ? found === data : found?.toLowerCase() === data.toLowerCase()
  })
  return asWritten ? 'current' : 'outdated'
}

export function statusFrom(texts: readonly (string | null | undefined)[], exe: string, lang: Lang): ExplorerMenuStatus {
  return explorerMenuStatus(mergeRegTrees(texts), exe, lang)
}
