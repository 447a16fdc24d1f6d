/**
 * How this run of the agent differs from a well-behaved one: words in KIVO_DEV_WITH, separated by blanks, and arguments
 * `--with=WORD` in front of the command.
 *
 * - `version:0.2.9`: another version number
 * - `words`: the account is told in words, as older agents do
 * - `signed-out`: nobody is signed in until `login` was used
 * - `quick`: no pauses between words and steps
 * - `hang`: short commands never answer, protocol mode goes on when its input has closed
 * - `silent`: protocol mode answers nothing
 * - `no-list`: its sessions can't be listed, as not every agent can
 * - `ignore-signals`: only a kill ends it
 * - `grandchild`: leaves a process behind that ignores signals too
 * - `pieces`: prints the sign-in address in pieces
 */
export interface Switches {
  has(word: string): boolean
  value(word: string): string | undefined
  /** The command line without the switches. */
  args: string[]
}

export function readSwitches(argv: readonly string[], environment: string | undefined): Switches {
  const given = argv.filter((arg) => arg.startsWith('--with='))
  const words = [...(environment ?? '').split(/\s+/), ...given.map((arg) => arg.slice('--with='.length))]
  return {
    has: (word) => words.includes(word),
    value: (word) => words.findLast((item) => item.startsWith(`${word}:`))?.slice(word.length + 1),
    args: argv.filter((arg) => !given.includes(arg)),
  }
}
