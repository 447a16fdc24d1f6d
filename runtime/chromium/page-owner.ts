import type { FromPage } from '../page/bridge.ts'
import type { ConsoleLine } from './console.ts'
import type { PageFrame } from './frame.ts'

/** What a page tells its owner, in the order in which it happened. */
export interface PageOwner {
  started(frame: PageFrame, url: string, sameDocument: boolean): void
  /** Asked before the request leaves; false keeps the old document. */
  mayNavigate(frame: PageFrame, url: string): boolean
  mayRedirect(frame: PageFrame, url: string): boolean
  navigated(frame: PageFrame): void
  navigatedWithin(frame: PageFrame): void
  /** The main frame shows an error page in place of its address. */
  failed(url: string, name: string): void
  contentLoaded(): void
  loaded(): void
  loading(on: boolean): void
  heard(frame: PageFrame, message: FromPage): void
  /** Asked before a script opens a socket, while it waits. */
  mayConnect(url: string): Promise<boolean>
  /** Something came into the page's console. */
  wrote(line: ConsoleLine): void
  crashed(): void
  gone(): void
  /** The page guards its unload; true lets it go all the same. */
  leaves(): boolean
  choosesFiles(several: boolean): Promise<string[]>
  /** `alert`, `confirm` or `prompt`: the page stands still until the answer. */
  asks(type: string, message: string): Promise<boolean>
  opens(url: string, name: string, features: string): void
}
