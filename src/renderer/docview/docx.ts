/*
 * Turns the bytes of a Word document into headings, list items, paragraphs and tables, which
 * `drawBlocks` can draw. The main text is unpacked and walked once as XML, and a handler collects
 * what it meets. Open paragraphs and tables are kept on two stacks, because either can be nested
 * in a cell or a text box. Text goes to the innermost open paragraph, and closing that paragraph
 * passes the text to the open cell or, outside of a cell, to the list of blocks. The result must
 * be read after the walk, when the blocks and flags are complete.
 */
import { readParts } from './archive.ts'
import { cut, DOC_LIMITS, type DocBlock, type DocModel, type Rows } from './model.ts'
import { type Attributes, walkXml, type XmlHandler } from './xml.ts'

const BODY = 'word/document.xml'
/**
 * With an indent of 18 pixels per level in `drawBlocks`, the deepest item is moved by 144 pixels.
 */
const MAX_LEVEL = 8
/**
 * The whole style must match: "Heading2" and "titre 3" do, "Heading10" doesn't.
 */
const HEADING = /^(?:heading|titre)\s*([1-9])$/i
const TITLE = /^title$/i
const CELL_GAP = ' · '
/** Elements that are skipped: the copy of new content for old programs, and what tracked changes replaced. */
const PASSED_OVER: ReadonlySet<string> = new Set(['mc:Fallback', 'w:del', 'w:moveFrom', 'w:pPrChange', 'w:tcPrChange'])
/** Elements that can't be shown, although they belong to the document's content. */
const LEFT_OUT: ReadonlySet<string> = new Set([
  ...['pic:pic', 'c:chart', 'dgm:relIds', 'v:imagedata'],
  ...['w:footnoteReference', 'w:endnoteReference'],
])
/** Stands for an equation, or for a letter that only a special font contains. */
const UNKNOWN = '\ufffd'

interface Paragraph {
  text: string
  style: string
  isItem: boolean
  level: number
}

/**
 * An empty string in `cell` is an open cell without text, and undefined means that no cell is
 * open. Checks must therefore compare with undefined.
 */
interface Table {
  readonly rows: string[][]
  row?: string[] | undefined
  cell?: string | undefined
  /** How many columns the current cell spans. */
  span: number
}

/** Reads the text of a Word document, without notes, headers and footers. */
export function readDocx(bytes: Uint8Array): DocModel {
  // `readParts` leaves out a part that is over the limits, so a text that is too large also ends
  // in the error below.
  const body = readParts(bytes, (name) => name === BODY, { left: DOC_LIMITS.unzipped }).get(BODY)
  if (body === undefined) throw new Error('The archive has no text of a Word document')
  const reader = new BodyReader()
  walkXml(body, reader)
  const { blocks, truncated, hasMore } = reader
  return { kind: 'blocks', blocks, truncated, hasMore }
}

class BodyReader implements XmlHandler {
  readonly blocks: DocBlock[] = []
  truncated = false
  hasMore = false
  /**
   * Counts the characters of the accepted blocks. Like the count of cells, it runs through the
   * whole document and isn't reset for a new table.
   */
  #length = 0
  #cells = 0
  /** The open paragraphs. A text box is inside the paragraph that it is attached to, and has paragraphs of its own. */
  readonly #paragraphs: Paragraph[] = []
  readonly #tables: Table[] = []
  #textDepth = 0
  #passedOver = 0
  /** True in the list of a paragraph's tab stops, whose elements have the same name as a tab in the text. */
  #inTabStops = false

  open(name: string, attributes: Attributes): void {
    // Counted before the return, so that a skipped element inside another one is counted too.
    // Otherwise the inner closing tag would end the skipping too early.
    if (PASSED_OVER.has(name)) this.#passedOver++
    if (this.#passedOver > 0) return
    if (LEFT_OUT.has(name)) this.hasMore = true
    if (name === 'w:p') this.#paragraphs.push({ text: '', style: '', isItem: false, level: 0 })
    else if (name === 'w:t') this.#textDepth++
    else if (name === 'w:tabs') this.#inTabStops = true
    else if (name === 'w:tbl') this.#tables.push({ rows: [], span: 1 })
    else if (name === 'w:tr') this.#inTable(openRow)
    else if (name === 'w:tc') this.#inTable(openCell)
    else if (name === 'w:gridSpan') this.#inTable((table) => widenCell(table, numberOf(attributes)))
    else if (name === 'w:gridBefore') this.#inTable(({ row }) => fill(row ?? [], numberOf(attributes)))
    else this.#inParagraph(name, attributes)
  }

  #inTable(change: (table: Table) => void): void {
    const table = this.#tables.at(-1)
    if (table) change(table)
  }

