/*
 * Relaunches itself once with its own process id, so that the second run can print whether the
 * first still exists.
 */
import { existsSync } from 'node:fs'
import { app } from 'electron'

app.setPath('userData', process.env.STORY_FOLDER ?? '')
if (process.argv[2] === undefined) {
  console.log('first')
  app.relaunch({ args: [process.argv[1] ?? '', String(process.pid)] })
} else console.log(`second ${existsSync(`/proc/${process.argv[2]}/cwd`) ? 'beside' : 'after'} it`)
app.quit()
