import type { WebPreferences } from 'electron'

/** What the pages of the site, of panels and of previews have in common: nothing of the system, and no way around that. */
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
  // A page that loads again would take the keyboard from the one that the person types in.
  focusOnNavigation: false,
} satisfies WebPreferences