  #inParagraph(name: string, attributes: Attributes): void {
    const paragraph = this.#paragraphs.at(-1)
    if (!paragraph) return
    if (name === 'w:pStyle') paragraph.style = attributes.get('w:val') ?? ''
    else if (name === 'w:numPr') paragraph.isItem = true
    else if (name === 'w:ilvl') {
      paragraph.level = Math.min(MAX_LEVEL, Math.max(0, numberOf(attributes)))
    } else if ((name === 'w:tab' && !this.#inTabStops) || name === 'w:ptab') paragraph.text += '\t'
    else if (name === 'w:br' || name === 'w:cr') paragraph.text += '\n'
    else if (name === 'w:noBreakHyphen') paragraph.text += '\u2011'
    else if (name === 'w:sym' || name === 'm:oMath') {
      paragraph.text += UNKNOWN
      this.hasMore = true
    }
  }

  text(text: string): void {
    const paragraph = this.#paragraphs.at(-1)
    // Text outside of `w:t`, such as the line breaks between tags, is not part of the document's
    // text.
    if (paragraph && this.#textDepth > 0 && this.#passedOver === 0) paragraph.text += text
  }

  close(name: string): void {
    if (this.#passedOver > 0) {
      if (PASSED_OVER.has(name)) this.#passedOver--
    } else if (name === 'w:t') this.#textDepth = Math.max(0, this.#textDepth - 1)
    else if (name === 'w:tabs') this.#inTabStops = false
    else if (name === 'w:p') this.#endParagraph()
    else if (name === 'w:tc') this.#inTable(endCell)
    else if (name === 'w:tr') this.#inTable((table) => this.#endRow(table))
    else if (name === 'w:tbl') this.#endTable()
  }

  #endParagraph(): void {
    const paragraph = this.#paragraphs.pop()
    if (!paragraph) return
    const text = cut(paragraph.text.trimEnd(), DOC_LIMITS.blockText)
    const table = this.#tables.at(-1)
    // Paragraphs "a" and "b" in one cell become two lines. An empty first paragraph leaves no
    // blank line.
    if (table?.cell !== undefined) table.cell = table.cell === '' ? text : `${table.cell}\n${text}`
    else if (text.trim() !== '') this.#add(blockOf(paragraph, text), text.length)
  }

  #endRow(table: Table): void {
    if (!table.row) return
    // A row without cells counts as one, so that empty rows use up the limit too.
    this.#cells += Math.max(1, table.row.length)
    if (table.rows.length < DOC_LIMITS.rows && this.#cells <= DOC_LIMITS.cells) table.rows.push(table.row)
    else this.truncated = true
    table.row = undefined
  }

  #endTable(): void {
    // The table is popped first, so that the last one on the stack is now the table around it. A
    // nested table becomes text in that cell, for example "a · b" and "c · d" on two lines.
    const rows = this.#tables.pop()?.rows ?? []
    const around = this.#tables.at(-1)
    if (around?.cell !== undefined) around.cell += rows.map((row) => row.join(CELL_GAP)).join('\n')
    else if (rows.length > 0) this.#add({ type: 'table', rows }, lengthOf(rows))
  }

  #add(block: DocBlock, length: number): void {
    // The length is checked before the block is added, so the last accepted block may exceed the
    // total.
    if (this.blocks.length >= DOC_LIMITS.blocks || this.#length >= DOC_LIMITS.totalChars) {
      this.truncated = true
      return
    }
    this.blocks.push(block)
    this.#length += length
  }
}

function openRow(table: Table): void {
  table.row = []
}

function openCell(table: Table): void {
  table.cell = ''
  // Without this, the cell would inherit the span of the one before it.
  table.span = 1
}

function widenCell(table: Table, span: number): void {
  table.span = span
}

function numberOf(attributes: Attributes): number {
  // An absent or unreadable value gives 0, and "2.7" gives 2.
  return Math.trunc(Number(attributes.get('w:val'))) || 0
}

/** Adds empty cells, so that the next cell gets into its own column. */
function fill(row: string[], count: number): void {
  // The row's length also ends the loop, so a huge span in the file can't create more cells than
  // are shown.
  for (let left = count; left > 0 && row.length < DOC_LIMITS.cols; left--) row.push('')
}

function lengthOf(rows: Rows): number {
  return rows.reduce((sum, row) => row.reduce((all, { length }) => all + length, sum), 0)
}

function endCell(table: Table): void {
  const { row, cell, span } = table
  if (row && cell !== undefined && row.length < DOC_LIMITS.cols) {
    row.push(cut(cell, DOC_LIMITS.cell))
    // A cell that spans 3 columns is followed by 2 empty ones.
    fill(row, span - 1)
  }
  table.cell = undefined
}

function blockOf({ style, isItem, level }: Paragraph, text: string): DocBlock {
  // Without a match this is NaN, which counts as no heading. "Heading5" has rank 5 and is limited
  // to level 3. A heading style takes precedence over a list item.
  const rank = TITLE.test(style) ? 1 : Number(HEADING.exec(style)?.[1])
  if (rank) return { type: 'heading', level: Math.min(3, rank), text }
  return isItem ? { type: 'item', level, text } : { type: 'paragraph', text }
}
