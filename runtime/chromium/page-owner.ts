import type { FromPage } from '../page/bridge.ts'
import type { ConsoleLine } from './console.ts'
import type { PageFrame } from './frame.ts'

/** Receives the events of a page, in the order in which they happened. */
export interface PageOwner {
  started(frame: PageFrame, url: string, sameDocument: boolean): void
  /** Called before the request is sent. False keeps the old document. */
  mayNavigate(frame: PageFrame, url: string): boolean
  mayRedirect(frame: PageFrame, url: string): boolean
  navigated(frame: PageFrame): void
  navigatedWithin(frame: PageFrame): void
  /** Called when the main frame shows an error page instead of its address. */
  failed(url: string, name: string): void
  contentLoaded(): void
  loaded(): void
  loading(on: boolean): void
  heard(frame: PageFrame, message: FromPage): void
  /** Called before a script opens a socket. The script waits for the result. */
  mayConnect(url: string): Promise<boolean>
  /** Called for each line of the page's console. */
  wrote(line: ConsoleLine): void
  crashed(): void
  gone(): void
  /** Called when the page asks the person to stay (`beforeunload`). True leaves the page anyway. */
  leaves(): boolean
  choosesFiles(several: boolean): Promise<string[]>
  /** Called for `alert`, `confirm` and `prompt`. The page is blocked until the result. */
  asks(type: string, message: string): Promise<boolean>
  opens(url: string, name: string, features: string): void
}
