import { webContents } from 'electron'

/** The application, which tells where the explorer shows that it has the keyboard. */
export function ringed(): Promise<string> | undefined {
  const page = webContents.getAllWebContents().find((one) => one.getURL().includes('/explorer'))
  return page?.executeJavaScript(`[...document.querySelectorAll('.list, .row')]
    .filter((element) => getComputedStyle(element).outlineStyle !== 'none')
    .map((element) => element.dataset.path ?? 'list')
    .join()`)
}

await import('../../src/main/index.ts')
