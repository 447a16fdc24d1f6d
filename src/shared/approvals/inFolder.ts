/**
 * Where the paths of an agent's request lie, judged by their text alone: the files need not exist, and looking at them
 * could already do harm. In doubt a path lies outside.
 */

/** A project folder on Windows: on a drive or on another computer. */
function isWindowsFolder(folder: string): boolean {
  return /^(?:[A-Za-z]:|[\\/]{2})/.test(folder)
}

/** The drive, or the computer and its share, that a Windows path begins with. */
function windowsRoot(path: string): string {
  const root = /^[A-Za-z]:(?=[\\/]|$)|^[\\/]{2}[^\\/]+[\\/]+[^\\/]+/.exec(path)?.[0] ?? ''
  return root.toLowerCase().replace(/[\\/]+/g, '/')
}

function isAbsolute(path: string, folder: string): boolean {
  return (isWindowsFolder(folder) ? /^(?:[A-Za-z]:|[\\/])/ : /^(?:[A-Za-z]:[\\/]|\/|\\\\)/).test(path)
}

function partsOf(path: string, windows: boolean): string[] {
  const parts = path.split(windows ? /[\\/]+/ : /\/+/).filter((part) => part !== '')
  return windows && /^[A-Za-z]:$/.test(parts[0] ?? '') ? parts.slice(1) : parts
}

/** The path from the folder, with `/`, and `.` for the folder itself; none when the path does not lead into it. */
export function relativeToFolder(path: string, folder: string): string | undefined {
  const windows = isWindowsFolder(folder)
  if (path === '' || (windows && isAbsolute(path, folder) && windowsRoot(path) !== windowsRoot(folder)))
    return undefined
  const above = partsOf(folder, windows)
  const parts = partsOf(path, windows)
  const fold = (part = '') => (windows ? part.toLowerCase() : part)
  if (above.length === 0 || above.some((part, i) => fold(part) !== fold(parts[i]))) return undefined
  const rest = parts.slice(above.length)
  return rest.includes('..') ? undefined : rest.join('/') || '.'
}

/** What a shell puts another place for: somebody's home, or a variable. A name like `$id.tsx` is none. */
const EXPANDED = /^(?:~[^\\/]*|\$(?:\w+|env:\w+|\{[^}]*\})|%[^%\\/]+%)(?:[\\/]|$)/i

/** The path of a `file:` address. One that cannot be read leads anywhere. */
function pathOfAddress(address: string): string {
  try {
    const { host, pathname } = new URL(address)
    const path = decodeURIComponent(pathname).replace(/^\/(?=[A-Za-z]:)/, '')
    return host ? `//${host}${path}` : path
  } catch {
    return '..'
  }
}

export function outsideFolder(path: string, folder: string): boolean {
  if (path === '' || folder === '') return false
  if (/^file:/i.test(path)) return relativeToFolder(pathOfAddress(path), folder) === undefined
  if (EXPANDED.test(path)) return true
  if (!isAbsolute(path, folder)) return path.split(/[\\/]/).includes('..')
  return relativeToFolder(path, folder) === undefined
}
