import assert from 'node:assert/strict'
import { test } from 'node:test'

import { OCR_MAX_LINES, OCR_MAX_WORDS, type OcrLine, readOcrResult } from './ocr.ts'
import { findSensitive, MAX_FINDINGS, maskInText } from './sensitive.ts'

const SIZE = { width: 1000, height: 1_000_000 }
const CARD = '4111 1111 1111 1111'
const IBAN = 'FR14 2004 1010 0505 0001 3M02 606'

/** Returns lines of text, one below the other, in letters that are ten pixels wide. */
function lines(texts: readonly string[], lineHeight = 40, letterHeight = 12): OcrLine[] {
  return texts.map((text, row) => {
    let x = 0
    const words = text.split(' ').map((word) => {
      const box = { x, y: row * lineHeight, width: word.length * 10, height: letterHeight }
      x += word.length * 10 + 10
      return { text: word, box }
    })
    return { words }
  })
}

test('personal data is found as it is read, and only when it holds', () => {
  for (const [line, ...found] of [
    ['Écrire à camille.roy@atelier.example ou', 'email camille.roy@atelier.example'],
    ['camille @ atelier.example', 'email camille @ atelier.example'],
    ['De : jürgen.müller@bücher.example', 'email jürgen.müller@bücher.example'],
    ['Нина: нина@почта.рф', 'email нина@почта.рф'],
    [`Compte ${IBAN}`, `iban ${IBAN}`],
    ['FR14-2004-1010-0505-0001-3M02-606', 'iban FR14-2004-1010-0505-0001-3M02-606'],
    ['FRI4 2OO4 1O1O O5O5 OOO1 3M02 606', 'iban FRI4 2OO4 1O1O O5O5 OOO1 3M02 606'],
    ['FR15 2004 1010 0505 0001 3M02 606'],
    ['I BAN FR15 2004 1010 0505 0001 3M02 606', 'iban FR15 2004 1010 0505 0001 3M02 606'],
    ['fr14 2004 1010 0505 0001 3m02 606'],
    // Codes, dates and other numbers often stand in the same line.
    [`virement sur ${IBAN} BIC AGRIFRPP`, `iban ${IBAN}`],
    [`TVA FR 76 123 456 789 ${IBAN} 06 39 98 12 07`, `iban ${IBAN}`, 'phone 06 39 98 12 07'],
    [`IBAN ${IBAN} 06 39 98 12 07`, `iban ${IBAN}`, 'phone 06 39 98 12 07'],
    ['CH93 0076 2011 6238 5295 7', 'iban CH93 0076 2011 6238 5295 7'],
    [`Carte ${CARD}`, `card ${CARD}`],
    ['4111-1111-1111-1111', 'card 4111-1111-1111-1111'],
    ['4111 1111 1111 1112'],
    [`${CARD} 123`, `card ${CARD}`],
    [`2026 ${CARD} 5500 0000 0000 0004`, `card ${CARD}`, 'card 5500 0000 0000 0004'],
    ['3782 822463 10005', 'card 3782 822463 10005'],
    ['Tél:0639981207', 'phone 0639981207'],
    ['06.39.98.12.07', 'phone 06.39.98.12.07'],
    ['+33 6 39 98 12 07', 'phone +33 6 39 98 12 07'],
    ['0033 (6) 39 98 12 07', 'phone 0033 (6) 39 98 12 07'],
    ['+33 (0)6 39 98 12 07', 'phone +33 (0)6 39 98 12 07'],
    ['+33 (0) 6.39.98.12.07', 'phone +33 (0) 6.39.98.12.07'],
    ['+33(0)639981207', 'phone +33(0)639981207'],
    ['+49 (0)30 1234567', 'phone +49 (0)30 1234567'],
    ['+44 20 7946 0958', 'phone +44 20 7946 0958'],
    ['+44 20 7946 0958 2026 12', 'phone +44 20 7946 0958'],
    [`+33 6 39 98 12 07 ${CARD}`, `card ${CARD}`, 'phone +33 6 39 98 12 07'],
    ['0639981207123'],
    ['Facture 2026-118 du 12 mars'],
    [`${CARD} et 06 39 98 12 07`, `card ${CARD}`, 'phone 06 39 98 12 07'],
  ] as const) {
    const all = findSensitive(lines([line]), SIZE).map(({ kind, text }) => `${kind} ${text}`)
    assert.deepEqual(all, found, line)
  }
})

