/** The application with the agent's sign-in, which begins when the story says so. */
import { launch } from '../../src/main/launch.ts'
import type { Slots } from '../../src/main/slots.ts'
import { start } from '../../src/main/start.ts'
import { kivoCommand, signInAgent } from '../../src/main/wiring/agentCommand.ts'

let slots: Slots

launch((launched) => {
  slots = start(launched)
})

export const signIn = () => {
  const command = kivoCommand(slots.basis)
  return command && signInAgent(slots, command)
}
