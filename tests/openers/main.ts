/** Runs the application on a computer whose editors and terminals are in the story's own folder. */

import type { Application } from '../../src/main/application.ts'
import { isFile } from '../../src/main/core/findPrograms.ts'
import { startProgram } from '../../src/main/core/startProgram.ts'
import { launch } from '../../src/main/launch.ts'
import { start } from '../../src/main/start.ts'
import { Openers } from '../../src/main/system/openers.ts'
import { openersDeps } from '../../src/main/wiring/openers.ts'

const root = process.env.STORY_PROGRAMS ?? ''

let laterMs = 0
const { now } = Date
Date.now = () => now() + laterMs
/** Lets time pass, because a page may open only a few programs in a short time. */
export const rest = () => {
  laterMs += 10_000
}

launch((launched) => {
  const { context, openers, platform }: Application = start(launched)
  const here = new Openers({
    ...openersDeps(context, platform),
    isProgram: (file) => isFile(root + file),
    start: (file, ...how) => startProgram(file.startsWith('/') ? root + file : file, ...how),
  })
  Object.assign(openers, {
    availableEditors: () => here.availableEditors(),
    openInEditor: (dir: string) => here.openInEditor(dir),
    openTerminal: (dir: string) => here.openTerminal(dir),
    openTrash: () => here.openTrash(),
  })
})
