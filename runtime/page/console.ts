/**
 * Limits how much a page can write to its console. The browser reports console lines before everything else, so a page
 * that writes endlessly would block all others. Runs in the page's own world before its first script. It runs as text,
 * so it can use nothing from outside.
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
      // A successful assertion writes nothing.
      if ((name === 'assert' && args[0]) || !hasRoom()) return
      apply(write, console, args.map(shorten))
    }
  }

  // The browser also writes uncaught errors to the console, unless a listener prevents it.
  for (const type of ['error', 'unhandledrejection']) {
    addEventListener(type, (event) => {
      if (!hasRoom()) event.preventDefault()
    })
  }
}
