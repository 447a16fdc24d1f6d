import { type Budget, readParts } from './archive.ts'
import { columnAt, moveFormula } from './formula.ts'
import { cut, DOC_LIMITS, type DocModel, type DocSheet, padRows } from './model.ts'
import { type Attributes, walkXml, type XmlHandler } from './xml.ts'

const WORKBOOK = 'xl/workbook.xml'
const RELATIONS = 'xl/_rels/workbook.xml.rels'
const STRINGS = 'xl/sharedStrings.xml'
const MAX_SHEET_NAME = 120
const REFERENCE = /^([a-z]{1,3})([0-9]+)$/i

/** The texts that a cell shows for false and true. */
export type Bools = readonly [no: string, yes: string]

/** Returns an element's name without the prefix that some programs write. */
const plain = (name: string) => name.slice(name.indexOf(':') + 1)

/** Returns the column of a cell such as `B7`, from 0, or −1 for an invalid reference. */
export function columnOf(reference: string): number {
  const letters = REFERENCE.exec(reference)?.[1]?.toUpperCase()
  return letters ? columnAt(letters) : -1
}

/** How many characters at the end of a reference are searched: a million digits would take very long. */
const MAX_DIGITS = 16

export function rowOf(reference: string): number {
  const digits = /[0-9]+$/.exec(reference.slice(-MAX_DIGITS))?.[0]
  return digits ? Number(digits) - 1 : -1
}

/**
 * Reads the cells of a workbook as they are stored: dates are numbers, and formulas have their last result. A formula
 * that was never calculated is shown itself.
 */
export function readXlsx(bytes: Uint8Array, bools: Bools = ['FAUX', 'VRAI']): DocModel {
  const budget: Budget = { left: DOC_LIMITS.unzipped }
  const parts = readParts(bytes, (name) => [WORKBOOK, RELATIONS, STRINGS].includes(name), budget)
  const workbook = parts.get(WORKBOOK)
  if (workbook === undefined) throw new Error('The archive has no workbook')
  const named = sheetsOf(workbook)
  const shown = named.slice(0, DOC_LIMITS.sheets)
  const targets = targetsOf(parts.get(RELATIONS) ?? '')
  const wanted = new Set(shown.map(({ id }) => targets.get(id)))
  const contents = readParts(bytes, (name) => wanted.has(name), budget)
  const strings = stringsOf(parts.get(STRINGS) ?? '')
  const uncalculated = isUncalculated(workbook)

  const sheets = shown.map(({ name, id }): DocSheet => {
    const content = contents.get(targets.get(id) ?? '')
    const reader = new SheetReader(strings, bools, uncalculated)
    if (content !== undefined) walkXml(content, reader)
    const truncated = content === undefined || reader.truncated
    return { name: cut(name, MAX_SHEET_NAME), rows: reader.finish(), truncated }
  })
  return { kind: 'sheets', sheets, truncated: named.length > shown.length || sheets.some((sheet) => sheet.truncated) }
}

const nothing = () => {}

function eachElement(xml: string, wanted: string, tell: (attributes: Attributes) => void): void {
  const open = (name: string, attributes: Attributes) => {
    if (plain(name) === wanted) tell(attributes)
  }
  walkXml(xml, { open, close: nothing, text: nothing })
}

function sheetsOf(workbook: string): { name: string; id: string }[] {
  const sheets: { name: string; id: string }[] = []
  eachElement(workbook, 'sheet', (attributes) => {
    const id = attributes.get('r:id') ?? [...attributes].find(([name]) => name.endsWith(':id'))?.[1]
    sheets.push({ name: attributes.get('name') ?? '', id: id ?? '' })
  })
  return sheets
}

/** Returns true when the file asks to be calculated. Many programs then store 0 as the result of every formula. */
function isUncalculated(workbook: string): boolean {
  let uncalculated = false
  eachElement(workbook, 'calcPr', (attributes) => {
    uncalculated = ['1', 'true'].includes(attributes.get('fullCalcOnLoad') ?? '')
  })
  return uncalculated
}

/** Returns the paths of the workbook's parts by their ids. */
function targetsOf(relations: string): Map<string, string> {
  const targets = new Map<string, string>()
  eachElement(relations, 'Relationship', (attributes) => {
    const id = attributes.get('Id')
    const target = attributes.get('Target')?.replaceAll('\\', '/')
    if (!id || !target) return
    targets.set(id, target.startsWith('/') ? target.slice(1) : `xl/${target}`.replaceAll('/./', '/'))
  })
  return targets
}

/** Returns the texts that cells refer to by their index. */
function stringsOf(xml: string): string[] {
  const strings: string[] = []
  let text = ''
  let inText = 0
  /** Above 0 inside a phonetic guide, which Japanese workbooks store beside a name. */
  let inPhonetic = 0
  walkXml(xml, {
    open(name) {
      const element = plain(name)
      if (element === 'si') text = ''
      else if (element === 't') inText++
      else if (element === 'rPh') inPhonetic++
    },
    text(part) {
      if (inText > 0 && inPhonetic === 0) text += part
    },
    close(name) {
      const element = plain(name)
      if (element === 'si') strings.push(cut(text, DOC_LIMITS.cell))
      else if (element === 't') inText--
      else if (element === 'rPh') inPhonetic--
    },
  })
  return strings
}

