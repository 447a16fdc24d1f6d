/*
 * Supplies Electron's power save blocker and the reasons to stay awake. `input` reads the current
 * values at each call, so a changed setting or a new recording counts without rebuilding these
 * deps.
 */
import { powerSaveBlocker } from 'electron'

import type { Application } from '../application.ts'
import type { KeepAwakeDeps } from '../system/keepAwake.ts'

export function keepAwakeDeps(application: Application): KeepAwakeDeps {
  const { codeBridge, context } = application
  return {
    blocker: powerSaveBlocker,
    input: () => ({
      enabled: context.settings.get().keepAwake,
      codeWorking: codeBridge.activity.awakeFor(),
      recording: application.meetings.light !== null,
      kivoBot: application.kivoBotPc.taskRuns,
    }),
  }
}
