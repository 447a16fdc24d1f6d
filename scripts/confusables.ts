/**
 * Writes `src/shared/core/confusables.ts`, the table of characters that look like Latin letters or digits. Run `node
 * scripts/confusables.ts` when the package has a newer edition of Unicode's data.
 */
import { readFileSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'

const root = join(import.meta.dirname, '..')
const source = join(root, 'node_modules/unhomoglyph/data.json')
const target = join(root, 'src/shared/core/confusables.ts')

const withoutMarks = (text: string) => text.normalize('NFKD').replace(/\p{M}/gu, '')

/** Returns the 26 letters of a block of enclosed letters, which starts at this code point. */
const alphabetFrom = (first: number) =>
  Array.from({ length: 26 }, (_, index): [string, string] => [
    String.fromCodePoint(first + index),
    String.fromCharCode(0x61 + index),
  ])

/** Look-alikes that are missing in Unicode's list. */
const ADDED = new Map<string, string>([
  ['¡', 'i'],
  ...[...'ᴀʙᴄᴅᴇꜰɢʜɪᴊᴋʟᴍɴᴏᴘꞯʀꜱᴛᴜᴠᴡʏᴢ'].map((letter, index): [string, string] => [
    letter,
    'abcdefghijklmnopqrstuvwyz'.charAt(index),
  ]),
  // White letters in dark circles and in dark squares.
  ...alphabetFrom(0x1f150),
  ...alphabetFrom(0x1f170),
])

/**
 * Returns the plain letters that a listed character looks like. Unicode lists a hook or a dot beside a letter as a
 * separate character, but readers don't notice it.
 */
function lookOf(listed: string): string {
  const letters = Array.from(withoutMarks(listed).replace(/['·ˉ]/g, ''), (letter) => ADDED.get(letter) ?? letter)
  return letters.join('').toLowerCase()
}

const data: Record<string, string> = JSON.parse(readFileSync(source, 'utf8'))
const looks = new Map(Object.entries(data).map(([character, listed]) => [character, lookOf(listed)]))
for (const [character, look] of ADDED) looks.set(character, look)

const rows = [...looks]
  .map(([character, look]) => ({ character, look, code: character.codePointAt(0) ?? 0 }))
  .filter(({ character, code }) => code > 0x7f && character === String.fromCodePoint(code))
  .filter(({ character, look }) => withoutMarks(character) === character && /^[a-z0-9]{1,3}$/.test(look))
  .sort((a, b) => a.code - b.code)
  .map(({ code, look }) => `${code.toString(16)}:${look}`)

writeFileSync(
  target,
  `/**
 * Written by \`scripts/confusables.ts\` from Unicode's data on confusable characters: change it there.
 * Each entry is a code point in hexadecimal and the Latin letters or digits that it looks like.
 */
export const CONFUSABLES =
  '${rows.join(' ')}'
`,
)
console.log(`${rows.length} look-alikes written.`)
