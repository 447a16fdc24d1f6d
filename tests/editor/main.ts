/**
 * Runs the unchanged application. The story can check the layout of the editor and the texts for a screen reader, and
 * make the disk or the explorer slow.
 */
import fs from 'node:fs'
import { setTimeout as wait } from 'node:timers/promises'
import { app, webContents } from 'electron'
import { PANEL_IPC } from '../../src/shared/panels/channels.ts'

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

/** Makes the explorer ignore input for 3 seconds, as after a move, and keeps its page busy for longer than that. */
export const armBusy = async (): Promise<void> => {
  const explorer = webContents.getAllWebContents().find((page) => page.getURL().includes('/explorer.html'))
  explorer?.send(PANEL_IPC.event, { type: 'arm', ms: 3000 })
  await explorer?.executeJavaScript(`new Promise((resolve) => {
    const wait = () => (document.documentElement.classList.contains('arming') ? resolve() : setTimeout(wait, 10))
    wait()
  })`)
  void explorer?.executeJavaScript('for (const end = performance.now() + 4000; performance.now() < end; );')
}

/** Returns the text that the editor or the terminal provides for a screen reader. */
export const readable = (panel: 'editor' | 'terminal'): Promise<string> | undefined =>
  webContents
    .getAllWebContents()
    .find((page) => page.getURL().includes(`/${panel}.html`))
    ?.executeJavaScript(`document.querySelector('.native-edit-context, .xterm-accessibility')?.textContent ?? ''`)

await import('../../src/main/index.ts')
