/**
 * Parses the XML of office documents, one tag at a time. It builds no tree, loads nothing and expands only the five
 * built-in entities, so no text can make the result grow. It looks at each character a fixed number of times, because
 * the documents are untrusted and may have 64 million characters.
 */

export type Attributes = ReadonlyMap<string, string>

export interface XmlHandler {
  open(name: string, attributes: Attributes): void
  /** Also called after `open` for an element that closes itself. */
  close(name: string): void
  text(text: string): void
}

const ENTITIES: ReadonlyMap<string, string> = new Map([
  ['amp', '&'],
  ['lt', '<'],
  ['gt', '>'],
  ['quot', '"'],
  ['apos', "'"],
])
const MAX_CODE_POINT = 0x10ffff
const REFERENCE = /&(?:#x([0-9a-f]+)|#([0-9]+)|([a-z]+));/gi
const SPACE = /\s/
const NO_ATTRIBUTES: Attributes = new Map()

function characterOf(codePoint: number): string {
  return codePoint >= 1 && codePoint <= MAX_CODE_POINT ? String.fromCodePoint(codePoint) : ''
}

function decodeEntities(text: string): string {
  if (!text.includes('&')) return text
  return text.replace(REFERENCE, (whole, hex?: string, decimal?: string, name = '') => {
    if (hex) return characterOf(Number.parseInt(hex, 16))
    if (decimal) return characterOf(Number(decimal))
    return ENTITIES.get(name) ?? whole
  })
}

/** Goes from one equals sign to the next. A pattern for whole attributes would retry at each letter of a long name. */
function readAttributes(tag: string): Attributes {
  const attributes = new Map<string, string>()
  let from = 0
  for (let equals = tag.indexOf('='); equals >= 0; equals = tag.indexOf('=', from)) {
    let end = equals
    while (end > from && SPACE.test(tag.charAt(end - 1))) end--
    let start = end
    while (start > from && !SPACE.test(tag.charAt(start - 1))) start--
    let quote = equals + 1
    while (SPACE.test(tag.charAt(quote))) quote++
    const mark = tag.charAt(quote)
    const close = mark === '"' || mark === "'" ? tag.indexOf(mark, quote + 1) : -1
    if (close >= 0 && start < end) attributes.set(tag.slice(start, end), decodeEntities(tag.slice(quote + 1, close)))
    from = close >= 0 ? close + 1 : Math.max(quote, equals + 1)
  }
  return attributes
}

/** Returns the index after a declaration, which ends at the first `>` outside of brackets. */
function endOfDeclaration(xml: string, from: number): number {
  let depth = 0
  for (let at = from; at < xml.length; at++) {
    const letter = xml[at]
    if (letter === '[') depth++
    else if (letter === ']') depth = Math.max(0, depth - 1)
    else if (letter === '>' && depth === 0) return at + 1
  }
  return xml.length
}

export function walkXml(xml: string, handler: XmlHandler): void {
  const find = (mark: string, from: number) => {
    const found = xml.indexOf(mark, from)
    return found < 0 ? xml.length : found
  }
  for (let at = 0; at < xml.length; ) {
    const start = find('<', at)
    if (start > at) handler.text(decodeEntities(xml.slice(at, start)))
    if (start === xml.length) return
    if (xml.startsWith('<!--', start)) at = find('-->', start + 4) + 3
    else if (xml.startsWith('<![CDATA[', start)) {
      const end = find(']]>', start + 9)
      if (end > start + 9) handler.text(xml.slice(start + 9, end))
      at = end + 3
    } else if (xml.startsWith('<?', start)) at = find('?>', start + 2) + 2
    else if (xml.startsWith('<!', start)) at = endOfDeclaration(xml, start + 2)
    else {
      const end = find('>', start)
      if (end === xml.length) return
      readTag(xml.slice(start + 1, end), handler)
      at = end + 1
    }
  }
}

function readTag(tag: string, handler: XmlHandler): void {
  if (tag.startsWith('/')) {
    handler.close(tag.slice(1).trim())
    return
  }
  const closesItself = tag.endsWith('/')
  const inner = closesItself ? tag.slice(0, -1) : tag
  const space = inner.search(SPACE)
  const name = space < 0 ? inner : inner.slice(0, space)
  handler.open(name, space < 0 ? NO_ATTRIBUTES : readAttributes(inner.slice(space)))
  if (closesItself) handler.close(name)
}
