/** Runs the application on a system where a page's process continues when it should end, for a set time or forever. */
import { app } from 'electron'

import { launch } from '../../src/main/launch.ts'
import { start } from '../../src/main/start.ts'

const { ENDS_AFTER_MS } = process.env

app.on('web-contents-created', (_event, contents) => {
  const end = contents.forcefullyCrashRenderer.bind(contents)
  contents.forcefullyCrashRenderer = () => {
    if (ENDS_AFTER_MS) setTimeout(end, Number(ENDS_AFTER_MS))
  }
})
launch(start)
