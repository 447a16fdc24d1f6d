/** Runs the application, whose agent signs in when the story asks for it. */

import { kivoCommand } from '../../src/main/agent/kivoLauncher.ts'
import type { Application } from '../../src/main/application.ts'
import { launch } from '../../src/main/launch.ts'
import { start } from '../../src/main/start.ts'

let application: Application

launch((launched) => {
  application = start(launched)
})

export const signIn = () => {
  const command = kivoCommand(false)
  return command && application.agentSignIn.run(command)
}
