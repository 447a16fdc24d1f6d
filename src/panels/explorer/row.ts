import { makeElement, makeIcon } from '../common/elements.ts'
import { t } from '../common/texts.ts'
import type { TreeRow } from './tree.ts'

let drawn = 0

/** The element of a row. `field` stands in place of the name while it is being changed. */
export function drawRow(row: TreeRow, field: HTMLElement | undefined): HTMLElement {
  const { entry, depth, expanded, selected, git, byAgent, place } = row
  const isFolder = entry.type === 'dir'
  const classes = ['row', selected && 'selected', entry.ignored && 'ignored', !isFolder && git && `git-${git}`]
  return makeElement(
    'div',
    {
      // The tree names its current row by this.
      id: `row-${++drawn}`,
      class: classes.filter(Boolean).join(' '),
      role: 'treeitem',
      title: entry.path,
      'data-path': entry.path,
      'aria-level': depth + 1,
      'aria-posinset': place[0],
      'aria-setsize': place[1],
      'aria-expanded': isFolder ? String(expanded) : undefined,
      'aria-selected': String(selected),
      style: `--depth: ${depth}`,
    },
    isFolder ? makeIcon('chevron', 'chevron') : makeElement('i', { class: 'twisty' }),
    makeIcon(isFolder ? (expanded ? 'folderOpen' : 'folder') : 'file'),
    field ?? makeElement('span', { class: 'name', text: entry.name }),
    entry.link && makeIcon('link', 'link'),
    byAgent && agentMark(isFolder),
    git !== '' && gitBadge(git, isFolder),
  )
}

function agentMark(isFolder: boolean): HTMLElement {
  const text = !isFolder && makeElement('span', { text: t('explorer.kivoBadge') })
  return makeElement('span', { class: 'kivo-mark', title: t('explorer.agentChanged') }, makeIcon('kivo'), text)
}

function gitBadge(letter: string, isFolder: boolean): HTMLElement {
  if (isFolder) return makeElement('span', { class: 'badge M', text: letter })
  return makeElement('span', { class: `badge ${letter}`, title: t(`git.status.${letter}`), text: letter })
}
