/** Runs the application with an agent that is always working in every window. */
import { once } from 'node:events'
import { setTimeout as wait } from 'node:timers/promises'
import { app } from 'electron'

import { launch } from '../../src/main/launch.ts'
import { start } from '../../src/main/start.ts'

launch((launched) => {
  const application = start(launched)
  Object.defineProperty(application.codeBridge, 'busy', { value: true })
  application.codeBridge.activity.workingFor = () => 1
  Object.assign(application.codeBridge, {
    stopOwner: () => console.log('agents: page gone'),
    shutdown: async (waitMs: number) => {
      console.log('agents: ending within', waitMs)
      // The further launch must come while this one ends, however long it takes.
      if (process.argv.includes('late')) await once(app, 'second-instance')
      if (process.argv.includes('twice')) await once(app, 'before-quit')
      await wait(100)
      console.log('agents: saved')
    },
    killNow: () => console.log('agents: killed'),
  })
})
