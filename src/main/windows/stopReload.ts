import type { WebContents } from 'electron'

import { leaveFreely } from '../core/leaveFreely.ts'

/** Reloads a page that the person wants stopped: it can't hold that back with a question of its own. */
export function stopReload(page: WebContents): void {
  leaveFreely(page)
  page.reload()
}