test('what is masked covers whole words and all that touches it', () => {
  const [first] = findSensitive(lines(['Tél:0639981207 fin']), SIZE)
  assert.deepEqual(first?.box, { x: 0, y: 0, width: 143, height: 15 })

  // The boxes of small lines touch each other. All of the lines must be covered.
  const numbers = Array.from({ length: 12 }, (_, at) => `06 39 98 12 ${10 + at}`)
  const findings = findSensitive(lines(numbers, 15, 12), SIZE)
  const covers = (y: number) => findings.some(({ box }) => box.y <= y && box.y + box.height >= y + 12)
  assert.ok(numbers.every((_, row) => covers(row * 15)))
  const masked = findings.flatMap(({ text, more }) => [text, ...more])
  assert.doesNotMatch(maskInText(numbers.join('\n'), masked, '[masqué]'), /\d/)
  assert.equal(findSensitive(lines(['06 39 98 12 07', CARD], 15), SIZE).length, 2)

  const many = findSensitive(lines(Array(MAX_FINDINGS + 5).fill(CARD)), SIZE)
  assert.deepEqual([many.length, many.at(-1)?.id], [MAX_FINDINGS, `s${MAX_FINDINGS}`])
})

test('masked data is gone from the text, however it is spaced there', () => {
  for (const [text, masked, left] of [
    ['a.b@c.example, a.b @ c.example', ['a.b @ c.example'], '$&, $&'],
    ['+33 6 1 +3361', ['+33 6 1'], '$& $&'],
    ['a.b axb', ['a.b'], '$& axb'],
    ['rien', [' ', ''], 'rien'],
    ['a.roux@c.example, roux@c.example', ['roux @ c.example', 'a.roux@c.example'], '$&, $&'],
  ] as const) {
    assert.equal(maskInText(text, masked, '$&'), left)
  }
})

test('what the reading page says is believed only as far as it fits the picture', () => {
  const word = (text: unknown, x = 0, width = 10) => ({ text, box: { x, y: 0, width, height: 10 } })
  const read = (...words: unknown[]) => readOcrResult({ text: '', lines: [{ words }] }, { width: 100, height: 50 })
  assert.deepEqual(read(word(' a\u202e ', 95)), {
    text: '',
    lines: [{ words: [{ text: 'a', box: { x: 95, y: 0, width: 5, height: 10 } }] }],
  })
  assert.equal(read(word('x'.repeat(250)))?.lines[0]?.words[0]?.text.length, 200)
  for (const dropped of [word('\0 '), word(4), word('a', 200), word('a', 0, -5), word('a', Number.NaN), null, 'a']) {
    assert.deepEqual(read(dropped)?.lines, [], JSON.stringify(dropped))
  }
  for (const refused of [
    null,
    [],
    { text: 'a' },
    { text: 1, lines: [] },
    { text: '', lines: [{ words: 'a' }] },
    { text: '', lines: Array(OCR_MAX_LINES + 1).fill({ words: [] }) },
    { text: '', lines: [{ words: Array(OCR_MAX_WORDS).fill(null) }, { words: [null] }] },
  ]) {
    assert.equal(readOcrResult(refused, SIZE), null)
  }
  assert.equal(readOcrResult({ text: ' a\r\nb\rc ', lines: [] }, SIZE)?.text, 'a\nb\rc')
})
