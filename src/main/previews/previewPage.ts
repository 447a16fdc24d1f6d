import type { ViewInput, ViewKey } from '../core/gestures.ts'

/** What the mouse does over a page, before the page has it. */
export interface MouseInput extends ViewInput {
  readonly x: number
  readonly y: number
}

/** What a preview's page does and meets. */
export interface PageListeners {
  /** False keeps it where it is. */
  mayNavigate(address: string): boolean
  mayNavigateFrame(address: string): boolean
  /** It wants another window, and never gets one. */
  onOpen(address: string): void
  /** It begins to go to another document, which may still be refused. */
  onLeaving(): void
  onNavigated(): void
  onLoaded(): void
  onFailed(code: number, description: string): void
  onConsole(level: string, message: string, source: string, line: number): void
  onCrash(): void
  onInput(input: ViewInput): void
  /** True keeps it from the page. */
  onMouse(mouse: MouseInput): boolean
  onKey(press: ViewKey): boolean
}
