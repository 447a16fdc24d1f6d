import { isRecord } from './json.ts'
import { switchValues } from './launchSwitch.ts'

export const ATTACH_SWITCH = '--attach'
export const MAX_ATTACH_FILES = 10
export const MAX_ATTACH_PATH_LENGTH = 2048
/** One more than the limit, so that the receiver can tell when there were too many. */
export const MAX_ATTACH_PATHS = MAX_ATTACH_FILES + 1

export function attachArgs(argv: readonly string[]): string[] {
  return switchValues(argv, ATTACH_SWITCH)
    .filter((value) => value !== undefined)
    .slice(0, MAX_ATTACH_PATHS)
}

export function readAttachData(data: unknown): string[] {
  if (!isRecord(data) || !Array.isArray(data.attach)) return []
  const isPath = (path: unknown): path is string =>
    typeof path === 'string' && path !== '' && path.length <= 2 * MAX_ATTACH_PATH_LENGTH
  return data.attach.filter(isPath).slice(0, MAX_ATTACH_PATHS)
}
