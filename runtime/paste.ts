import type { Page } from './chromium/page.ts'

/**
 * Runs in the isolated world, as text, with a file field that is on no page. No page gets copied files from the browser
 * itself: the next `paste` there is replaced with one that has them.
 */
function makeOffer(): HTMLInputElement {
  const field = Object.assign(document.createElement('input'), { type: 'file', multiple: true })
  let view: Window = window
  let inner = document.activeElement
  while (inner instanceof HTMLIFrameElement && inner.contentDocument && inner.contentWindow) {
    view = inner.contentWindow
    inner = inner.contentDocument.activeElement
  }
  const done = new AbortController()
  const options = { capture: true, signal: done.signal }
  function give(event: Event): void {
    done.abort()
    event.preventDefault()
    event.stopImmediatePropagation()
    const clipboardData = new DataTransfer()
    for (const file of field.files ?? []) clipboardData.items.add(file)
    const given = { clipboardData, bubbles: true, cancelable: true, composed: true }
    event.composedPath()[0]?.dispatchEvent(new ClipboardEvent('paste', given))
  }
  view.addEventListener('paste', give, options)
  // A page that keeps the key for itself pastes nothing.
  view.addEventListener('keyup', () => done.abort(), options)
  return field
}

/** Has the next thing that the person pastes into the page be these files. */
export async function offerFiles(page: Page, files: readonly string[]): Promise<void> {
  try {
    const { result } = await page.ask<{ result: { objectId?: string } }>('Runtime.evaluate', {
      expression: `(${makeOffer})()`,
      uniqueContextId: page.main?.bridgeWorld,
    })
    await page.ask('DOM.setFileInputFiles', { files, objectId: result.objectId })
  } catch {
    // The page has gone meanwhile.
  }
}
