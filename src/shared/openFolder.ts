import { isRecord } from './json.ts'
import { switchValues } from './launchSwitch.ts'

export const OPEN_FOLDER_SWITCH = '--open-folder'
export const MAX_OPEN_FOLDER_LENGTH = 2048
/** How long a page may start in a folder that was opened for it from outside, without a further question. */
export const OPEN_FOLDER_GRANT_MS = 180_000
export const OPEN_FOLDER_RATE = { max: 5, windowMs: 10_000 } as const

/** The folder that a launch was given. Several, or one without its value, are a mistake: then none is opened. */
export function openFolderArg(argv: readonly string[]): string | undefined {
  const values = switchValues(argv, OPEN_FOLDER_SWITCH)
  return values.length === 1 && values[0] ? values[0] : undefined
}

export function readOpenFolderData(data: unknown): string | undefined {
  const openFolder = isRecord(data) ? data.openFolder : undefined
  // Longer than a folder may be, so that one that is too long is refused with its reason instead of being lost.
  const fits = typeof openFolder === 'string' && openFolder !== '' && openFolder.length <= 2 * MAX_OPEN_FOLDER_LENGTH
  return fits ? openFolder : undefined
}
