/** The application with the agent's sign-in, which begins with each further launch. */
import { app } from 'electron'

import { launch } from '../../src/main/launch.ts'
import { start } from '../../src/main/start.ts'
import { kivoCommand, signInAgent } from '../../src/main/wiring/agentCommand.ts'

launch((launched) => {
  const slots = start(launched)
  app.on('second-instance', async () => {
    const command = kivoCommand(slots.basis)
    console.log('signed in:', command && (await signInAgent(slots, command)))
  })
})
