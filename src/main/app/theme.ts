import type { Application } from '../application.ts'

/** Updates the colours of all open windows. Called when the site's or the system's theme has changed. */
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
