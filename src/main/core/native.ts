import { PRODUCT_NAME } from '../../shared/config.ts'

/** A question in a box of the system. */
export interface NativeQuestion {
  readonly type: 'none' | 'info' | 'question' | 'warning'
  readonly title: string
  readonly message: string
  readonly detail: string
  readonly buttons: string[]
  /** What Enter chooses. */
  readonly defaultId: number
  /** What Escape and closing the box choose. */
  readonly cancelId: number
  readonly noLink: true
}

/** Only a click on the first button says yes: a key pressed as the box appears must not. */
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

/** A box that only tells something. */
export function noticeOptions(message: string, detail: string, ok: string): NativeQuestion {
  return { ...confirmOptions(message, detail, ok, ok), type: 'warning', buttons: [ok], defaultId: 0, cancelId: 0 }
}
