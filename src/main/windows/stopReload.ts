import type { WebContents } from 'electron'

const STOP_RELOAD_UNLOAD_MS = 5000

/** Reloads a page that the person wants stopped: it can't hold that back with a question of its own. */
export function stopReload(page: WebContents): void {
  const leave = (event: { preventDefault(): void }) => event.preventDefault()
  const onNavigation = ({ isMainFrame, isSameDocument }: { isMainFrame: boolean; isSameDocument: boolean }) => {
    if (isMainFrame && !isSameDocument) end()
  }
  const end = () => {
    clearTimeout(timer)
    page.off('will-prevent-unload', leave)
    page.off('did-start-navigation', onNavigation)
  }
  const timer = setTimeout(end, STOP_RELOAD_UNLOAD_MS)
  timer.unref()
  page.on('will-prevent-unload', leave)
  page.on('did-start-navigation', onNavigation)
  page.reload()
}
