import type { BrowserWindow, DownloadItem, WebContents } from 'electron'

/** On a slow line an empty window shows at least that something comes. */
const SHOW_ANYWAY_MS = 1000
/** The platform tells of a file to save a moment after its load has ended. */
const SAVE_BEGINS_MS = 2000

/** Shows a window with its first document, or soon. One that gets none ends, and leaves nothing on the screen. */
export function showWithFirstDocument(window: BrowserWindow): void {
  const { webContents: page } = window
  const { session } = page
  let isShown = false
  let isSaving = false
  // Once: whoever went on with something else meanwhile is not called back.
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
    // The person may be asked in the name of this window where to save.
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
