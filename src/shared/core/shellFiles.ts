// biome-ignore-all lint/correctness/noNodejsModules: finds files for the main process's page servers; no page bundles it.
import { extname, join, resolve, sep } from 'node:path'

export const PREVIEW_SCHEME = 'kivoai-preview'
export const DOC_SCHEME = 'kivoai-doc'

export type ContentTypes = Readonly<Record<string, string>>

/** The file types that the application's own pages may load, by extension. */
export const SHELL_TYPES: ContentTypes = {
  '.html': 'text/html; charset=utf-8',
  '.js': 'text/javascript; charset=utf-8',
  '.css': 'text/css; charset=utf-8',
  '.png': 'image/png',
  '.svg': 'image/svg+xml',
  '.woff2': 'font/woff2',
}

export const SHELL_CSP =
  "default-src 'none'; script-src 'self'; style-src 'self'; img-src 'self' data:; font-src 'self'; " +
  "base-uri 'none'; form-action 'none'; frame-ancestors 'none'"

export const PANELS_TYPES: ContentTypes = { ...SHELL_TYPES, '.ttf': 'font/ttf' }

/** The editor starts its language workers from blobs, and both the editor and the terminal add inline styles. */
export const PANELS_CSP =
  "default-src 'none'; script-src 'self'; style-src 'self' 'unsafe-inline'; img-src 'self' data: blob:; " +
  "font-src 'self' data:; worker-src blob:; connect-src 'none'; frame-src 'none'; object-src 'none'; " +
  "base-uri 'none'; form-action 'none'; frame-ancestors 'none'"

export const OCR_TYPES: ContentTypes = {
  '.html': 'text/html; charset=utf-8',
  '.js': 'text/javascript; charset=utf-8',
  '.wasm': 'application/wasm',
  '.gz': 'application/octet-stream',
}

export const OCR_CSP =
  "default-src 'none'; script-src 'self' 'wasm-unsafe-eval'; worker-src 'self'; connect-src 'self'; " +
  "base-uri 'none'; form-action 'none'; frame-ancestors 'none'"

interface ShellFile {
  readonly file: string
  readonly type: string
}

function decoded(path: string): string | undefined {
  try {
    return decodeURIComponent(path)
  } catch {
    return undefined
  }
}

/** Returns the file for a URL of the application's own pages, or undefined when it may not be served. */
export function resolveShellFile(
  address: unknown,
  root: string,
  scheme: string,
  types: ContentTypes = SHELL_TYPES,
  host = 'app',
): ShellFile | undefined {
  // Checks the raw text first, because `URL.parse` resolves dot segments and would hide them.
  if (typeof address !== 'string' || /\.\.|%2e|%5c|%00/i.test(address)) return undefined
  const url = URL.parse(address)
  if (url?.protocol !== `${scheme}:` || url.host !== host || url.username || url.password) return undefined
  const path = decoded(url.pathname)
  if (!path?.startsWith('/') || path.includes('\0') || path.includes('\\')) return undefined
  const segments = path.split('/').filter((segment) => segment !== '')
  if (segments.some((segment) => segment.startsWith('.'))) return undefined
  const type = types[extname(segments.at(-1) ?? '').toLowerCase()]
  if (type === undefined) return undefined
  const base = resolve(root)
  const file = join(base, ...segments)
  return file.startsWith(base + sep) ? { file, type } : undefined
}
