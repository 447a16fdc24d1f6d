import type { WebContents } from 'electron'

import { attachSiteInput } from '../site/siteInput.ts'
import type { Slots } from '../slots.ts'
import { siteInputDeps } from './siteInput.ts'

/** Called for every page that the application makes, before it loads anything. */
export function guardContents(slots: Slots): (contents: WebContents) => void {
  const inputDeps = siteInputDeps(slots)
  return (contents) => {
    contents.setWindowOpenHandler(() => ({ action: 'deny' }))
    // Any page could keep its window with a question of its own, and the application would be half ended.
    contents.on('will-prevent-unload', (event) => {
      if (slots.quitting) event.preventDefault()
    })
    if (contents.session === slots.basis.siteSession) attachSiteInput(contents, inputDeps)
  }
}
