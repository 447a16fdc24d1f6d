import type { BrowserWindow, DownloadItem, WebContents } from 'electron'

/** How long the window stays hidden without a document. After that, an empty window shows that a page is loading. */
const SHOW_ANYWAY_MS = 1000
/** How long to wait for a download. Chromium reports it shortly after the load has ended. */
const SAVE_BEGINS_MS = 2000

/** Shows a window when its first document arrives, or after a short delay. Closes it if no document arrives. */
export function showWithFirstDocument(window: BrowserWindow): void {
  const { webContents: page } = window
  const { session } = page
  let isShown = false
  let isSaving = false
  // Shows the window only once, so that it doesn't take the focus again from a person who went on elsewhere.
  const show = () => {
    if (!isShown) window.show()
    isShown = true
  }
  const end = () => {
    if (!window.isDestroyed()) window.destroy()
  }
  const onDownload = (_event: unknown, item: DownloadItem, from: WebContents) => {
    if (from !== page) return
    isSaving = true
    // The save dialog belongs to this window, so the window must stay until the download is done.
    item.once('done', end)
  }
  const onEmpty = () => {
    if (window.isDestroyed()) return
    clearTimeout(timer)
    window.hide()
    setTimeout(() => {
      if (!isSaving) end()
    }, SAVE_BEGINS_MS)
  }
  const settle = () => {
    clearTimeout(timer)
    session.off('will-download', onDownload)
    page.off('did-stop-loading', onEmpty)
  }
  const timer = setTimeout(show, SHOW_ANYWAY_MS)
  session.on('will-download', onDownload)
  page.once('did-stop-loading', onEmpty)
  page.once('did-navigate', () => {
    settle()
    show()
  })
  window.once('closed', settle)
}
