import { DESKTOP_IPC } from '../../shared/channels.ts'
import { readSetupStep } from '../../shared/core/desktopSettings.ts'
import { readWelcomeRequest, WELCOME_IPC, WELCOME_PAGE } from '../../shared/onboarding/welcome.ts'
import type { Application } from '../application.ts'
import { log } from '../core/log.ts'
import type { Checks } from './checks.ts'
import { type Check, type Ipc, refused } from './ipc.ts'

/** What the welcome page says, and the site's pages that lead to it. */
export function registerOnboardingRoutes(ipc: Ipc, { onboarding, pages }: Application, checks: Checks): void {
  const page: Check = ({ sender, frameUrl = '' }) => {
    if (!onboarding.isPage(sender) || URL.parse(frameUrl)?.pathname !== `/${WELCOME_PAGE}.html`) throw refused()
  }
  ipc.onShell(WELCOME_IPC.ready, { page, run: () => onboarding.push() })
  ipc.onShell(WELCOME_IPC.request, {
    page,
    read: readWelcomeRequest,
    run: (request) => onboarding.request(request),
  })

  ipc.handle(DESKTOP_IPC.openSetup, {
    page: ({ sender }) => {
      if (!pages.showsCode(sender) && !pages.showsSettings(sender)) throw refused()
    },
    read: readSetupStep,
    person: checks.clickedFor('open-setup', 'setup.noGesture', 'refused'),
    run: (step) => {
      log.info('assistant rouvert depuis la page à l’étape', step)
      onboarding.open(step)
    },
  })
}
