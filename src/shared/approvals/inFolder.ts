/**
 * Decides from the text of a path whether it lies in the project folder. The file system is never read: the files may
 * not exist yet, and opening a path could already do harm. A path in doubt counts as outside.
 */

/** True for a project folder on Windows: on a drive or on a network share. */
function isWindowsFolder(folder: string): boolean {
  return /^(?:[A-Za-z]:|[\\/]{2})/.test(folder)
}

/** Returns the drive or the network share at the start of a Windows path, in one spelling. */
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

/**
 * Returns the path relative to the folder, with `/` as separator and `.` for the folder itself. Returns undefined when
 * the path leads elsewhere.
 */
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

/** Matches what a shell expands at the start of a path: `~` or a variable, but not a file name such as `$id.tsx`. */
const EXPANDED = /^(?:~[^\\/]*|\$(?:\w+|env:\w+|\{[^}]*\})|%[^%\\/]+%)(?:[\\/]|$)/i

/** Returns the path of a `file:` URL. An invalid URL becomes `..`, so it counts as outside the folder. */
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
