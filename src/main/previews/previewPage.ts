import type { ViewInput, ViewKey } from '../core/gestures.ts'

/** A mouse event, before the page gets it. */
export interface MouseInput extends ViewInput {
  readonly x: number
  readonly y: number
}

/** The events of a preview's page. */
export interface PageListeners {
  /** Whether the page may navigate to the address. */
  mayNavigate(address: string): boolean
  mayNavigateFrame(address: string): boolean
  /** Called when the page tries to open a new window. It never gets one. */
  onOpen(address: string): void
  /** Called when the page starts to load another document, which may still be blocked. */
  onLeaving(): void
  onNavigated(): void
  onLoaded(): void
  onFailed(code: number, description: string): void
  onConsole(level: string, message: string, source: string, line: number): void
  onCrash(): void
  onInput(input: ViewInput): void
  /** Returns true to keep the event from the page. */
  onMouse(mouse: MouseInput): boolean
  onKey(press: ViewKey): boolean
}
