/** Parsers for the formats in which other programs put files on the clipboard. */

/** Returns the local or network path of a `file:` URL. */
export function fileUrlToPath(raw: string, platform: string): string | undefined {
  const text = raw.trim()
  const url = /^file:\/\//i.test(text) && !/[?#]/.test(text) ? URL.parse(text) : null
  const path = url && decoded(url.pathname)
  if (!url || !path) return undefined
  if (platform !== 'win32') return url.host === '' ? path : undefined
  if (url.host !== '') return `\\\\${url.host}${path.replaceAll('/', '\\')}`
  const [, drive, rest = '/'] = /^\/([a-z]:)(\/.*)?$/is.exec(path) ?? []
  return drive && drive + rest.replaceAll('/', '\\')
}

function decoded(path: string): string | undefined {
  try {
    return decodeURIComponent(path)
  } catch {
    return undefined
  }
}

/** Returns the paths of a `text/uri-list`, which has one address per line. */
export function pathsFromUriList(text: string, platform: string): string[] {
  const lines = text.split(/\r?\n/).filter((line) => !line.trim().startsWith('#'))
  const paths = lines.map((line) => fileUrlToPath(line, platform)).filter((path) => path !== undefined)
  return [...new Set(paths)]
}

/** Returns the path from `FileNameW`, an older Windows format with a single path that ends with a zero. */
export function pathFromFileNameW(bytes: Uint8Array): string | undefined {
  if (bytes.length < 4) return undefined
  const [path = ''] = new TextDecoder('utf-16le').decode(bytes).split('\0', 1)
  return path.trim() || undefined
}
