/** The application on a system where the process of a page goes on when it should end. */
import { app } from 'electron'

import { launch } from '../../src/main/launch.ts'
import { start } from '../../src/main/start.ts'

app.on('web-contents-created', (_event, contents) => {
  contents.forcefullyCrashRenderer = () => {}
})
launch(start)
