import { PRODUCT_NAME } from '../../shared/config.ts'

/** A question in a message box of the system. */
export interface NativeQuestion {
  readonly type: 'none' | 'info' | 'question' | 'warning'
  readonly title: string
  readonly message: string
  readonly detail: string
  readonly buttons: string[]
  /** The index of the button that Enter presses. */
  readonly defaultId: number
  /** The index of the button for Escape and for closing the box. */
  readonly cancelId: number
  readonly noLink: true
}

/**
 * Returns a question whose first button means yes. Enter and Escape mean no: the person may press a key for another
 * window just as the box appears.
 */
export function confirmOptions(message: string, detail: string, yes: string, no: string): NativeQuestion {
  return {
    type: 'question',
    title: PRODUCT_NAME,
    message,
    detail,
    buttons: [yes, no],
    defaultId: 1,
    cancelId: 1,
    noLink: true,
  }
}

/** Returns a message with a single button. */
export function noticeOptions(message: string, detail: string, ok: string): NativeQuestion {
  return { ...confirmOptions(message, detail, ok, ok), type: 'warning', buttons: [ok], defaultId: 0, cancelId: 0 }
}
