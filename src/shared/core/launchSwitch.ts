/**
 * Returns the values of a launch switch in order, given as the next argument or after "=". An occurrence without a
 * value is `undefined`, and each caller decides what that means.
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
