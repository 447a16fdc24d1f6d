/*
 * Runs the document readers on small files built in memory and compares the models they return.
 * `archive` zips named texts, while `docx` and `xlsx` wrap fragments of XML in it, so most cases
 * are an input beside its expected result. Many tests pass the input as the message, which names
 * the failing case. Some limits are repeated as plain numbers, such as 60 columns, so changing
 * DOC_LIMITS also means changing expectations here.
 */
import assert from 'node:assert/strict'
import { test } from 'node:test'
import { strToU8, zipSync } from 'fflate'
import { docKindOf, imageType, looksLike } from '../../shared/documents/kinds.ts'
import { readCsv, separatorOf } from './csv.ts'
import { DOC_LIMITS, type DocBlock, type DocSheet } from './model.ts'
import { readDocument, readText } from './readDocument.ts'
import { columnOf, readXlsx, rowOf } from './xlsx.ts'

const bools = ['no', 'yes'] as const

function archive(parts: Readonly<Record<string, string>>): Uint8Array {
  return zipSync(Object.fromEntries(Object.entries(parts).map(([name, text]) => [name, strToU8(text)])))
}

function docx(body: string): { blocks: readonly DocBlock[]; truncated: boolean; hasMore: boolean } {
  const model = readDocument('docx', archive({ 'word/document.xml': `<w:body>${body}</w:body>` }), bools)
  // Also narrows the type for the return. The object keeps its `kind`, which the declared type
  // leaves out but the comparisons expect.
  assert.equal(model.kind, 'blocks')
  return model
}

const run = (text: string) => `<w:r><w:t xml:space="preserve">${text}</w:t></w:r>`
const p = (text: string, props = '') => `<w:p><w:pPr>${props}</w:pPr>${run(text)}</w:p>`
const styled = (style: string) => p('x', `<w:pStyle w:val="${style}"/>`)
const cell = (content: string) => `<w:tc>${content}</w:tc>`
const row = (...cells: string[]) => `<w:tr>${cells.map(cell).join('')}</w:tr>`
const paragraph = (text: string) => ({ type: 'paragraph', text })

test('a Word document becomes headings, paragraphs, lists and tables', () => {
  // Heading levels end at 3 and list levels at 8, so `Heading7` gives 3 and an `ilvl` of 12 gives
  // 8. A table cell is one string, so a nested table becomes lines in it.
  for (const [body, blocks] of [
    [p('a &amp; b  '), [paragraph('a & b')]],
    [p('  ') + p(''), []],
    [styled('Heading1'), [{ type: 'heading', level: 1, text: 'x' }]],
    [styled('heading 2'), [{ type: 'heading', level: 2, text: 'x' }]],
    [styled('Heading7'), [{ type: 'heading', level: 3, text: 'x' }]],
    [styled('Titre3'), [{ type: 'heading', level: 3, text: 'x' }]],
    [styled('Title'), [{ type: 'heading', level: 1, text: 'x' }]],
    [styled('Titre'), [paragraph('x')]],
    [p('x', '<w:numPr><w:ilvl w:val="12"/></w:numPr>'), [{ type: 'item', level: 8, text: 'x' }]],
    [p('x', '<w:numPr/>'), [{ type: 'item', level: 0, text: 'x' }]],
    // Tab stops are not text, but tabs are.
    [p('x', '<w:tabs><w:tab w:pos="9"/></w:tabs>'), [paragraph('x')]],
    [`<w:p>${run('a')}<w:r><w:tab/><w:br/></w:r>${run('b')}</w:p>`, [paragraph('a\t\nb')]],
    [`<w:p><w:delText>gone</w:delText>${run('kept')}<w:instrText>PAGE</w:instrText></w:p>`, [paragraph('kept')]],
    [`<w:tbl>${row(p('a') + p('b'), p('c'))}</w:tbl>`, [{ type: 'table', rows: [['a\nb', 'c']] }]],
    [
      `<w:tbl>${row(`${p('x')}<w:tbl>${row(p('a'), p('b'))}${row(p('c'), p('d'))}</w:tbl>${p('')}`)}</w:tbl>`,
      [{ type: 'table', rows: [['xa · b\nc · d\n']] }],
    ],
    // The text around a text box is kept. The box appears once, although the file contains it twice.
    [
      `<w:p>${run('before ')}<mc:AlternateContent><mc:Choice><w:txbxContent>${p('box')}</w:txbxContent></mc:Choice>` +
        `<mc:Fallback><w:txbxContent>${p('box')}</w:txbxContent></mc:Fallback></mc:AlternateContent>${run('after')}</w:p>`,
      [paragraph('box'), paragraph('before after')],
    ],
  ] as const) {
    assert.deepEqual(docx(body), { kind: 'blocks', blocks, truncated: false, hasMore: false }, body)
  }
})

