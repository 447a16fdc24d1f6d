import type { ContextMenuParams, Input, WebContents } from 'electron'

import { type KeyAction, keyAction } from '../../shared/windows/keys.ts'

export interface SiteInputDeps {
  readonly devtools: boolean
  followGestures(contents: WebContents): void
  /** The page went on to another document. */
  onNewDocument(owner: number): void
  onDestroyed(owner: number): void
  /** Sees every key before anything is decided about it. */
  onKey(contents: WebContents, press: Input): void
  /** What a key does in that page; nothing when the page keeps it. */
  actionFor(contents: WebContents, action: KeyAction): (() => void) | undefined
  onContextMenu(contents: WebContents, params: ContextMenuParams): void
}

/** Takes from a page the keys that do something in its window. */
export function takeKeys(
  contents: WebContents,
  { devtools, actionFor }: Pick<SiteInputDeps, 'devtools' | 'actionFor'>,
) {
  contents.on('before-input-event', (event, press) => {
    const action = keyAction(press, process.platform, devtools)
    const act = action && actionFor(contents, action)
    if (!act) return
    event.preventDefault()
    act()
  })
}

/** Wires a page of the site's session, whatever window shows it, before it loads anything. */
export function attachSiteInput(contents: WebContents, deps: SiteInputDeps): void {
  const { id } = contents
  deps.followGestures(contents)
  contents.on('did-navigate', () => deps.onNewDocument(id))
  contents.on('destroyed', () => deps.onDestroyed(id))
  contents.on('before-input-event', (_event, press) => deps.onKey(contents, press))
  takeKeys(contents, deps)
  contents.on('context-menu', (_event, params) => deps.onContextMenu(contents, params))
}
