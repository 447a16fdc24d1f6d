import type { ApprovalLabels } from '../../shared/approvals/kinds.ts'
import { fillText } from '../../shared/texts/language.ts'
import { inOrder } from '../common/page.ts'
import { foldEmptyLines } from './emptyLines.ts'

/** The parts of a question. Texts are inserted as text, so nothing that an agent or a page wrote becomes an element. */

/** The content of a question, without its buttons. */
export interface Question {
  heading: string
  /** One line that says what the question is about. */
  step?: string | readonly Node[]
  body: readonly Node[]
  /** A text that helps the person to decide. */
  help?: { text: string; warns?: true }
}

type Part = Node | string

/** Creates an element. Long lists are passed as one array, because a call can't have a hundred thousand arguments. */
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
 * Returns a text of any length as parts of limited length. If a text alternates between two scripts, the browser's time
 * to lay it out grows with the square of its length, and a megabyte would block the window for minutes. Each part
 * starts on a new line, so only very long texts are split.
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

/** Creates a warning with the paths that it is about. */
export const alarm = (text: string, paths: readonly string[]) =>
  make('div', 'warning', make('strong', '', text), list(paths.map(path)))

export function fold(title: string, open: boolean, ...parts: readonly Part[]): HTMLDetailsElement {
  const element = make('details', '', make('summary', '', title), ...parts)
  element.open = open
  return element
}

/** Returns the lines of a text as they are shown. */
export function shownLines(lines: readonly string[], labels: ApprovalLabels): string[] {
  return foldEmptyLines(lines, (n) => fillText(labels.emptyLines, { n }))
}

/** Returns a copy of a value in which all texts are as they are shown. */
export function withShownLines<Value>(value: Value, labels: ApprovalLabels): Value {
  const show = (each: unknown): unknown => {
    if (typeof each === 'string') return shownLines(each.split('\n'), labels).join('\n')
    if (Array.isArray(each)) return each.map(show)
    if (typeof each !== 'object' || each === null) return each
    return Object.fromEntries(Object.entries(each).map(([name, member]) => [name, show(member)]))
  }
  return show(value) as Value
}

/** Returns the label of a value, or undefined for an unknown value. */
export function labelOf(labels: ApprovalLabels, group: string, value: string): string | undefined {
  return (labels as Readonly<Record<string, string>>)[`${group}.${value}`]
}

/** Returns the warning that a text has hidden characters, and may not do what it seems to say. */
export const hiddenWarning = (labels: ApprovalLabels, hidden: boolean) => (hidden ? [warning(labels.hidden)] : [])

/** Returns the last entry of a shortened list, which says how many others there are. */
export function andMore(labels: ApprovalLabels, more: number): string[] {
  if (more <= 0) return []
  return [more === 1 ? labels.deleteMoreOne : fillText(labels.deleteMoreMany, { n: more })]
}