test('numbers of a Word document stay what and where they are', () => {
  // This element contains no text. If it were ignored, `10‑12 jours` would read as 1012.
  const hyphen = '<w:r><w:noBreakHyphen/></w:r>'
  const wide = (text: string, span: number) => `<w:tcPr><w:gridSpan w:val="${span}"/></w:tcPr>${p(text)}`
  // A span of 2 puts `a` in column 0 and leaves column 1 empty, so `b` stands above `3`, and
  // `gridBefore` moves `4` there too. The span of 1e9 ends at the 60th column. Unlike in a sheet,
  // rows keep their own lengths.
  for (const [body, ...blocks] of [
    [`<w:p>${run('10')}${hyphen}${run('12 jours')}</w:p>`, paragraph('10\u201112 jours')],
    [
      `<w:tbl>${row(wide('a', 2), p('b'))}${row(p('1'), p('2'), p('3'))}<w:tr><w:trPr><w:gridBefore w:val="2"/></w:trPr>` +
        `${cell(p('4'))}</w:tr>${row(wide('c', 1e9))}</w:tbl>`,
      {
        type: 'table',
        rows: [
          ['a', '', 'b'],
          ['1', '2', '3'],
          ['', '', '4'],
          ['c', ...Array(DOC_LIMITS.cols - 1).fill('')],
        ],
      },
    ],
    // What tracked changes moved, deleted or formatted.
    [
      `<w:p><w:moveFrom>${run('12')}</w:moveFrom><w:del>${hyphen}</w:del>${run('a')}<w:moveTo>${run('12')}</w:moveTo></w:p>`,
      paragraph('a12'),
    ],
    [p('a', '<w:pPrChange><w:pPr><w:pStyle w:val="Title"/></w:pPr></w:pPrChange>'), paragraph('a')],
  ] as const) {
    assert.deepEqual(docx(body), { kind: 'blocks', blocks, truncated: false, hasMore: false }, body)
  }
})

test('a Word document tells that it has more than text', () => {
  // U+FFFD marks the place of a formula or symbol, so that `5 g` doesn't pass for the whole text.
  // For a picture or note, only `hasMore` tells that something is absent.
  for (const [body, ...blocks] of [
    ['<w:p><w:r><w:drawing><pic:pic/></w:drawing></w:r></w:p>'],
    [`<w:p>${run('E = ')}<m:oMath><m:r><m:t>10</m:t></m:r></m:oMath></w:p>`, paragraph('E = \ufffd')],
    [`<w:p>${run('Prix')}<w:r><w:footnoteReference w:id="2"/></w:r></w:p>`, paragraph('Prix')],
    [`<w:p>${run('Prix')}<w:r><w:endnoteReference w:id="2"/></w:r></w:p>`, paragraph('Prix')],
    [`<w:p>${run('5 ')}<w:r><w:sym w:font="Symbol" w:char="F06D"/></w:r>${run('g')}</w:p>`, paragraph('5 \ufffdg')],
  ] as const) {
    assert.deepEqual(docx(body), { kind: 'blocks', blocks, truncated: false, hasMore: true }, body)
  }
})

