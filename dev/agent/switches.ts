/**
 * The differences between this run of the agent and a well-behaved one. They are words in KIVO_DEV_WITH, separated by
 * spaces, and arguments `--with=WORD` before the command.
 *
 * - `version:0.2.9`: another version number
 * - `words`: prints the account as text, as older agents do
 * - `signed-out`: signed out until `login` is used
 * - `quick`: no pauses between words and steps
 * - `hang`: short commands never end, and protocol mode continues after its input has closed
 * - `silent`: protocol mode answers nothing
 * - `no-list`: can't list its sessions, like some agents
 * - `ignore-signals`: ends only when it is killed
 * - `grandchild`: leaves a process behind that ignores signals, too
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
