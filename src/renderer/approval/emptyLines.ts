/** More empty lines in a row are drawn as one: between hundreds of them nobody finds the line that matters. */
const MAX_EMPTY_LINES = 3

/** Also the one letter that has a width but nothing to see. */
const EMPTY = /^[\s\u2800]*$/

/** The lines of a text, with `mark` in place of each long run of empty ones. */
export function foldEmptyLines(lines: readonly string[], mark: (count: number) => string): string[] {
  const folded: string[] = []
  let empty: string[] = []
  const endRun = () => {
    if (empty.length > MAX_EMPTY_LINES) folded.push(mark(empty.length))
    else folded.push(...empty)
    empty = []
  }
  for (const line of lines) {
    if (EMPTY.test(line)) {
      empty.push(line)
      continue
    }
    endRun()
    folded.push(line)
  }
  endRun()
  return folded
}