test('XML is read for its text alone, and nothing in it grows or runs', () => {
  // 1114112 is 0x110000, one past the last code point, and is dropped like 0. Unknown names stay
  // as written: `constructor` must not find an inherited property, and entities declared in a
  // DOCTYPE aren't expanded.
  for (const [text, expected] of [
    ['&#233;&#xE9;&#Xe9;', 'ééé'],
    ['&#0;&#1114112;&#99999999999999999999;', ''],
    ['&nbsp;&constructor;&AMP;', '&nbsp;&constructor;&AMP;'],
    ['a<!-- <w:t>no</w:t> -->b', 'ab'],
    ['<![CDATA[<b>&amp;</b>]]>', '<b>&amp;</b>'],
    ['<?php no ?>x', 'x'],
    ['<!DOCTYPE a [<!ENTITY e "no"> <!ENTITY f SYSTEM "file:///etc/passwd">]>&e;&f;', '&e;&f;'],
  ] as const) {
    assert.deepEqual(docx(p(text)).blocks, expected ? [paragraph(expected)] : [], text)
  }
  assert.deepEqual(docx(`<w:p><w:pStyle a='"' w:val = 'Title' w:val=no/>${run('x')}`.concat('</w:p>')).blocks, [
    { type: 'heading', level: 1, text: 'x' },
  ])
})

test('a text made to keep its reader busy is read at once', () => {
  const long = 'a'.repeat(3_000_000)
  // These tempt a reader to search to the end again from each position, which takes quadratic
  // time. The assertion asks only for the paragraph before them, so slowness shows in the
  // duration.
  for (const hostile of [`<${long} ${long}>`, `<w:p ${'=" '.repeat(500_000)}>`, `&${long}`, '<!'.repeat(500_000)]) {
    assert.ok(docx(p('x') + hostile).blocks.length >= 1)
  }
  // Without its limit of 16 characters, the search in `rowOf` would run up to the `!` again from
  // each digit.
  assert.equal(rowOf(`${'0'.repeat(3_000_000)}!`), -1)
})

test('what is too long is cut, and said to be', () => {
  const { blocks, rows, cols } = DOC_LIMITS
  const table = (height: number, width: number) => `<w:tbl>${row(...Array(width).fill(p('x'))).repeat(height)}</w:tbl>`
  // 2000 rows of 60 cells use up the 120,000 cells allowed, so a second such table is left out. A
  // row without cells counts as one cell, so 120,000 / 2000 = 60 tables fit. That this equals
  // `cols` is a coincidence of the numbers.
  for (const [body, count, truncated] of [
    [p('x').repeat(blocks), blocks, false],
    [p('x').repeat(blocks + 1), blocks, true],
    [table(rows + 1, 1), 1, true],
    [table(1, cols + 1), 1, false],
    [`<w:tbl>${row(...Array(cols).fill('')).repeat(rows)}</w:tbl>`.repeat(2), 1, true],
    [`<w:tbl>${'<w:tr/>'.repeat(rows)}</w:tbl>`.repeat(100), cols, true],
  ] as const) {
    const model = docx(body)
    assert.deepEqual([model.blocks.length, model.truncated], [count, truncated])
  }
  const text = readText(strToU8('a'.repeat(DOC_LIMITS.text + 1)))
  assert.ok(text.kind === 'text' && text.truncated)
  assert.deepEqual([text.text.length, text.text.at(-1)], [DOC_LIMITS.text, '…'])
})

test('a text has its accents in whatever encoding it was saved', () => {
  const text = 'Numéro;Désignation €'
  const textOf = (bytes: Uint8Array) => {
    const model = readDocument('text', bytes, bools)
    return model.kind === 'text' && model.text
  }
  // Buffer can't write windows-1252, but latin1 turns `\x80` into the byte 0x80, which is € there.
  // The accented letters have the same bytes in both.
  const windows = Buffer.from(text.replace('€', '\x80'), 'latin1')
  assert.equal(textOf(windows), text)
  assert.equal(textOf(Buffer.from(`\ufeff${text}`, 'utf16le')), text)
  // The last character lost its second byte. In `isMostlyUtf8` three valid characters beyond ASCII
  // outweigh one broken, so the text stays UTF-8.
  assert.equal(textOf(Buffer.from(`${text}é`).subarray(0, -1)), `${text}\ufffd`)
  assert.equal(textOf(Buffer.from(`\0${text}`)), `\0${text}`)
  const table = readDocument('csv', windows, bools)
  assert.deepEqual(table.kind === 'sheets' && table.sheets[0]?.rows, [['Numéro', 'Désignation €']])
})

/**
 * Entries of `parts` replace those built here. A replaced workbook must keep ids such as `r0`, or
 * its sheets find no content.
 */
