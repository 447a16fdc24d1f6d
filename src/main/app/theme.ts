import type { Application } from '../application.ts'

/** Paints everything that is open in the colours of now: the site changed its own, or the system did. */
export function applyTheme({ aboutWindow, codePanels, onboarding, quickWindow, trustedFolders }: Application): void {
  quickWindow.applyTheme()
  codePanels.applyTheme()
  onboarding.applyTheme()
  aboutWindow.applyTheme()
  trustedFolders.refresh()
}
