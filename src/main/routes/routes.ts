import type { Application } from '../application.ts'
import { registerCaptureRoutes } from './capture.ts'
import { checksOf } from './checks.ts'
import { registerCodeRoutes } from './code.ts'
import { registerDesktopRoutes } from './desktop.ts'
import { registerDocumentRoutes } from './documents.ts'
import type { Ipc } from './ipc.ts'
import { registerKivoBotRoutes } from './kivoBot.ts'
import { registerOnboardingRoutes } from './onboarding.ts'
import { registerPanelRoutes } from './panels.ts'
import { registerPreviewRoutes } from './previews.ts'
import { registerQuickRoutes } from './quick.ts'
import { registerShellRoutes } from './shell.ts'
import { registerSiteRoutes } from './site.ts'

/** Registers the routes for the messages of all pages. */
export function registerRoutes(ipc: Ipc, application: Application): void {
  const checks = checksOf(application)
  registerSiteRoutes(ipc, application, checks)
  registerShellRoutes(ipc, application)
  registerCodeRoutes(ipc, application, checks)
  registerDocumentRoutes(ipc, application, checks)
  registerDesktopRoutes(ipc, application, checks)
  registerQuickRoutes(ipc, application, checks)
  registerCaptureRoutes(ipc, application, checks)
  registerPanelRoutes(ipc, application, checks)
  registerPreviewRoutes(ipc, application, checks)
  registerKivoBotRoutes(ipc, application, checks)
  registerOnboardingRoutes(ipc, application)
}
