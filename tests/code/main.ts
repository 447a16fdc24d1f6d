/** Runs the application. The story can read the agent's state without a page. */

import type { Application } from '../../src/main/application.ts'
import { launch } from '../../src/main/launch.ts'
import { start } from '../../src/main/start.ts'

let application: Application

launch((launched) => {
  application = start(launched)
})

export const agentStatus = () => application.codeBridge.account.status()
