import type { WebContents } from 'electron'

const STOP_RELOAD_UNLOAD_MS = 5000

/** Reloads a page that the person wants stopped: it can't hold that back with a question of its own. */
export function stopReload(page: WebContents): void {
  const leave = (event: { preventDefault(): void }) => event.preventDefault()
  const end = () => {
    clearTimeout(timer)
    page.off('will-prevent-unload', leave)
    page.off('did-navigate', end)
  }
  const timer = setTimeout(end, STOP_RELOAD_UNLOAD_MS)
  timer.unref()
  page.on('will-prevent-unload', leave)
  page.on('did-navigate', end)
  page.reload()
}
