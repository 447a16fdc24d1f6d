import type { WebPreferences } from 'electron'

/** The web preferences that pages of the site, panels and previews share. They keep each page sandboxed. */
export const PAGE_RIGHTS = {
  sandbox: true,
  contextIsolation: true,
  nodeIntegration: false,
  nodeIntegrationInSubFrames: false,
  nodeIntegrationInWorker: false,
  webSecurity: true,
  allowRunningInsecureContent: false,
  webviewTag: false,
  safeDialogs: true,
  navigateOnDragDrop: false,
  // A page that reloads would take the focus from the page in which the person types.
  focusOnNavigation: false,
} satisfies WebPreferences
