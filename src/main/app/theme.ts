import type { Application } from '../application.ts'

/** Paints everything that is open in the colours of now: the site changed its own, or the system did. */
export function applyTheme(application: Application): void {
  const { aboutWindow, codePanels, documents, onboarding, quickWindow, trustedFolders, windows } = application
  for (const window of windows.all) window.applyTheme()
  documents.applyTheme()
  quickWindow.applyTheme()
  codePanels.applyTheme()
  onboarding.applyTheme()
  aboutWindow.applyTheme()
  trustedFolders.refresh()
}
