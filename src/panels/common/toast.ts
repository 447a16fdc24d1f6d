import { makeElement } from './elements.ts'

const INFO_MS = 3000
const ERROR_MS = 6000

let shown: HTMLElement | undefined
let timer: number | undefined

/** Shows a message for some seconds. It replaces the previous one. */
export function showToast(text: string, kind: 'info' | 'error' = 'info'): void {
  shown?.remove()
  clearTimeout(timer)
  const toast = makeElement('div', { class: kind === 'error' ? 'toast error' : 'toast', role: 'status', text })
  shown = toast
  document.body.append(toast)
  timer = window.setTimeout(() => toast.remove(), kind === 'error' ? ERROR_MS : INFO_MS)
}

/** Returns the message of an error without the prefix that Electron adds to errors from the main process. */
export function errorText(error: unknown): string {
  const message = error instanceof Error ? error.message : String(error)
  return message.replace(/^Error invoking remote method '[^']*': (?:Error: )?/, '')
}

/** Returns the operation's result. If the operation fails, it shows the error and returns undefined. */
export async function withErrorToast<Result>(run: () => Promise<Result>): Promise<Result | undefined> {
  try {
    return await run()
  } catch (error) {
    showToast(errorText(error), 'error')
    return undefined
  }
}