function xlsx(sheets: readonly string[], parts: Readonly<Record<string, string>> = {}): DocSheet[] {
  const names = sheets.map((_, index) => `<sheet name="S${index}" r:id="r${index}"/>`)
  // `targetsOf` has to repair this path: `a/./sheets\0.xml` becomes `xl/a/sheets/0.xml`, which is
  // the name of the entry.
  const relations = sheets.map((_, index) => `<Relationship Id="r${index}" Target="./sheets\\${index}.xml"/>`)
  const model = readXlsx(
    archive({
      'xl/workbook.xml': `<workbook>${names.join('')}</workbook>`,
      'xl/_rels/workbook.xml.rels': relations.join('').replaceAll('./sheets', 'a/./sheets'),
      ...Object.fromEntries(sheets.map((content, index) => [`xl/a/sheets/${index}.xml`, content])),
      ...parts,
    }),
    bools,
  )
  assert.ok(model.kind === 'sheets')
  assert.equal(model.truncated, sheets.length > 30 || model.sheets.some(({ truncated }) => truncated))
  return [...model.sheets]
}

test('a workbook shows its cells where they stand and as they are stored', () => {
  const strings = {
    'xl/sharedStrings.xml': '<si><t>one</t></si><si><r><t>t</t></r><rPh><t>no</t></rPh><r><t>wo</t></r></si>',
  }
  // Cells without a reference follow the previous one. A string cell without a value stays empty,
  // although Number('') would point at the first string. BH is column 59 and fits, while BI5 and
  // A2001 lie just outside and set `truncated`. Empty rows at the end are dropped.
  for (const [content, rows, truncated] of [
    [
      '<c r="B2"><v> 4.5 </v></c>',
      [
        ['', ''],
        ['', '4.5'],
      ],
      false,
    ],
    [
      '<row r="2"><c><v>1</v></c><c><v>2</v></c></row><row><c><v>3</v></c></row>',
      [
        ['', ''],
        ['1', '2'],
        ['3', ''],
      ],
      false,
    ],
    ['<c r="A1" t="s"><v>1</v></c><c r="B1" t="s"><v>9</v></c><c r="C1" t="s"></c>', [['two', '', '']], false],
    ['<c r="A1" t="b"><v>1</v></c><c r="B1" t="b"><v>0</v></c>', [['yes', 'no']], false],
    ['<c r="A1" t="inlineStr"><is><t>a</t></is></c><c r="B1" t="e"><v>#N/A</v></c>', [['a', '#N/A']], false],
    ['<c r="A1"><f>WEBSERVICE("http://x")</f><v>7</v></c>', [['7']], false],
    // Some programs write a prefix before each element's name.
    ['<x:row r="1"><x:c r="A1"><x:v>1</x:v></x:c></x:row>', [['1']], false],
    ['<c r="A1"><v>1</v></c><c r="A9"><v> </v></c>', [['1']], false],
    // These cells have only a colour.
    ['<c r="A1" s="1"><v>1</v></c><c r="B1" s="1"/><c r="XFD1" s="1" t="n"/><c r="A9000" s="1"/>', [['1']], false],
    ['<c r="BH1"><v>1</v></c>', [[...Array(59).fill(''), '1']], false],
    ['<c r="A1"><v>1</v></c><c r="BI5"><v>1</v></c><c r="A2001"><v>1</v></c>', [['1']], true],
    // These positions are invalid.
    [
      '<c r="AAAA1"><v>1</v></c><c r="A0"><v>1</v></c><row r="abc"><c><v>1</v></c></row><row r="1.5"><c><v>1</v></c></row>',
      [],
      false,
    ],
  ] as const) {
    assert.deepEqual(xlsx([content], strings), [{ name: 'S0', rows, truncated }], content)
  }
  assert.deepEqual([columnOf('bi5'), columnOf('A'), rowOf('A'), rowOf('C3')], [60, -1, -1, 2])
  assert.equal(xlsx(Array(31).fill('')).length, 30)
})

