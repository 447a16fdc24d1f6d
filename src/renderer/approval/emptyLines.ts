/** How many empty lines in a row are shown. Longer runs are folded, because they could hide the line that matters. */
const MAX_EMPTY_LINES = 3

/** Matches an empty line. U+2800 looks like a space, but doesn't count as one in patterns. */
const EMPTY = /^[\s\u2800]*$/

/** Returns the lines, with `mark` in place of each long run of empty ones. */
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
