/*
 * Recognises the quick task in launch arguments or in a data object, and gives undefined for
 * anything else.
 */
import { PROTOCOL } from '../config.ts'
import { isRecord } from './json.ts'

export const TASK_SWITCH = '--kivoai-task'
/** The launch arguments of the fixed tasks in the system's icon menus. */
export const ICON_TASK_ARG = { 'new-chat': `${PROTOCOL}://new`, quick: `${TASK_SWITCH}=quick` } as const
export type LaunchTask = 'quick'

export function taskArg(argv: readonly string[]): LaunchTask | undefined {
  // Case is ignored, so `--KIVOAI-TASK=QUICK` matches. Two task switches give undefined, even when
  // both say quick.
  const tasks = argv.map((argument) => argument.toLowerCase()).filter((text) => text.startsWith(`${TASK_SWITCH}=`))
  return tasks.length === 1 && tasks[0] === ICON_TASK_ARG.quick ? 'quick' : undefined
}

export function readTaskData(data: unknown): LaunchTask | undefined {
  return isRecord(data) && data.task === 'quick' ? 'quick' : undefined
}
