import { DESKTOP_IPC } from '../../shared/channels.ts'
import { readSetupStep } from '../../shared/core/desktopSettings.ts'
import { readWelcomeRequest, WELCOME_IPC, WELCOME_PAGE } from '../../shared/onboarding/welcome.ts'
import { t } from '../../shared/texts/messages.ts'
import type { Application } from '../application.ts'
import { log } from '../core/log.ts'
import { BridgeError, type Check, type Ipc, type Message, refused } from './ipc.ts'

/** Registers the messages of the welcome page, and the site's request to open it. */
export function registerOnboardingRoutes(ipc: Ipc, { context, gestures, onboarding, pages }: Application): void {
  const page: Check<Message> = ({ sender, frameUrl = '' }) => {
    if (!onboarding.isPage(sender) || URL.parse(frameUrl)?.pathname !== `/${WELCOME_PAGE}.html`) throw refused()
  }
  ipc.onShell(WELCOME_IPC.ready, { page, run: () => onboarding.push() })
  ipc.onShell(WELCOME_IPC.request, {
    page,
    read: readWelcomeRequest,
    run: (request) => onboarding.request(request),
  })

  ipc.handle(DESKTOP_IPC.openSetup, {
    page: ({ owner }) => {
      if (!pages.showsCode(owner) && !pages.showsSettings(owner)) throw refused()
    },
    read: readSetupStep,
    // Enter doesn't count, because it sends messages on the Code page.
    person: ({ owner }) => {
      if (!gestures.takePointer(owner, 'open-setup'))
        throw new BridgeError('refused', t(context.lang, 'setup.noGesture'))
    },
    run: (step) => {
      log.info('assistant rouvert depuis la page à l’étape', step)
      onboarding.open(step)
    },
  })
}
