import { setTimeout as sleep } from 'node:timers/promises'
import type { BaseWindow as ElectronWindow, WebPreferences } from 'electron'
import { dialog, word } from './dialog.ts'
import type { WebContents } from './web-contents.ts'

/** What a page asks the person through the system, over the window that shows the page. */
function parentOf(contents: WebContents): ElectronWindow {
  // The boxes know windows by the type of the package that this runtime stands for.
  return contents.host?.window() as unknown as ElectronWindow
}

/** The files for a field of a page; none when the person cancels. */
export async function chooseFiles(contents: WebContents, several: boolean): Promise<string[]> {
  const properties = several ? (['openFile', 'multiSelections'] as const) : (['openFile'] as const)
  const { filePaths } = await dialog.showOpenDialog(parentOf(contents), { properties: [...properties] })
  return filePaths
}

/** How long each muted dialog holds up its script: one that asks in an endless loop would keep the main process busy. */
const MUTED_MS = 50

type DialogPreferences = Pick<WebPreferences, 'disableDialogs' | 'safeDialogs' | 'safeDialogsMessage'>

/** `alert` and `confirm` of one page. Electron has no box for `prompt`, which is as if it were cancelled. */
export class ScriptDialogs {
  readonly #contents: WebContents
  readonly #preferences: DialogPreferences
  /** The sites that have asked something, and whether the person wants no more of it. */
  readonly #muted = new Map<string, boolean>()

  constructor(contents: WebContents, preferences: DialogPreferences) {
    this.#contents = contents
    this.#preferences = preferences
  }

  async answer(type: string, message: string): Promise<boolean> {
    const { disableDialogs, safeDialogs, safeDialogsMessage } = this.#preferences
    const site = URL.parse(this.#contents.getURL())?.origin ?? ''
    if (disableDialogs || this.#muted.get(site)) return sleep(MUTED_MS, false)
    if (type === 'prompt') return false
    const buttons = type === 'confirm' ? ['OK', 'Cancel'] : ['OK']
    const mute =
      safeDialogsMessage ||
      word('Empêcher cette page d’ouvrir d’autres messages', 'Prevent this app from creating additional dialogs')
    const { response, checkboxChecked } = await dialog.showMessageBox(parentOf(this.#contents), {
      message,
      buttons,
      defaultId: 0,
      cancelId: buttons.length - 1,
      ...(safeDialogs && this.#muted.has(site) && { checkboxLabel: mute }),
    })
    this.#muted.set(site, checkboxChecked)
    return response === 0
  }
}
