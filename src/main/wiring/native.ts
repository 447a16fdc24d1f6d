import { type BaseWindow, BrowserWindow, dialog, type WebContents } from 'electron'

import type { NativeQuestion } from '../core/native.ts'
import type { Slots } from '../slots.ts'

/** Shows the question over that window, or free when the window is gone, and answers with the place of the button. */
export async function showQuestion(parent: BaseWindow | undefined, question: NativeQuestion): Promise<number> {
  if (!parent || parent.isDestroyed()) return (await dialog.showMessageBox(question)).response
  if (parent.isMinimized()) parent.restore()
  return (await dialog.showMessageBox(parent, question)).response
}

/** The window to which a question about that page belongs. */
export function windowFor({ windows, quickWindow }: Slots, contents?: WebContents): BaseWindow | undefined {
  const own = contents && windows.windowOf(contents.id)?.win
  if (own) return own
  if (contents && quickWindow?.isQuickSite(contents.id)) return quickWindow.window
  return (contents && BrowserWindow.fromWebContents(contents)) ?? windows.current()?.win
}

/** Asks the person, and is true only when they chose the first button. */
export async function askNative(slots: Slots, contents: WebContents | undefined, question: NativeQuestion) {
  return (await showQuestion(windowFor(slots, contents), question)) === 0
}