interface Cell {
  readonly row: number
  readonly column: number
  readonly type: string
  value: string
  inline: string
  formula: string
  /** The id of the formula that this cell shares with others. Only the first of them contains its text. */
  shared: string | undefined
  /** True for a cell that has only a format. */
  isBare: boolean
}

class SheetReader implements XmlHandler {
  truncated = false
  readonly #strings: readonly string[]
  readonly #bools: Bools
  readonly #uncalculated: boolean
  readonly #grid: string[][] = []
  readonly #sharedFormulas = new Map<string, Cell>()
  /** How many characters of shared formulas may still be adapted to other cells. */
  #sharedLeft: number = DOC_LIMITS.totalChars
  /** The index of the last row, and whether its cells have a position: the number in the file may be invalid. */
  #row = -1
  #placed = true
  #cell: Cell | undefined
  #inValue = false
  #inInline = false
  #inText = false
  #inFormula = false

  constructor(strings: readonly string[], bools: Bools, uncalculated: boolean) {
    this.#strings = strings
    this.#bools = bools
    this.#uncalculated = uncalculated
  }

  open(name: string, attributes: Attributes): void {
    const element = plain(name)
    if (this.#cell) this.#cell.isBare = false
    if (element === 'row') this.#openRow(attributes.get('r'))
    else if (element === 'c') this.#openCell(attributes)
    else if (element === 'v') this.#inValue = true
    else if (element === 'is') this.#inInline = true
    else if (element === 't') this.#inText = true
    else if (element === 'f') {
      this.#inFormula = true
      if (this.#cell && attributes.get('t') === 'shared') this.#cell.shared = attributes.get('si')
    }
  }

  #openRow(number: string | undefined): void {
    const row = number === undefined ? this.#row + 1 : Number(number) - 1
    this.#placed = Number.isInteger(row) && row >= 0
    this.#row = this.#placed ? row : this.#row + 1
  }

  #openCell(attributes: Attributes): void {
    const reference = attributes.get('r')
    const here = this.#placed ? this.#row : -1
    this.#cell = {
      row: reference === undefined ? here : rowOf(reference),
      column: reference === undefined ? (this.#grid[here]?.length ?? 0) : columnOf(reference),
      type: attributes.get('t') ?? 'n',
      value: '',
      inline: '',
      formula: '',
      shared: undefined,
      isBare: reference !== undefined && (attributes.get('t') ?? 'n') === 'n',
    }
  }

  text(text: string): void {
    if (!this.#cell) return
    if (this.#inValue) this.#cell.value += text
    else if (this.#inFormula) this.#cell.formula += text
    else if (this.#inInline && this.#inText) this.#cell.inline += text
  }

  close(name: string): void {
    const element = plain(name)
    if (element === 'c') this.#closeCell()
    else if (element === 'v') this.#inValue = false
    else if (element === 'is') this.#inInline = false
    else if (element === 't') this.#inText = false
    else if (element === 'f') this.#inFormula = false
  }

  #closeCell(): void {
    const cell = this.#cell
    this.#cell = undefined
    // Cells with only a format are skipped, because a row may be coloured up to the last column.
    if (!cell || cell.isBare || cell.row < 0 || cell.column < 0) return
    if (cell.shared !== undefined && cell.formula !== '') this.#sharedFormulas.set(cell.shared, cell)
    if (cell.row >= DOC_LIMITS.rows || cell.column >= DOC_LIMITS.cols) {
      this.truncated = true
      return
    }
    while (this.#grid.length <= cell.row) this.#grid.push([])
    const row = this.#grid[cell.row] ?? []
    while (row.length <= cell.column) row.push('')
    row[cell.column] = cut(this.#textOf(cell), DOC_LIMITS.cell)
  }

  #formulaOf({ formula, shared = '', row, column }: Cell): string {
    const first = this.#sharedFormulas.get(shared)
    if (formula !== '' || !first) return formula
    const original = first.formula.slice(0, DOC_LIMITS.cell)
    this.#sharedLeft -= original.length
    if (this.#sharedLeft >= 0) return moveFormula(original, row - first.row, column - first.column)
    this.truncated = true
    return ''
  }

  #textOf(cell: Cell): string {
    const { type, value, inline } = cell
    const stored = value.trim()
    if (type === 's') return stored === '' ? '' : (this.#strings[Number(stored)] ?? '')
    if (type === 'inlineStr') return inline
    if (type === 'b') return this.#bools[stored === '1' ? 1 : 0]
    const isOpen = stored === '' || (this.#uncalculated && stored === '0')
    // Only type `n` is checked, because an empty text as a result has a type of its own.
    const formula = type === 'n' && isOpen ? this.#formulaOf(cell) : ''
    return formula === '' ? stored : `=${formula}`
  }

  finish(): DocSheet['rows'] {
    while (this.#grid.at(-1)?.every((text) => text === '')) this.#grid.pop()
    return padRows(this.#grid)
  }
}