test('a formula that nobody has worked out yet is shown itself', () => {
  // A1 has no result, so its formula is shown. The 0 in B1 counts as missing only when the
  // workbook asks to be calculated. D1 has type `str`, so its empty result is real, and E1 has no
  // formula to show.
  const formulas =
    '<c r="A1"><f>B2*(1+C2)</f><v></v></c><c r="B1"><f>SUM(A1)</f><v>0</v></c><c r="C1"><f>A1</f><v>7</v></c>' +
    '<c r="D1" t="str"><f>IF(A1="","","x")</f><v></v></c><c r="E1"><v>0</v></c>'
  const workbook = (settings: string) => ({
    'xl/workbook.xml': `<workbook><sheet name="S0" r:id="r0"/><calcPr ${settings}/></workbook>`,
  })
  for (const [settings, sum] of [
    ['', '0'],
    ['fullCalcOnLoad="1"', '=SUM(A1)'],
  ] as const) {
    assert.deepEqual(xlsx([formulas], workbook(settings))[0]?.rows, [['=B2*(1+C2)', sum, '7', '', '0']])
  }
})

test('each cell of a shared formula shows it as it holds there', () => {
  const shared = (cell: string, formula = '') => `<c r="${cell}"><f t="shared" si="0">${formula}</f></c>`
  // The formula of A1 is followed by what A2 and B1 must show. Function names, quoted texts and
  // parts fixed by `$` don't move. XFD and 1048576 are a sheet's last column and row, so a step
  // further gives `#REF!`.
  for (const [formula, below, beside] of [
    ['B2*$AC$10+B$1', 'B3*$AC$10+B$1', 'C2*$AC$10+C$1'],
    ['LOG10(AZ9)&amp;"B2"', 'LOG10(AZ10)&"B2"', 'LOG10(BA9)&"B2"'],
    ["SUM('B2'!B:B,3:3)", "SUM('B2'!B:B,4:4)", "SUM('B2'!C:C,3:3)"],
    ['XFD1+A1048576', 'XFD2+#REF!', '#REF!+B1048576'],
  ] as const) {
    // A1 must come first, because `SheetReader` stores a shared formula when its cell closes, and
    // later cells look it up.
    const rows = xlsx([shared('A1', formula) + shared('B1') + shared('A2')])[0]?.rows
    assert.deepEqual([rows?.[1]?.[0], rows?.[0]?.[1]], [`=${below}`, `=${beside}`])
  }
  // A small file could otherwise keep its reader busy for minutes.
  const long = Array(333).fill('A1').join('+')
  // The formula has 333 * 2 + 332 = 998 characters, which each of these cells takes from the
  // 5,000,000 of `totalChars`. That is enough for 5010 cells, not for 5100. They end at row 1701,
  // so `truncated` can't come from the row limit.
  const others = Array.from({ length: 5100 }, (_, at) => shared(`${'ABC'[at % 3]}${2 + Math.floor(at / 3)}`))
  const [sheet] = xlsx([shared('A1', long) + others.join('')])
  assert.deepEqual([sheet?.truncated, sheet?.rows[1]?.[0]], [true, `=${long.replaceAll('A1', 'A2')}`])
})

/** Changes the unpacked size that the archive claims for each entry. */
function lying(bytes: Uint8Array, size: number): Uint8Array {
  const copy = Buffer.from(bytes)
  // Entries of the archive's central directory begin with this signature and have their unpacked
  // size at byte 24. The local headers stay unchanged.
  for (let at = copy.indexOf('PK\x01\x02'); at >= 0; at = copy.indexOf('PK\x01\x02', at + 4)) {
    copy.writeUInt32LE(size, at + 24)
  }
  return copy
}

test('an archive that is broken, not a document or too large is not read', () => {
  const sound = archive({ 'word/document.xml': p('x') })
  // Cutting 30 bytes removes the end record, which leads to the directory of a ZIP. The spaces
  // alone fill `part`, so the tags around them exceed it. The last archive is small and only
  // claims too much.
  for (const [why, kind, bytes] of [
    ['no archive', 'docx', strToU8('PK\x03\x04')],
    ['cut', 'docx', sound.subarray(0, -30)],
    ['another document', 'docx', archive({ 'xl/workbook.xml': '' })],
    ['no workbook', 'xlsx', sound],
    ['too large', 'docx', archive({ 'word/document.xml': p(' '.repeat(DOC_LIMITS.part)) })],
    ['said to be too large', 'docx', lying(sound, DOC_LIMITS.part + 1)],
  ] as const) {
    // The string is shown when nothing is thrown. It isn't compared with the error, so any error
    // passes.
    assert.throws(() => readDocument(kind, bytes, bools), why)
  }
  // Unpacking stops at the size that the archive claims.
  const bomb = archive({ 'word/document.xml': p('x') + p('y'.repeat(50_000_000)) })
  const model = readDocument('docx', lying(bomb, 1000), bools)
  assert.deepEqual(model.kind === 'blocks' && model.blocks, [paragraph('x')])
})

