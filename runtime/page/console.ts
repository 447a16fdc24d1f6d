/**
 * Runs in the page's own world before its first script. The browser passes on every line of every console before anything
 * else, so a page that writes without end would hold up all others. Self-contained: it runs as text.
 */
export function limitConsole(): void {
  const MAX_LINES_A_SECOND = 1000
  const MAX_TEXT = 10_000
  const { apply } = Reflect
  const page = console as unknown as Record<string, (...args: unknown[]) => void>
  const now = performance.now.bind(performance)
  let since = 0
  let lines = 0

  function hasRoom(): boolean {
    if (now() - since > 1000) {
      since = now()
      lines = 0
    }
    lines++
    return lines <= MAX_LINES_A_SECOND
  }
  const shorten = (value: unknown) => (typeof value === 'string' ? value.slice(0, MAX_TEXT) : value)

  for (const name of [
    ...['debug', 'error', 'info', 'log', 'warn', 'dir', 'dirxml', 'table', 'trace', 'assert', 'clear', 'count'],
    ...['group', 'groupCollapsed', 'groupEnd', 'timeEnd', 'timeLog'],
  ]) {
    const write = page[name]
    if (!write) continue
    page[name] = function runtimeConsole(...args) {
      // An assertion that holds writes nothing.
      if ((name === 'assert' && args[0]) || !hasRoom()) return
      apply(write, console, args.map(shorten))
    }
  }

  // An error that no script catches is written too, unless a listener has taken it.
  for (const type of ['error', 'unhandledrejection']) {
    addEventListener(type, (event) => {
      if (!hasRoom()) event.preventDefault()
    })
  }
}
