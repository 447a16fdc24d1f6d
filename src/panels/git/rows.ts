/*
 * Turns a repository's changes and commits into one flat list of rows, and draws a single row as
 * an element. `rowsOf` builds the list from the change groups, the collapsed sections and the
 * history, and gives each row a `key` and a `shows`. `drawRow` then picks the drawing function by
 * the row's `kind`. Buttons inside a row call back through `RowActions`, while a click on the row
 * itself is left to the caller, who can find the row by its `data-key`.
 */
import { visibleName } from '../../shared/approvals/visible.ts'
import type { GitChange, GitChanges, GitCommit } from '../../shared/panels/git.ts'
import { iconButton, makeElement, makeIcon } from '../common/elements.ts'
import type { IconName } from '../common/icons.ts'
import { t } from '../common/texts.ts'
import { baseName, dirName, relativeTime } from '../common/tools.ts'
import { allChanges, isOwnRepository } from './plan.ts'

export type Section = keyof GitChanges

/**
 * `key` names a row across redraws, so it must be unique in the list. `shows` sums up what can
 * change while the key stays the same, and the row's element is reused as long as it is equal.
 * Anything new that a drawing function displays must be fixed by the key or be added to `shows`.
 */
interface Base {
  readonly key: string
  readonly shows: string
}

export type GitRow =
  | (Base & {
      readonly kind: 'section'
      readonly section: Section | 'history'
      readonly open: boolean
      /**
       * Missing for the history, whose heading then has no count.
       */
      readonly n?: number
    })
  | (Base & { readonly kind: 'change'; readonly section: Section; readonly change: GitChange })
  | (Base & { readonly kind: 'commit'; readonly commit: GitCommit })
  | (Base & { readonly kind: 'note'; readonly text: string })

/**
 * Sections appear on the page in this order.
 */
const SECTIONS = ['conflicts', 'staged', 'unstaged'] as const
const TITLES = {
  conflicts: 'git.conflicts',
  staged: 'git.staged',
  unstaged: 'git.changes',
  history: 'git.history',
} as const

/**
 * Git marks an untracked file with "?".
 */
export const isNew = ({ status }: GitChange) => status === '?'

/** Returns all rows of a repository, from the first section to the last commit. */
export function rowsOf(
  groups: GitChanges,
  collapsed: ReadonlySet<Section>,
  history: readonly GitCommit[] | undefined,
): GitRow[] {
  const rows: GitRow[] = []
  for (const section of SECTIONS) {
    const changes = groups[section]
    if (changes.length === 0) continue
    const open = !collapsed.has(section)
    const n = changes.length
    rows.push({ kind: 'section', key: section, section, open, n, shows: `${open} ${n}` })
    if (!open) continue
    for (const change of changes) {
      const { path, status, orig = '' } = change
      // The section is part of the key because a file can be staged and then changed again:
      // `staged:a.ts` and `unstaged:a.ts` are two rows.
      rows.push({ kind: 'change', key: `${section}:${path}`, section, change, shows: `${status} ${orig}` })
    }
  }
  // A collapsed section still adds its heading, so the list is empty here only when all three
  // groups are.
  if (rows.length === 0) rows.push({ kind: 'note', key: 'clean', text: t('git.clean'), shows: '' })
  // An undefined history is a closed section. An empty array is an open one, and gets the note
  // below.
  rows.push({ kind: 'section', key: 'history', section: 'history', open: history !== undefined, shows: `${!history}` })
  if (history?.length === 0) rows.push({ kind: 'note', key: 'no-history', text: t('git.noHistory'), shows: '' })
  for (const commit of history ?? []) {
    // The sha fixes the content of a commit, so only its displayed age can change. With the age in
    // `shows`, the row is drawn again when that text does.
    rows.push({ kind: 'commit', key: `commit:${commit.sha}`, commit, shows: relativeTime(commit.time) })
  }
  return rows
}

/** The actions of the buttons in the rows. */
interface RowActions {
  /**
   * Asked for at the click, so it must return the current changes of the section.
   */
  changes(section: Section): readonly GitChange[]
  discard(changes: readonly GitChange[]): void
  stage(paths: readonly string[]): void
  unstage(paths: readonly string[]): void
  open(path: string): void
}

