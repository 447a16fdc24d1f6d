import { alongPath, isFile } from '../core/findPrograms.ts'
import { runProgram } from '../core/runProgram.ts'

const LIMITS = { timeoutMs: 3000, maxBytes: 65_536 }
const ASK = [
  ...['call', '--session', '--dest', 'org.freedesktop.DBus', '--object-path', '/org/freedesktop/DBus'],
  ...['--method', 'org.freedesktop.DBus.NameHasOwner', 'org.kde.StatusNotifierWatcher'],
]

/** Returns true when this Linux desktop shows the tray icons of programs. Many don't. */
export async function desktopShowsTrays(): Promise<boolean> {
  const gdbus = alongPath('gdbus', process.env, process.platform).find(isFile)
  if (!gdbus) return false
  const { code, stdout } = await runProgram(gdbus, ASK, LIMITS)
  return code === 0 && /\btrue\b/.test(stdout.toString())
}
