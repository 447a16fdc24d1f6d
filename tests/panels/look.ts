import { webContents } from 'electron'

/** Runs a script in the explorer's page, to check how it looks. */
function look(script: string): Promise<string> | undefined {
  const page = webContents.getAllWebContents().find((one) => one.getURL().includes('/explorer'))
  return page?.executeJavaScript(script)
}

/** Returns the entries of the open menu whose text is cut off and not shown as a tooltip under the pointer. */
export const cutEntries = () =>
  look(`[...document.querySelectorAll('.menu > .item')]
    .filter((item) => {
      item.dispatchEvent(new MouseEvent('mouseenter'))
      const text = item.querySelector('span')
      return text.scrollWidth > text.clientWidth + 1 && item.title !== text.textContent
    })
    .map((item) => item.textContent)
    .join()`)

/** Returns the elements that show a focus ring. */
export const ringed = () =>
  look(`[...document.querySelectorAll('.list, .row')]
    .filter((element) => getComputedStyle(element).outlineStyle !== 'none')
    .map((element) => element.dataset.path ?? 'list')
    .join()`)

await import('../../src/main/index.ts')