test('all sheets of a workbook have one measure of unpacked bytes', () => {
  // Each sheet stays below the 64 MiB for one part, but two take 100 of the 128 MiB that
  // `readXlsx` allows for all. The third gets no content and is therefore empty and truncated.
  const part = `<c r="A1"><v>1</v></c>${' '.repeat(50 * 1024 * 1024)}`
  assert.deepEqual(
    xlsx([part, part, part]).map(({ rows, truncated }) => [rows.length, truncated]),
    [
      [1, false],
      [1, false],
      [0, true],
    ],
  )
})

test('a table in plain text is read as its own programs write it', () => {
  // One semicolon against one comma gives the comma, two give the semicolon. A quote inside an
  // unquoted cell is an ordinary character, and text after a closing quote still belongs to the
  // cell. A final line break adds no row.
  for (const [text, rows] of [
    [
      'a,b\r\n1,2\r\n',
      [
        ['a', 'b'],
        ['1', '2'],
      ],
    ],
    [
      '\ufeffa;b;c,d\n1',
      [
        ['a', 'b', 'c,d'],
        ['1', '', ''],
      ],
    ],
    [
      'a;b,c\rd',
      [
        ['a;b', 'c'],
        ['d', ''],
      ],
    ],
    ['"x""y","a\nb"z,5" pipe', [['x"y', 'a\nbz', '5" pipe']]],
    ['a\n\nb', [['a'], [''], ['b']]],
    ['', []],
  ] as const) {
    assert.deepEqual(
      readCsv(text),
      { kind: 'sheets', sheets: [{ name: '', rows, truncated: false }], truncated: false },
      text,
    )
  }
  assert.deepEqual(['a\tb', 'a;b,c', 'a;b;c,d', 'a'].map(separatorOf), ['\t', ',', ';', ','])

  // The line of 70 cells gives 60, and the line after it isn't in the result. The commas would be
  // 20 million empty cells if the limit applied only after reading.
  for (const [text, height, width] of [
    [`${'x,'.repeat(69)}x\nnext`, 1, 60],
    ['x\n'.repeat(2001), 2000, 1],
    [','.repeat(20_000_000), 1, 60],
  ] as const) {
    const model = readCsv(text)
    assert.ok(model.kind === 'sheets' && model.truncated)
    assert.deepEqual([model.sheets[0]?.rows.length, model.sheets[0]?.rows[0]?.length], [height, width])
  }
  const long = readCsv(`"${'x'.repeat(20_000_000)}"`)
  assert.equal(long.kind === 'sheets' && long.sheets[0]?.rows[0]?.[0]?.length, DOC_LIMITS.cell)
})

test('a file is what its name says, unless it cannot be', () => {
  for (const [name, kind] of [
    ['report.PDF', 'pdf'],
    ['a/b.c/notes.markdown', 'markdown'],
    ['x.constructor', undefined],
    ['.md', undefined],
    ['notes.', undefined],
    ['old.doc', undefined],
    ['drawing.svg', undefined],
  ] as const) {
    assert.equal(docKindOf(name), kind, name)
  }
  assert.deepEqual([imageType('a.JPG'), imageType('a.pdf')], ['image/jpeg', undefined])
  const pdfAt = (offset: number) => strToU8(`${' '.repeat(offset)}%PDF-1.7`)
  // `%PDF-` has 5 bytes, so from 1019 it ends exactly at 1024, and from 1020 it reaches beyond.
  assert.deepEqual(
    [0, 1019, 1020].map((offset) => looksLike('pdf', pdfAt(offset))),
    [true, true, false],
  )
  assert.deepEqual([looksLike('docx', strToU8('PK')), looksLike('image', strToU8(''))], [false, true])
})
