import type { BaseWindow as ElectronWindow } from 'electron'
import { dialog } from './dialog.ts'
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

/** `alert` and `confirm` of a page. Electron has no box for `prompt`, which is as if it were cancelled. */
export async function answerScript(contents: WebContents, type: string, message: string): Promise<boolean> {
  if (type === 'prompt') return false
  const buttons = type === 'confirm' ? ['OK', 'Cancel'] : ['OK']
  const options = { message, buttons, defaultId: 0, cancelId: buttons.length - 1 }
  const { response } = await dialog.showMessageBox(parentOf(contents), options)
  return response === 0
}
