/*
 * Turns search results into a flat list of file and match rows, draws those rows, and works out
 * which matches a replacement covers. `rowsOf` and `targetsOf` both identify a match by
 * `keyOfMatch`, so what is drawn as excluded is also what is left out of the replacement. The
 * functions keep no state: the caller owns the sets of collapsed and excluded keys and passes them
 * in each time.
 */
import { visibleName } from '../../shared/approvals/visible.ts'
import type { FileMatches, ReplaceFile, SearchMatch } from '../../shared/panels/search.ts'
import { iconButton, makeElement, makeIcon } from '../common/elements.ts'
import { t } from '../common/texts.ts'
import { baseName, dirName } from '../common/tools.ts'

export const keyOfMatch = (path: string, { line, col }: SearchMatch) => `${path}:${line}:${col}`

interface FileRow {
  readonly kind: 'file'
  readonly key: string
  readonly shows: string
  readonly file: FileMatches
  readonly open: boolean
}

interface MatchRow {
  readonly kind: 'match'
  readonly key: string
  readonly shows: string
  readonly path: string
  readonly match: SearchMatch
  /** True when the person excluded the match from the replacement. */
  readonly out: boolean
}

export type SearchRow = FileRow | MatchRow

export function rowsOf(
  files: readonly FileMatches[],
  collapsed: ReadonlySet<string>,
  excluded: ReadonlySet<string>,
  replaces: boolean,
): SearchRow[] {
  const rows: SearchRow[] = []
  for (const file of files) {
    const { path, matches } = file
    const open = !collapsed.has(path)
    // `replaces` belongs in `shows` because it decides whether the row has its two action buttons.
    rows.push({ kind: 'file', key: path, file, open, shows: `${open} ${matches.length} ${replaces}` })
    if (!open) continue
    for (const match of matches) {
      const key = keyOfMatch(path, match)
      const out = excluded.has(key)
      const { preview, replacement = '' } = match
      rows.push({ kind: 'match', key, path, match, out, shows: `${out} ${replaces} ${preview} ${replacement}` })
    }
  }
  return rows
}

/** Returns what will be replaced: all matches except the excluded ones. */
export function targetsOf(files: readonly FileMatches[], excluded: ReadonlySet<string>): ReplaceFile[] {
  // Collapsed files count too, since collapsing only hides rows. A file whose matches are all
  // excluded is dropped, so the length of the result is the number of files to change: with 3
  // matches in one file and a single, excluded match in another, one file with 3 targets remains.
  return files
    .map(({ path, matches }) => ({
      path,
      targets: matches
        .filter((match) => !excluded.has(keyOfMatch(path, match)))
        .map(({ line, col, text }) => ({ line, col, text })),
    }))
    .filter(({ targets }) => targets.length > 0)
}

interface RowActions {
  readonly replaces: boolean
  replaceIn(file: FileMatches): void
  dismiss(file: FileMatches): void
}

export function drawRow(row: SearchRow, actions: RowActions): HTMLElement {
  return row.kind === 'file' ? drawFile(row, actions) : drawMatch(row, actions.replaces)
}

/**
 * The two callbacks are taken out of their object here, so they must not depend on `this`.
 */
function drawFile({ key, file, open }: FileRow, { replaces, replaceIn, dismiss }: RowActions): HTMLElement {
  const { path, matches } = file
  return makeElement(
    'div',
    {
      class: 'row',
      role: 'button',
      tabindex: 0,
      title: visibleName(path),
      'data-key': key,
      'aria-expanded': String(open),
    },
    makeIcon('chevron', 'chevron'),
    makeIcon('file'),
    makeElement('span', { class: 'name', text: visibleName(baseName(path)) }),
    makeElement('span', { class: 'dim', text: visibleName(dirName(path)) }),
    replaces &&
      makeElement(
        'span',
        { class: 'actions' },
        iconButton('replace', t('search.replaceFile'), () => replaceIn(file)),
        iconButton('x', t('search.dismissFile'), () => dismiss(file)),
      ),
    makeElement('span', { class: 'count', text: matches.length }),
  )
}

function drawMatch({ key, path, match, out }: MatchRow, replaces: boolean): HTMLElement {
  const { preview, previewStart, length, line, replacement } = match
  // For the preview `let foo = 1` with `previewStart` 4 and `length` 3, this is `foo`. The text
  // before it is `let ` and the text after it is ` = 1`.
  const matched = preview.slice(previewStart, previewStart + length)
  // The test is for undefined, not for an empty text: replacing with nothing must still show the
  // match as deleted. An excluded match keeps its plain highlight, because it won't change.
  const shown =
    replaces && replacement !== undefined && !out
      ? [makeElement('del', { text: matched }), makeElement('ins', { text: replacement })]
      : [makeElement('mark', { text: matched })]
  const label = t('search.include')
  const tick = makeElement(
    'button',
    {
      type: 'button',
      class: 'tick',
      role: 'checkbox',
      'aria-checked': String(!out),
      'aria-label': label,
      title: label,
    },
    makeIcon('check'),
  )
  return makeElement(
    'div',
    {
      class: `row hit${out ? ' out' : ''}`,
      role: 'button',
      tabindex: 0,
      title: `${visibleName(path)}:${line}`,
      'data-key': key,
      style: '--depth: 1',
    },
    replaces && tick,
    makeElement(
      'span',
      { class: 'name' },
      makeElement(
        'span',
        { class: 'before' },
        makeElement('bdi', { dir: 'ltr', text: preview.slice(0, previewStart).trimStart() }),
      ),
      ...shown,
      makeElement('span', { text: preview.slice(previewStart + length) }),
    ),
  )
}
