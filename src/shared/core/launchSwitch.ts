/**
 * The values of a launch switch, given as its next argument or joined by "=", in order.
 * An occurrence without a value (nothing follows, or another switch) is `undefined`: each switch decides what that means.
 */
export function switchValues(argv: readonly string[], name: string): (string | undefined)[] {
  const values: (string | undefined)[] = []
  for (let at = 0; at < argv.length; at++) {
    const argument = argv[at] ?? ''
    const lower = argument.toLowerCase()
    if (lower.startsWith(`${name}=`)) values.push(argument.slice(name.length + 1))
    if (lower !== name) continue
    const next = argv[at + 1]
    if (next === undefined || next.startsWith('--')) {
      values.push(undefined)
      continue
    }
    values.push(next)
    at++
  }
  return values
}
