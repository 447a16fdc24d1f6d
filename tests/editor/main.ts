/** The application as it is, with a look at how the parts of its editor lie, and at what a screen reader finds there. */
import { app, webContents } from 'electron'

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

export const startScreenReader = (): void => {
  app.accessibilitySupportEnabled = true
}

/** The texts that the editor and the terminal hold ready for a screen reader. */
export const readable = (panel: 'editor' | 'terminal'): Promise<string> | undefined =>
  webContents
    .getAllWebContents()
    .find((page) => page.getURL().includes(`/${panel}.html`))
    ?.executeJavaScript(`document.querySelector('.native-edit-context, .xterm-accessibility')?.textContent ?? ''`)

await import('../../src/main/index.ts')