export function drawRow(row: GitRow, actions: RowActions): HTMLElement {
  if (row.kind === 'section') return drawSection(row, actions)
  if (row.kind === 'change') return drawChange(row, actions)
  if (row.kind === 'note') return makeElement('div', { class: 'row dim', text: row.text })
  const { subject, short, author, time } = row.commit
  return makeElement(
    'div',
    { class: 'row', role: 'button', tabindex: 0, title: `${short} · ${author}`, 'data-key': row.key },
    makeIcon('commit'),
    makeElement('span', { class: 'name grow', text: subject }),
    makeElement('span', { class: 'count', text: relativeTime(time) }),
  )
}

function buttons(...entries: readonly (readonly [IconName, string, () => void])[]): HTMLElement {
  return makeElement('span', { class: 'actions' }, ...entries.map(([icon, title, run]) => iconButton(icon, title, run)))
}

function drawSection(row: Extract<GitRow, { kind: 'section' }>, actions: RowActions): HTMLElement {
  const { section, open, n } = row
  const title = t(TITLES[section])
  // Read at the click, because the row's element is reused as long as the number of changes stays the same.
  const changes = () => (section === 'history' ? [] : actions.changes(section))
  const paths = () => changes().map(({ path }) => path)
  // Functions, so that only the buttons of the drawn section are created.
  const all = {
    history: () => buttons(),
    conflicts: () => buttons(),
    staged: () => buttons(['minus', t('git.unstageAll'), () => actions.unstage(paths())]),
    // Both buttons go through `allChanges`, so a path that ends in "/" is left out here. It can
    // still be staged from its own row.
    unstaged: () =>
      buttons(
        ['undo', t('git.discardAll'), () => actions.discard(allChanges(changes()))],
        ['plus', t('git.stageAll'), () => actions.stage(allChanges(changes()).map(({ path }) => path))],
      ),
  }
  return makeElement(
    'div',
    {
      class: 'row section',
      role: 'button',
      tabindex: 0,
      'data-key': row.key,
      'aria-expanded': String(open),
      'aria-label': n === undefined ? title : `${title}, ${n}`,
    },
    makeIcon('chevron', 'chevron'),
    makeElement('span', { class: 'name', text: title }),
    all[section](),
    n !== undefined && makeElement('span', { class: 'count', text: n }),
  )
}

function drawChange({ key, section, change }: Extract<GitRow, { kind: 'change' }>, actions: RowActions): HTMLElement {
  const { path, status, orig } = change
  // The letter selects the CSS class, the translated meaning and the badge. The section is tested
  // first, so a conflict shows "!" whatever its status is. Elsewhere "?" becomes "U", and a status
  // such as "M" stays as it is.
  const letter = section === 'conflicts' ? '!' : isNew(change) ? 'U' : status
  const meaning = t(`git.status.${letter}`)
  // Git reports a repository inside this one with a "/" at the end.
  const file = path.replace(/\/$/, '')
  const where = orig ? t('git.renamedFrom', { name: orig }) : visibleName(dirName(file))
  const whole = visibleName(path)
  const open = ['file', t('git.openFile'), () => actions.open(path)] as const
  // An array, so that spreading it below adds either one button or none.
  const opens = isOwnRepository(change) ? [] : [open]
  const own = {
    // Staging a conflicted file is how git is told that the conflict is resolved.
    conflicts: () => buttons(...opens, ['plus', t('git.markResolved'), () => actions.stage([path])]),
    staged: () => buttons(...opens, ['minus', t('git.unstage'), () => actions.unstage([path])]),
    unstaged: () =>
      buttons(
        ...opens,
        ...(change.submodule ? [] : [['undo', t('git.discard'), () => actions.discard([change])] as const]),
        ['plus', t('git.stage'), () => actions.stage([path])],
      ),
  }
  return makeElement(
    'div',
    {
      class: `row git-${letter}`,
      role: 'button',
      tabindex: 0,
      title: `${whole} · ${meaning}`,
      'aria-label': `${whole}, ${meaning}`,
      'data-key': key,
    },
    makeIcon('file'),
    makeElement('span', { class: 'name', text: visibleName(baseName(file)) }),
    makeElement('span', { class: 'dim', text: where }),
    own[section](),
    makeElement('span', { class: `badge ${letter === '!' ? 'conflict' : letter}`, title: meaning, text: letter }),
  )
}
