import { DESKTOP_IPC } from '../../shared/channels.ts'
import { readKivoBotState } from '../../shared/site/desktop.ts'
import type { Application } from '../application.ts'
import type { Checks } from './checks.ts'
import type { Ipc } from './ipc.ts'

/** Registers the requests of the bot's page about the tasks that this computer takes. */
export function registerKivoBotRoutes(ipc: Ipc, { kivoBotPc, pages }: Application, checks: Checks): void {
  const page = checks.mainWindow
  ipc.handle(DESKTOP_IPC.kivoBotSetState, {
    page: 'any',
    read: readKivoBotState,
    run: (state, { owner }) => {
      if (pages.isInMainWindow(owner)) kivoBotPc.setBot(state)
    },
  })
  ipc.handle(DESKTOP_IPC.kivoBotPcStatus, { page, run: () => kivoBotPc.status() })
  ipc.handle(DESKTOP_IPC.kivoBotPcPair, {
    page,
    person: checks.clicked(),
    run: (_, { owner }) => kivoBotPc.pair(owner),
  })
  ipc.handle(DESKTOP_IPC.kivoBotPcUnlink, {
    page,
    run: async (_, { owner }) => {
      await kivoBotPc.unlink(owner)
    },
  })
}
