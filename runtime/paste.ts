import type { Page } from './chromium/page.ts'

/**
 * Returns a file field that is in no document, and replaces the next `paste` event of the page with one that has the
 * field's files. This is necessary because the browser gives copied files to no page. Runs in the isolated world, as
 * text.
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
  // A page that handles the key itself gets no `paste` event, so there is nothing to replace.
  view.addEventListener('keyup', () => done.abort(), options)
  return field
}

/** Makes the person's next paste into the page contain these files. */
export async function offerFiles(page: Page, files: readonly string[]): Promise<void> {
  try {
    const { result } = await page.ask<{ result: { objectId?: string } }>('Runtime.evaluate', {
      expression: `(${makeOffer})()`,
      uniqueContextId: page.main?.bridgeWorld,
    })
    await page.ask('DOM.setFileInputFiles', { files, objectId: result.objectId })
  } catch {
    // The page was closed in the meantime.
  }
}
