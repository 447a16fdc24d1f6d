import type { JsonRecord } from '../core/json.ts'

/** The longest unfinished line that a decoder holds, in characters. */
const MAX_LINE = 33_554_432
/** How much is kept of a line that is too long: enough to tell what it was. */
const KEPT_START = 1024
/** The short members that stand before the long one, and the name of that. */
const MESSAGE_START = /^\s*\{(?:\s*"(?:jsonrpc|id|method)"\s*:\s*(?:"(?:[^"\\]|\\.)*"|-?\d+)\s*,)+\s*"\w+"/

/** The object that one line holds; nothing for blank lines, lists, plain text and broken JSON. */
export function parseLine(line: string): JsonRecord | undefined {
  const text = line.trim()
  if (!text.startsWith('{')) return undefined
  try {
    return JSON.parse(text)
  } catch {
    return undefined
  }
}

/** The message that such a text begins, with null in place of its first long member and nothing after it. */
export function parseStart(text: string): JsonRecord | undefined {
  const start = MESSAGE_START.exec(text)
  return start ? parseLine(`${start[0]}:null}`) : undefined
}

/** One message as one line. JSON escapes the line feeds inside texts, so the only raw one ends the line. */
export function encodeLine(message: object): string {
  return `${JSON.stringify(message)}\n`
}

/** Turns the text that an agent prints, in whatever pieces it comes, into the objects it holds, one a line. */
export class LineDecoder {
  readonly #maxLine: number
  /** The line that has not ended yet. It is only appended to, never searched again: long lines come in many pieces. */
  #held = ''
  #skipping = false
  #skipped = 0
  #lostStart: string | undefined

  constructor(maxLine = MAX_LINE) {
    this.#maxLine = maxLine
  }

  /** How many lines were thrown away, each time the held text grew too long included. */
  get skipped(): number {
    return this.#skipped
  }

  /** How the line began that the last push threw away because of its length; told once. */
  takeLostStart(): string | undefined {
    const start = this.#lostStart
    this.#lostStart = undefined
    return start
  }

  push(chunk: string): JsonRecord[] {
    const objects: JsonRecord[] = []
    let start = 0
    for (let end = chunk.indexOf('\n'); end !== -1; end = chunk.indexOf('\n', start)) {
      const line = this.#held + chunk.slice(start, end)
      start = end + 1
      this.#held = ''
      if (this.#skipping) {
        // The tail of a line that was counted when its beginning was thrown away.
        this.#skipping = false
        continue
      }
      const object = parseLine(line)
      if (object) objects.push(object)
      else if (line.trim() !== '') this.#skipped++
    }
    this.#held += chunk.slice(start)
    if (this.#held.length > this.#maxLine) {
      if (!this.#skipping) this.#lostStart = this.#held.slice(0, KEPT_START)
      this.#held = ''
      this.#skipping = true
      this.#skipped++
    }
    return objects
  }
}
