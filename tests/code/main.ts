/** The application, which the story can ask for the state of the agent without a page. */
import { launch } from '../../src/main/launch.ts'
import type { Slots } from '../../src/main/slots.ts'
import { start } from '../../src/main/start.ts'

let slots: Slots

launch((launched) => {
  slots = start(launched)
})

export const agentStatus = () => slots.codeBridge?.status()
