import { OpenWindows, type RegisteredWindow } from './core/openWindows.ts'

export interface MainWindow extends RegisteredWindow {
  showAndFocus(): void
}

/**
 * What the parts of the application reach each other through. A component that `start()` builds adds a member here, empty
 * (`undefined`) at first. Closures read it when they are called, never before, and leave out what is still empty: so the
 * order in which components are built can't break those that refer to each other.
 */
export interface Slots {
  readonly windows: OpenWindows<MainWindow>
  /** Set once a quit begins and never cleared: from then on no window hides or minimises instead of closing. */
  quitting: boolean
  /** Brings forward the window that already shows what the path names, or opens a new one. */
  openWindowOrFocus: (path: string) => void
}

export function emptySlots(): Slots {
  return { windows: new OpenWindows(), quitting: false, openWindowOrFocus: () => {} }
}
