/*
 * Defines a light and a dark Monaco theme and tells which theme name fits the page at the moment.
 * Each theme starts as a table of colours, which `define` turns into Monaco's token rules and
 * editor colours. The panel's CSS variables are read while defining, and only for the theme that
 * is showing, so the themes must be defined again after the page switches or its colours change.
 * `currentTheme` only returns a name; it neither defines nor applies a theme.
 */
import { editor } from 'monaco-editor/editor'
import { probeColor } from '../common/theme.ts'

/**
 * The colours of one theme, before `define` adds the backgrounds and the rules for specific
 * tokens.
 */
interface Colors {
  /**
   * The built-in theme that supplies whatever the tables leave out.
   */
  readonly base: editor.BuiltinTheme
  /**
   * Colours by token name, written with a leading '#', which `define` cuts off.
   */
  readonly tokens: Readonly<Record<string, string>>
  /**
   * Colours by Monaco's own colour ids. The editor, minimap, gutter and sticky scroll backgrounds
   * don't belong here, because `define` sets them after these and would overwrite them.
   */
  readonly colors: Readonly<Record<string, string>>
  /** The background when the panel defines none. */
  readonly surface: string
  /**
   * The background of the cursor's line when the panel defines none, or while the theme is not
   * showing.
   */
  readonly line: string
}

/**
 * The last two of eight digits are the opacity: '#DFDFFF99' has 0x99 = 153 of 255, or 60 %. In
 * comparisons, inserted text (26, about 15 %) is stronger than an inserted line (12, about 7 %),
 * so the changed characters stand out within their line. The border of the cursor's line is fully
 * transparent, which leaves only its background.
 */
const LIGHT: Colors = {
  base: 'vs',
  tokens: {
    comment: '#6B6F90',
    keyword: '#3D3AFC',
    string: '#047857',
    number: '#A15F00',
    regexp: '#C4262D',
    type: '#6D4AE6',
    tag: '#3D3AFC',
    'attribute.name': '#6D4AE6',
    'attribute.value': '#047857',
    delimiter: '#545979',
    constant: '#A15F00',
  },
  surface: '#FAF9FC',
  line: '#F1F1F9',
  colors: {
    'editor.foreground': '#171B36',
    'editorLineNumber.foreground': '#A3A6C0',
    'editorLineNumber.activeForeground': '#545979',
    'editorCursor.foreground': '#3D3AFC',
    'editor.selectionBackground': '#DFDFFF',
    'editor.inactiveSelectionBackground': '#EEEEFF',
    'editor.selectionHighlightBackground': '#EEEEFF',
    'editor.wordHighlightBackground': '#EEEEFF',
    'editor.wordHighlightStrongBackground': '#EEEEFF',
    'editor.wordHighlightTextBackground': '#EEEEFF',
    'editor.findMatchBackground': '#C9C9FF',
    'editor.findMatchHighlightBackground': '#DFDFFF99',
    'editor.lineHighlightBorder': '#00000000',
    'editorIndentGuide.background1': '#E8E8F2',
    'editorIndentGuide.activeBackground1': '#D8D9EA',
    'editorWhitespace.foreground': '#D8D9EA',
    'editorWidget.background': '#FFFFFF',
    'editorSuggestWidget.background': '#FFFFFF',
    'editorHoverWidget.background': '#FFFFFF',
    'menu.background': '#FFFFFF',
    'editorWidget.border': '#D8D9EA',
    'editorHoverWidget.border': '#D8D9EA',
    'editorSuggestWidget.selectedBackground': '#EEEEFF',
    'editorSuggestWidget.focusHighlightForeground': '#3D3AFC',
    'quickInputList.focusBackground': '#EEEEFF',
    'quickInputList.focusForeground': '#171B36',
    'editor.rangeHighlightBackground': '#EEEEFF',
    'menu.selectionBackground': '#F1F1F9',
    'menu.selectionForeground': '#171B36',
    'input.background': '#FFFFFF',
    'input.border': '#D8D9EA',
    'inputOption.activeBackground': '#DFDFFF',
    focusBorder: '#6061FD',
    'inputOption.activeBorder': '#6061FD',
    'scrollbarSlider.background': '#00000029',
    'scrollbarSlider.hoverBackground': '#0000004D',
    'scrollbarSlider.activeBackground': '#0000004D',
    'diffEditor.insertedTextBackground': '#12935D26',
    'diffEditor.removedTextBackground': '#D63A4026',
    'diffEditor.insertedLineBackground': '#12935D12',
    'diffEditor.removedLineBackground': '#D63A4012',
    'diffEditor.diagonalFill': '#E8E8F2',
  },
}

/**
 * Has the same token names as `LIGHT`, which `PARTS` relies on for both themes. Selections and
 * matches are translucent shades of one colour here: 2A is about 16 %, 55 about 33 % and 88 about
 * 53 %. An id that is set only in `LIGHT`, such as 'editorSuggestWidget.focusHighlightForeground',
 * comes from 'vs-dark' here.
 */
