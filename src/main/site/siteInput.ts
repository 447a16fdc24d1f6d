import type { ContextMenuParams, Input, WebContents } from 'electron'

import type { QuietHoursBoard } from '../../shared/core/settingsGuard.ts'
import { type KeyAction, keyAction } from '../../shared/windows/keys.ts'
import type { SitePages } from '../app/sitePages.ts'
import type { Gestures } from '../core/gestures.ts'

export interface SiteInputDeps {
  readonly devtools: boolean
  readonly gestures: Pick<Gestures, 'attach'>
  readonly pages: Pick<SitePages, 'forget'>
  readonly quietHours: Pick<QuietHoursBoard, 'forget'>
  /** Called for every key, before its action is determined. */
  onKey(contents: WebContents, press: Input): void
  /** Returns the action of a key, or undefined to leave the key to the page. */
  actionFor(contents: WebContents, action: KeyAction): (() => void) | undefined
  onContextMenu(contents: WebContents, params: ContextMenuParams): void
}

/** Handles the keys that have an action in the window. The page doesn't receive them. */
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

/** Attaches the input handlers to a page of the site's session. Must be called before the page loads anything. */
export function attachSiteInput(contents: WebContents, deps: SiteInputDeps): void {
  const { id } = contents
  const { gestures, pages, quietHours } = deps
  gestures.attach(contents)
  contents.on('did-navigate', () => quietHours.forget(id))
  contents.on('destroyed', () => {
    pages.forget(id)
    quietHours.forget(id)
  })
  contents.on('before-input-event', (_event, press) => deps.onKey(contents, press))
  takeKeys(contents, deps)
  contents.on('context-menu', (_event, params) => deps.onContextMenu(contents, params))
}
