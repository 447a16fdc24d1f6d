/*
 * Turns the look that the tree computed for one entry into a `treeitem` element. `drawRow` puts
 * the twisty, icon, name and marks side by side and leaves the agent and git marks to two helpers,
 * which share `spoken` for their accessible names. Nothing here reads the tree, so a row shows
 * just what its `RowLook` holds.
 */
import { visibleName } from '../../shared/approvals/visible.ts'
import { makeElement, makeIcon } from '../common/elements.ts'
import { t } from '../common/texts.ts'
import type { RowLook } from './tree.ts'

/**
 * Never reset, so drawing the same entry twice gives two ids, such as `row-1` and `row-2`.
 */
let drawn = 0

/** Creates the element of a row. `field` replaces the name while the person edits it. */
export function drawRow(look: RowLook, field: HTMLElement | undefined): HTMLElement {
  const { entry, depth, expanded, selected, git, byAgent, at, of } = look
  const isFolder = entry.type === 'dir'
  // A folder gets no `git-` class, because its "•" isn't a letter of git. False and empty parts
  // fall out in `filter(Boolean)`.
  const classes = ['row', selected && 'selected', entry.ignored && 'ignored', !isFolder && git && `git-${git}`]
  return makeElement(
    'div',
    {
      // The tree refers to its selected row by this id.
      id: `row-${++drawn}`,
      class: classes.filter(Boolean).join(' '),
      role: 'treeitem',
      title: visibleName(entry.path),
      'data-path': entry.path,
      'aria-level': depth + 1,
      'aria-posinset': at,
      'aria-setsize': of,
      'aria-expanded': isFolder ? String(expanded) : undefined,
      'aria-selected': String(selected),
      style: `--depth: ${depth}`,
    },
    isFolder ? makeIcon('chevron', 'chevron') : makeElement('i', { class: 'twisty' }),
    makeIcon(isFolder ? (expanded ? 'folderOpen' : 'folder') : 'file'),
    field ?? makeElement('span', { class: 'name', text: visibleName(entry.name) }),
    entry.link && makeIcon('link', 'link'),
    byAgent && agentMark(isFolder),
    git !== '' && gitBadge(git, isFolder),
  )
}

function agentMark(isFolder: boolean): HTMLElement {
  const text = !isFolder && makeElement('span', { text: t('explorer.kivoBadge') })
  const meaning = t('explorer.agentChanged')
  return makeElement('span', { class: 'kivo-mark', title: meaning, ...spoken(meaning) }, makeIcon('kivo'), text)
}

function gitBadge(letter: string, isFolder: boolean): HTMLElement {
  // The dot takes the class and the spoken text of "M", whatever kind of change the folder
  // contains.
  if (isFolder) return makeElement('span', { class: 'badge M', text: letter, ...spoken(t('git.status.M')) })
  const meaning = t(`git.status.${letter}`)
  return makeElement('span', {
    class: `badge ${letter === '!' ? 'conflict' : letter}`,
    title: meaning,
    text: letter,
    ...spoken(meaning),
  })
}

/** Makes a screen reader read the meaning of a mark in place of its letter or dot. */
function spoken(meaning: string) {
  return { role: 'img', 'aria-label': meaning }
}
