import type { JsonRecord } from '../core/json.ts'

/** The default limit for an unfinished line, in characters. */
const MAX_LINE = 33_554_432
/** How many characters of an oversized line are kept, to find out which message it was. */
const KEPT_START = 1024
/** Matches the short members at the start of a message and the name of the member that follows them. */
const MESSAGE_START = /^\s*\{(?:\s*"(?:jsonrpc|id|method)"\s*:\s*(?:"(?:[^"\\]|\\.)*"|-?\d+)\s*,)+\s*"\w+"/

/** Parses the object in one line. Returns undefined for blank lines, lists, plain text and broken JSON. */
export function parseLine(line: string): JsonRecord | undefined {
  const text = line.trim()
  if (!text.startsWith('{')) return undefined
  try {
    return JSON.parse(text)
  } catch {
    return undefined
  }
}

/** Parses the start of a cut message. Its first long member becomes null, and everything after it is lost. */
export function parseStart(text: string): JsonRecord | undefined {
  const start = MESSAGE_START.exec(text)
  return start ? parseLine(`${start[0]}:null}`) : undefined
}

/** Encodes a message as one line. JSON escapes the line feeds inside texts, so the only raw one ends the line. */
export function encodeLine(message: object): string {
  return `${JSON.stringify(message)}\n`
}

/** Decodes the agent's output into objects, one per line. The chunks may split the lines anywhere. */
export class LineDecoder {
  readonly #maxLine: number
  /** The unfinished line. It is only appended to and never searched again, because a long line comes in many chunks. */
  #held = ''
  #skipping = false
  #skipped = 0
  #lostStart: string | undefined

  constructor(maxLine = MAX_LINE) {
    this.#maxLine = maxLine
  }

  /** The number of dropped lines. A line counts again each time its held text exceeds the limit. */
  get skipped(): number {
    return this.#skipped
  }

  /** Returns the start of the line that the last push dropped because of its length. A second call returns nothing. */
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
        // This is the end of a dropped line, which was counted when its start was dropped.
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
