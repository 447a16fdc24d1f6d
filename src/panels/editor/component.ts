import 'monaco-editor/features/register.all'
import 'monaco-editor/languages/definitions/register.all'
import 'monaco-editor/languages/features/css/register'
import 'monaco-editor/languages/features/html/register'
import { editor, languages } from 'monaco-editor/editor'
import { jsonDefaults } from 'monaco-editor/languages/features/json/register'
import { panelBridge } from '../common/bridge.ts'
import { onScreenReader } from '../common/screenReader.ts'
import { onThemeChange } from '../common/theme.ts'
import { withErrorToast } from '../common/toast.ts'
import { currentTheme, defineEditorThemes } from './themes.ts'
import { workerFor } from './workers.ts'

/** Sets up the editor component for the editor page. */

const FONT = "'JetBrains Mono', ui-monospace, 'SF Mono', Menlo, Consolas, monospace"
/** A narrower editor shows no minimap, because the code needs the room. */
const MINIMAP_FROM_PX = 560

function sharedOptions(): editor.IEditorOptions & editor.IGlobalEditorOptions {
  const moves = !matchMedia('(prefers-reduced-motion: reduce)').matches
  return {
    fontFamily: FONT,
    fontSize: 13,
    lineHeight: 21,
    fontLigatures: false,
    automaticLayout: true,
    minimap: { enabled: true, renderCharacters: false, maxColumn: 100, showSlider: 'mouseover' },
    scrollBeyondLastLine: false,
    smoothScrolling: moves,
    cursorBlinking: moves ? 'smooth' : 'solid',
    cursorSmoothCaretAnimation: moves ? 'on' : 'off',
    renderWhitespace: 'selection',
    bracketPairColorization: { enabled: true },
    guides: { indentation: true, bracketPairs: 'active' },
    stickyScroll: { enabled: true },
    padding: { top: 8, bottom: 8 },
    fixedOverflowWidgets: true,
    contextmenu: true,
    links: true,
    // Enter must only end the line. By default it would also accept a suggestion, for which Tab is enough.
    acceptSuggestionOnEnter: 'off',
    unicodeHighlight: { ambiguousCharacters: true, invisibleCharacters: true },
    scrollbar: {
      verticalScrollbarSize: 10,
      horizontalScrollbarSize: 10,
      verticalSliderSize: 6,
      horizontalSliderSize: 6,
      useShadows: false,
    },
    // By default, a file with such characters opens a dialog that offers to change the file.
    unusualLineTerminators: 'off',
  }
}

/** The clipboard for the editor component. Panel pages can't read the clipboard, so "Paste" in its menu needs this. */
const clipboard = {
  triggerPaste: () => undefined,
  readText: async () => (await withErrorToast(() => panelBridge.call('clipboardRead'))) ?? '',
  writeText: async (text: string) => {
    await withErrorToast(() => panelBridge.call('clipboardWrite', { text }))
  },
  readFindText: async () => '',
  writeFindText: async () => {},
  readResources: async () => [],
  writeResources: async () => {},
  hasResources: async () => false,
  readImage: async () => new Uint8Array(),
  clearInternalState: () => {},
}

export interface Editors {
  readonly code: editor.IStandaloneCodeEditor
  readonly diff: editor.IStandaloneDiffEditor
}

export async function createEditors(codeHost: HTMLElement, diffHost: HTMLElement): Promise<Editors> {
  Object.assign(globalThis, { MonacoEnvironment: { getWorker: (_: string, label: string) => workerFor(label) } })
  jsonDefaults.setDiagnosticsOptions({
    validate: true,
    allowComments: true,
    comments: 'ignore',
    schemas: [],
    enableSchemaRequest: false,
  })
  // The font must be loaded first, because the component measures the width of its characters.
  await document.fonts.load(`13px ${FONT}`).catch(() => [])

  // The component's own rules for Clojure take exponential time for a name with many dots, even inside Markdown.
  languages.registerTokensProviderFactory('clojure', { create: () => ({ tokenizer: { root: [] } }) })

  const options = sharedOptions()
  // This must be the first call to the component, because only the first one can replace its services.
  const code = editor.create(codeHost, { ...options, model: null }, { clipboardService: clipboard })
  defineEditorThemes()
  editor.setTheme(currentTheme())
  const diff = editor.createDiffEditor(diffHost, {
    ...options,
    originalEditable: false,
    renderSideBySide: true,
    // The component would show most comparisons in one column, because most panels are narrower than its limit.
    useInlineViewWhenSpaceIsLimited: false,
    enableSplitViewResizing: true,
    ignoreTrimWhitespace: false,
    renderMarginRevertIcon: true,
    renderOverviewRuler: true,
    hideUnchangedRegions: { enabled: true, contextLineCount: 3, minimumLineCount: 6 },
  })
  onThemeChange(() => {
    defineEditorThemes()
    editor.setTheme(currentTheme())
  })
  // The component can't detect a screen reader by itself.
  onScreenReader((on) => {
    for (const one of [code, diff]) one.updateOptions({ accessibilitySupport: on ? 'on' : 'auto' })
  })
  code.onDidLayoutChange(({ width }) => {
    const { minimap } = code.getRawOptions()
    const enabled = width >= MINIMAP_FROM_PX
    if (minimap?.enabled !== enabled) code.updateOptions({ minimap: { ...minimap, enabled } })
  })
  editor.registerLinkOpener({
    open: async (address) => {
      const url = address.toString(true)
      if (!/^https?:/i.test(url)) return false
      await withErrorToast(() => panelBridge.call('openExternal', { url }))
      return true
    },
  })
  styleShadowParts()
  return { code, diff }
}

/** Adds the class that the style sheet of the component's menus expects, because they are in shadow trees. */
function styleShadowParts(): void {
  const hosts = document.getElementsByClassName('shadow-root-host')
  const style = () => {
    for (const host of hosts) if (!host.classList.contains('monaco-editor')) host.classList.add('monaco-editor')
  }
  style()
  new MutationObserver(style).observe(document.body, { childList: true, subtree: true })
}

/** Returns the language of a file by its name or extension, or undefined for plain text. */
export function languageForPath(path: string): string | undefined {
  const name = path.slice(path.lastIndexOf('/') + 1).toLowerCase()
  const ending = name.includes('.') ? name.slice(name.lastIndexOf('.')) : undefined
  const lists = (names: readonly string[] | undefined, wanted: string | undefined) =>
    wanted !== undefined && names?.some((one) => one.toLowerCase() === wanted)
  return languages
    .getLanguages()
    .find(({ filenames, extensions }) => lists(filenames, name) || lists(extensions, ending))?.id
}

/** Returns the name of a language for the person. */
export function languageName(id: string): string {
  return languages.getLanguages().find((one) => one.id === id)?.aliases?.[0] ?? id
}

export function toggleWordWrap({ code, diff }: Editors): void {
  const wordWrap = code.getRawOptions().wordWrap === 'on' ? 'off' : 'on'
  code.updateOptions({ wordWrap })
  diff.updateOptions({ wordWrap, diffWordWrap: wordWrap })
}
