import type { WebContents } from 'electron'

import { leaveFreely } from '../core/leaveFreely.ts'

/** Reloads a page that the person wants to stop. The page can't block this with a "leave page?" question. */
export function stopReload(page: WebContents): void {
  leaveFreely(page)
  page.reload()
}
