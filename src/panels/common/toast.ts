import { makeElement } from './elements.ts'

const INFO_MS = 3000
const ERROR_MS = 6000
/** A hook may say a lot, and people read some twenty characters a second. */
const READ_MS = 50

let shown: HTMLElement | undefined
let timer: number | undefined

/** Says something for a moment, in place of what was said before. */
export function showToast(text: string, kind: 'info' | 'error' = 'info'): void {
  shown?.remove()
  clearTimeout(timer)
  const toast = makeElement('div', { class: kind === 'error' ? 'toast error' : 'toast', role: 'status', text })
  shown = toast
  document.body.append(toast)
  const ms = Math.max(kind === 'error' ? ERROR_MS : INFO_MS, text.length * READ_MS)
  timer = window.setTimeout(() => toast.remove(), ms)
}

/** What failed, without what the platform puts before a message on its way. */
export function errorText(error: unknown): string {
  const message = error instanceof Error ? error.message : String(error)
  return message.replace(/^Error invoking remote method '[^']*': (?:Error: )?/, '')
}

/** The operation's result; nothing when it failed, and the person is told why. */
export async function withErrorToast<Result>(run: () => Promise<Result>): Promise<Result | undefined> {
  try {
    return await run()
  } catch (error) {
    showToast(errorText(error), 'error')
    return undefined
  }
}
