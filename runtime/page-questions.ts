import { setTimeout as sleep } from 'node:timers/promises'
import type { BaseWindow as ElectronWindow, WebPreferences } from 'electron'
import { dialog, word } from './dialog.ts'
import type { WebContents } from './web-contents.ts'

/** Returns the window that shows the page, and over which its dialogs appear. */
function parentOf(contents: WebContents): ElectronWindow {
  // The dialogs expect the window type of the package `electron`, which this runtime replaces.
  return contents.host?.window() as unknown as ElectronWindow
}

/** Asks the person for the files of a form field. Returns none if they cancel. */
export async function chooseFiles(contents: WebContents, several: boolean): Promise<string[]> {
  const properties = several ? (['openFile', 'multiSelections'] as const) : (['openFile'] as const)
  const { filePaths } = await dialog.showOpenDialog(parentOf(contents), { properties: [...properties] })
  return filePaths
}

/** How long each muted dialog holds up its script: one that asks in an endless loop would keep the main process busy. */
const MUTED_MS = 50

type DialogPreferences = Pick<WebPreferences, 'disableDialogs' | 'safeDialogs' | 'safeDialogsMessage'>

/** Shows `alert` and `confirm` of one page. Electron has no dialog for `prompt`, so that is always cancelled. */
export class ScriptDialogs {
  readonly #contents: WebContents
  readonly #preferences: DialogPreferences
  /** The sites that have shown a dialog, and whether the person has muted them. */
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
