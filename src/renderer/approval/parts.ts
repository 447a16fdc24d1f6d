import type { ApprovalLabels } from '../../shared/approvals/kinds.ts'
import { fillText } from '../../shared/texts/language.ts'
import { inOrder } from '../common/page.ts'
import { foldEmptyLines } from './emptyLines.ts'

/** What questions are made of. Texts go in as text: nothing that an agent or a page wrote becomes an element. */

/** What is laid out of a question, beside its buttons. */
export interface Question {
  heading: string
  /** One line that says what it is about. */
  step?: string | readonly Node[]
  body: readonly Node[]
  /** What helps to decide. */
  help?: { text: string; warns?: true }
}

type Part = Node | string

/** What there can be any number of comes as a list: a call does not take a hundred thousand arguments. */
export function make<Tag extends keyof HTMLElementTagNameMap>(
  tag: Tag,
  className: string,
  ...parts: readonly (Part | readonly Part[])[]
): HTMLElementTagNameMap[Tag] {
  const element = document.createElement(tag)
  if (className) element.className = className
  for (const part of parts.flat()) element.append(part)
  return element
}

const MAX_WHOLE = 10_000
const CHUNK = /[\s\S]{1,1000}(?:\n|$)|[\s\S]{500,1000}(?<=\s)|[\s\S]{1000}/gu

/**
 * A text of any length. Where two writings alternate, a browser takes the square of the time for what stands in one piece:
 * a megabyte would hold the window for minutes. Each piece begins a line of its own, so only very long texts are cut.
 */
export function inChunks(text: string, lay: (chunk: string) => Part[] = (chunk) => [chunk]): Part[] {
  if (text.length <= MAX_WHOLE) return lay(text)
  return (text.match(CHUNK) ?? []).map((chunk) => make('span', 'chunk', lay(chunk)))
}

export const note = (text: string) => make('p', 'note', text)
export const warning = (text: string) => make('p', 'warning', text)
export const code = (text: string) => make('pre', 'code', inChunks(text, inOrder))
export const path = (text: string) => make('span', 'path', inChunks(text, inOrder))
export const list = (items: readonly Part[]) =>
  make(
    'ul',
    '',
    items.map((item) => make('li', '', item)),
  )
export const section = (title: string, ...parts: readonly Part[]) =>
  make('section', '', make('h2', '', title), ...parts)

/** Places that matter, with what is the matter. */
export const alarm = (text: string, paths: readonly string[]) =>
  make('div', 'warning', make('strong', '', text), list(paths.map(path)))

export function fold(title: string, open: boolean, ...parts: readonly Part[]): HTMLDetailsElement {
  const element = make('details', '', make('summary', '', title), ...parts)
  element.open = open
  return element
}

/** The lines of a text as they are drawn. */
export function shownLines(lines: readonly string[], labels: ApprovalLabels): string[] {
  return foldEmptyLines(lines, (n) => fillText(labels.emptyLines, { n }))
}

/** A record with all its texts as they are drawn. */
export function withShownLines<Value>(value: Value, labels: ApprovalLabels): Value {
  const show = (each: unknown): unknown => {
    if (typeof each === 'string') return shownLines(each.split('\n'), labels).join('\n')
    if (Array.isArray(each)) return each.map(show)
    if (typeof each !== 'object' || each === null) return each
    return Object.fromEntries(Object.entries(each).map(([name, member]) => [name, show(member)]))
  }
  return show(value) as Value
}

/** The label that belongs to a value, if that value is known. */
export function labelOf(labels: ApprovalLabels, group: string, value: string): string | undefined {
  return (labels as Readonly<Record<string, string>>)[`${group}.${value}`]
}

/** Goes first in every body: who reads on must know that the text may read otherwise than it acts. */
export const hiddenWarning = (labels: ApprovalLabels, hidden: boolean) => (hidden ? [warning(labels.hidden)] : [])

/** How a shortened list ends. */
export function andMore(labels: ApprovalLabels, more: number): string[] {
  if (more <= 0) return []
  return [more === 1 ? labels.deleteMoreOne : fillText(labels.deleteMoreMany, { n: more })]
}
