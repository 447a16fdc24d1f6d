/**
 * Runs the unchanged application. The story can check the layout of the editor and the texts for a screen reader, and
 * make the disk slow.
 */
import fs from 'node:fs'
import { setTimeout as wait } from 'node:timers/promises'
import { app, webContents } from 'electron'

let heldBack = ''
for (const name of ['open', 'readdir'] as const) {
  const read = fs.promises[name] as (path: unknown, ...how: unknown[]) => Promise<never>
  fs.promises[name] = async (path: unknown, ...how: unknown[]) => {
    while (heldBack !== '' && String(path).endsWith(heldBack)) await wait(50)
    return read(path, ...how)
  }
}

/** Makes the application wait for files and folders whose paths end like this, until the next call. */
export const holdBack = (end: string): void => {
  heldBack = end
}

/** Returns the visible elements of the editor's page that overlap. */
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

/** Returns the text that the editor or the terminal provides for a screen reader. */
export const readable = (panel: 'editor' | 'terminal'): Promise<string> | undefined =>
  webContents
    .getAllWebContents()
    .find((page) => page.getURL().includes(`/${panel}.html`))
    ?.executeJavaScript(`document.querySelector('.native-edit-context, .xterm-accessibility')?.textContent ?? ''`)

await import('../../src/main/index.ts')
