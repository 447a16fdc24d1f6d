/** The application as it is, with a look at how the parts of its editor lie. */
import { webContents } from 'electron'

/** The elements of the editor's page that lie over their neighbours. */
export const overlapping = (selector: string): Promise<string[]> | undefined =>
  webContents
    .getAllWebContents()
    .find((page) => page.getURL().includes('/editor.html'))
    ?.executeJavaScript(`(() => {
      const all = [...document.querySelectorAll(${JSON.stringify(selector)})].filter((one) => one.checkVisibility())
      const boxes = all.map((one) => [one, one.getBoundingClientRect()])
      const meets = ([one, a]) => boxes.some(([other, b]) =>
        other !== one && a.left < b.right && b.left < a.right && a.top < b.bottom && b.top < a.bottom)
      return boxes.filter(meets).map(([one]) => one.ariaLabel)
    })()`)

await import('../../src/main/index.ts')
