/** An application that only records what is handed over to it. */
import { setTimeout as wait } from 'node:timers/promises'
import { app } from 'electron'

import type { HandOver } from '../../src/main/core/launch.ts'
import { launch } from '../../src/main/launch.ts'

const tell = (kind: string) => (what?: unknown) => console.log(`@ ${kind} ${what ?? ''}`.trim())

function receive(handOver: HandOver): void {
  handOver.showMain = tell('main window')
  handOver.receiveLinks((link) => {
    tell('link')(link)
    // Neither of these errors may end the application.
    if (link.endsWith('/throw')) throw new Error('thrown by a receiver')
    if (link.endsWith('/reject')) Promise.reject(new Error('rejected by a receiver'))
  })
  handOver.receiveFolders(tell('folder'))
  handOver.receiveFiles(tell('files'))
  handOver.receiveTasks(tell('task'))
  tell('ready')()
}

launch(({ handOver }) => receive(handOver))

// macOS sends these events while the main file is still loading.
const event = { preventDefault() {} }
if (process.env.EARLY) {
  app.emit('open-url', event, 'kivoai://c/early')
  app.emit('open-file', event, '/early.pdf')
  await wait(50)
}
