const LEAVE_MS = 5000

interface LeavingPage {
  on(event: 'will-prevent-unload' | 'did-navigate', listener: (event: { preventDefault(): void }) => void): unknown
  off(event: 'will-prevent-unload' | 'did-navigate', listener: (event: { preventDefault(): void }) => void): unknown
}

/** Lets the next navigation ignore the page's `beforeunload` handler. Must be called right before it. */
export function leaveFreely(page: LeavingPage): void {
  const leave = (event: { preventDefault(): void }) => event.preventDefault()
  const end = () => {
    clearTimeout(timer)
    page.off('will-prevent-unload', leave)
    page.off('did-navigate', end)
  }
  const timer = setTimeout(end, LEAVE_MS)
  timer.unref()
  page.on('will-prevent-unload', leave)
  page.on('did-navigate', end)
}
