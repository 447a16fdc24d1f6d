import { alongPath, isFile } from '../core/findPrograms.ts'
import { runProgram } from '../core/runProgram.ts'

const LIMITS = { timeoutMs: 3000, maxBytes: 65_536 }
const ASK = [
  ...['call', '--session', '--dest', 'org.freedesktop.DBus', '--object-path', '/org/freedesktop/DBus'],
  ...['--method', 'org.freedesktop.DBus.NameHasOwner', 'org.kde.StatusNotifierWatcher'],
]

/** Whether this Linux desktop has a place that shows the icons of programs. Many have none. */
export async function desktopShowsTrays(): Promise<boolean> {
  const gdbus = alongPath('gdbus', process.env, process.platform).find(isFile)
  if (!gdbus) return false
  const { code, stdout } = await runProgram(gdbus, ASK, LIMITS)
  return code === 0 && /\btrue\b/.test(stdout.toString())
}