const DARK: Colors = {
  base: 'vs-dark',
  tokens: {
    comment: '#7A81AE',
    keyword: '#B9BEFF',
    string: '#6EE7B0',
    number: '#F5B451',
    regexp: '#FF8A8E',
    type: '#C9B8FF',
    tag: '#B9BEFF',
    'attribute.name': '#C9B8FF',
    'attribute.value': '#6EE7B0',
    delimiter: '#B3B9DD',
    constant: '#F5B451',
  },
  surface: '#11142D',
  line: '#181C3B',
  colors: {
    'editor.foreground': '#F2F3FF',
    'editorLineNumber.foreground': '#4C5385',
    'editorLineNumber.activeForeground': '#B3B9DD',
    'editorCursor.foreground': '#B9BEFF',
    'editor.selectionBackground': '#6061FD55',
    'editor.inactiveSelectionBackground': '#6061FD2A',
    'editor.selectionHighlightBackground': '#6061FD2A',
    'editor.wordHighlightBackground': '#6061FD2A',
    'editor.wordHighlightStrongBackground': '#6061FD2A',
    'editor.wordHighlightTextBackground': '#6061FD2A',
    'editor.findMatchBackground': '#6061FD88',
    'editor.findMatchHighlightBackground': '#6061FD44',
    'editor.lineHighlightBorder': '#00000000',
    'editorIndentGuide.background1': '#B9BEFF17',
    'editorIndentGuide.activeBackground1': '#B9BEFF33',
    'editorWhitespace.foreground': '#B9BEFF26',
    'editorWidget.background': '#1A1E3F',
    'editorSuggestWidget.background': '#1A1E3F',
    'editorHoverWidget.background': '#1A1E3F',
    'menu.background': '#1A1E3F',
    'editorWidget.border': '#B9BEFF2B',
    'editorHoverWidget.border': '#B9BEFF2B',
    'editorSuggestWidget.selectedBackground': '#20254A',
    'quickInputList.focusBackground': '#20254A',
    'quickInputList.focusForeground': '#F2F3FF',
    'editor.rangeHighlightBackground': '#6061FD2A',
    'menu.selectionBackground': '#20254A',
    'menu.selectionForeground': '#F2F3FF',
    'input.background': '#181C3B',
    'input.border': '#B9BEFF2B',
    'inputOption.activeBackground': '#6061FD47',
    focusBorder: '#6061FD',
    'inputOption.activeBorder': '#6061FD',
    'scrollbarSlider.background': '#FFFFFF24',
    'scrollbarSlider.hoverBackground': '#FFFFFF42',
    'scrollbarSlider.activeBackground': '#FFFFFF42',
    'diffEditor.insertedTextBackground': '#3DD68C2E',
    'diffEditor.removedTextBackground': '#FF6B702E',
    'diffEditor.insertedLineBackground': '#3DD68C14',
    'diffEditor.removedLineBackground': '#FF6B7014',
    'diffEditor.diagonalFill': '#B9BEFF17',
  },
}

/** Maps the specific tokens that the component's own themes colour separately to the general tokens above. */
const PARTS: Readonly<Record<string, string>> = {
  'string.key.json': 'attribute.name',
  'string.value.json': 'string',
  'string.html': 'string',
  'string.sql': 'string',
  'string.yaml': 'string',
  'attribute.value.html': 'attribute.value',
  'attribute.value.xml': 'attribute.value',
  'attribute.value.number': 'number',
  'attribute.value.unit': 'number',
  'number.hex': 'number',
  'keyword.json': 'keyword',
  'keyword.flow': 'keyword',
  'delimiter.html': 'delimiter',
  'delimiter.xml': 'delimiter',
}

/**
 * Read from the page at each call, so the answer follows a switch of the theme.
 */
const isDark = () => document.documentElement.classList.contains('dark')

export function currentTheme(): string {
  // The component has its own themes for the system's contrast themes.
  if (matchMedia('(forced-colors: active)').matches) {
    // With forced colours, the system's scheme decides between dark and light, and the page's own
    // class is ignored.
    return matchMedia('(prefers-color-scheme: dark)').matches ? 'hc-black' : 'hc-light'
  }
  // These names must match the ones that `defineEditorThemes` registers.
  return isDark() ? 'kivo-dark' : 'kivo-light'
}

/** Defines both themes. The current one gets the panel's background. */
export function defineEditorThemes(): void {
  // The two flags are opposites, so exactly one theme takes its colours from the panel.
  define('kivo-light', LIGHT, !isDark())
  define('kivo-dark', DARK, isDark())
}

/**
 * Builds one theme from its table and registers it under the name. A theme defined earlier under
 * the same name is replaced.
 */
function define(name: string, { base, tokens, colors, surface, line }: Colors, isShown: boolean): void {
  // The CSS variables hold the values of the page's current theme. Reading them for the other
  // theme would give, for example, the light theme a dark background.
  const background = isShown ? probeColor('--panel-bg', surface) : surface
  // Token rules take colours without '#', so '#6B6F90' becomes '6B6F90', while the editor colours
  // keep it. With `inherit`, the base theme's rules for specific tokens stay in force and would
  // win over a general one, so each entry of `PARTS` gets its own rule: in the light theme,
  // 'number.hex' leads to 'number' and so to 'A15F00'. The backgrounds come after the spread table
  // so that they win over it.
  editor.defineTheme(name, {
    base,
    inherit: true,
    rules: [
      ...Object.entries(tokens).map(([token, color]) => ({
        token,
        foreground: color.slice(1),
        ...(token === 'comment' && { fontStyle: 'italic' }),
      })),
      ...Object.entries(PARTS).map(([token, whole]) => ({ token, foreground: tokens[whole]?.slice(1) ?? '' })),
    ],
    colors: {
      ...colors,
      'editor.background': background,
      'minimap.background': background,
      'editorGutter.background': background,
      'editorStickyScroll.background': background,
      'editor.lineHighlightBackground': isShown ? probeColor('--panel-hl', line) : line,
    },
  })
}
