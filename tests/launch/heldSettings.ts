/** Runs the application while another program blocks its settings file, until the story releases it. */
import fs from 'node:fs'
import { syncBuiltinESMExports } from 'node:module'
import type { Application } from '../../src/main/application.ts'

/**
 * Read by both replacements below at each call, so one change releases reading and renaming
 * together.
 */
let isHeld = true
const read = fs.readFileSync
fs.readFileSync = ((file: fs.PathLike, ...rest: []) => {
  if (isHeld && String(file).endsWith('settings.json')) {
    throw Object.assign(new Error('EBUSY: resource busy or locked'), { code: 'EBUSY' })
  }
  return read(file, ...rest)
}) as typeof read
const rename = fs.renameSync
fs.renameSync = (from, to) => {
  // Covers the settings file and its “.unreadable” name, so it can neither be replaced nor moved
  // aside.
  if (isHeld && /settings\.json(\.unreadable)?$/.test(String(to))) {
    throw Object.assign(new Error('EBUSY: resource busy or locked'), { code: 'EBUSY' })
  }
  rename(from, to)
}
// Without this call, named imports from node:fs would still get the original functions.
syncBuiltinESMExports()

/**
 * Loaded dynamically because static imports would run before the replacements above.
 */
const { launch } = await import('../../src/main/launch.ts')
const { start } = await import('../../src/main/start.ts')
const { Updater } = await import('../../src/main/updates/updater.ts')

let updates = false
const { setEnabled } = Updater.prototype
// Notes the latest wish and passes it on, so the updater behaves as usual.
Updater.prototype.setEnabled = function (on) {
  updates = on
  setEnabled.call(this, on)
}
let application: Application | undefined
launch((launched) => {
  application = start(launched)
})

export function letGo(): void {
  isHeld = false
}

export const takesUpdates = () => updates
/**
 * The stored value is false, so this turns true once the file has been read.
 */
export const hasSettings = () => application?.context.settings.get().autoUpdate === false
