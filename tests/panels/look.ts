import { webContents } from 'electron'

/** The application, and how its explorer looks. */
function look(script: string): Promise<string> | undefined {
  const page = webContents.getAllWebContents().find((one) => one.getURL().includes('/explorer'))
  return page?.executeJavaScript(script)
}

/** The entries of the open menu whose words are cut off. */
export const cutEntries = () =>
  look(`[...document.querySelectorAll('.menu span')]
    .filter((element) => element.scrollWidth > element.clientWidth)
    .map((element) => element.textContent)
    .join()`)

/** Where it shows that it has the keyboard. */
export const ringed = () =>
  look(`[...document.querySelectorAll('.list, .row')]
    .filter((element) => getComputedStyle(element).outlineStyle !== 'none')
    .map((element) => element.dataset.path ?? 'list')
    .join()`)

await import('../../src/main/index.ts')
