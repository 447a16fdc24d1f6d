import { CONFUSABLES } from './confusables.ts'

let looks: Map<number, string> | undefined

function readLooks(): Map<number, string> {
  const table = new Map<number, string>()
  for (const entry of CONFUSABLES.split(' ')) {
    const colon = entry.indexOf(':')
    if (colon > 0) table.set(Number.parseInt(entry.slice(0, colon), 16), entry.slice(colon + 1))
  }
  return table
}

const withoutMarks = (text: string) => text.normalize('NFKD').replace(/\p{M}+/gu, '')

/**
 * Returns how a text looks, as Latin letters, digits and single spaces. Texts that a person could confuse have the same
 * key. Compare keys only with keys, because `i` and `1` become `l`, and `rn` becomes `m`.
 */
export function latinKey(text: string): string {
  looks ??= readLooks()
  let latin = ''
  for (const character of withoutMarks(text)) {
    const code = character.codePointAt(0) ?? 0
    latin += (code < 0x80 ? undefined : looks.get(code)) ?? character
  }
  return withoutMarks(latin.toLowerCase())
    .replace(/[il1|]/g, 'l')
    .replace(/0/g, 'o')
    .replace(/rn/g, 'm')
    .replace(/[^\p{L}\p{N}]+/gu, ' ')
    .trim()
}
