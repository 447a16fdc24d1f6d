import { realpathSync } from 'node:fs'
import { readFile, stat } from 'node:fs/promises'
import path from 'node:path'

import { insideReal, isInsideRoot, plainRealPath } from '../../shared/core/pathRules.ts'
import { hasGitSegment, realInGit } from '../../shared/panels/paths.ts'
import { PREVIEW_ID, relativePreviewPath } from '../../shared/previews/preview.ts'
import { diskNetworkLink } from '../core/networkLinks.ts'

const MAX_FILE = 64 * 1024 * 1024

const TEXT = '; charset=utf-8'
const TYPES: Readonly<Record<string, string>> = {
  html: `text/html${TEXT}`,
  htm: `text/html${TEXT}`,
  js: `text/javascript${TEXT}`,
  mjs: `text/javascript${TEXT}`,
  css: `text/css${TEXT}`,
  json: `application/json${TEXT}`,
  map: `application/json${TEXT}`,
  txt: `text/plain${TEXT}`,
  md: `text/plain${TEXT}`,
  svg: 'image/svg+xml',
  png: 'image/png',
  jpg: 'image/jpeg',
  jpeg: 'image/jpeg',
  gif: 'image/gif',
  webp: 'image/webp',
  avif: 'image/avif',
  ico: 'image/x-icon',
  woff: 'font/woff',
  woff2: 'font/woff2',
  ttf: 'font/ttf',
  wasm: 'application/wasm',
  mp4: 'video/mp4',
  webm: 'video/webm',
  mp3: 'audio/mpeg',
  wav: 'audio/wav',
}

function previewContentType(file: string): string {
  const ending = file.slice(file.lastIndexOf('.') + 1).toLowerCase()
  return file.includes('.') && Object.hasOwn(TYPES, ending) ? (TYPES[ending] ?? '') : 'application/octet-stream'
}

/** The types of files that make up a page. They are served even if their name looks like a secret's. */
const PAGE_PART = /^(?:text\/(?:html|css|javascript)|image\/|font\/|video\/|audio\/|application\/wasm)/

/** The names of files with settings or keys. */
const SECRET = /\.env(?:\.|$)|\.(?:pem|key|p12|pfx|keystore)$|^id_(?:rsa|ed25519|ecdsa)/i

/** Whether the file may hold secrets of the project. A page doesn't need them, and its scripts could send them away. */
function holdsSecret(file: string): boolean {
  const name = path.basename(file)
  return name.startsWith('.') || (SECRET.test(name) && !PAGE_PART.test(previewContentType(file)))
}

const realOf = (file: string) => plainRealPath(realpathSync.native(file))

/**
 * Returns the real file behind a path of the folder, or undefined if it may not be shown. Links to other computers are
 * refused before they are followed. The git history is refused because it may hold deleted secrets. Secrets are
 * recognised by the name of the real file.
 */
export async function resolveFile(folder: string, rel: string): Promise<string | undefined> {
  try {
    const root = realOf(folder)
    const follow = (target: string) => {
      const leadsAway = diskNetworkLink(target, root, root) !== undefined
      return isInsideRoot(root, target, path) && !leadsAway ? realOf(target) : undefined
    }
    if (hasGitSegment(rel)) return undefined
    let file = follow(path.join(root, rel))
    if (file && (await stat(file)).isDirectory()) {
      const isInside = insideReal(root, file, path)
      file = isInside ? follow(path.join(file, 'index.html')) : undefined
    }
    if (!file || !insideReal(root, file, path) || realInGit(root, file, path)) return undefined
    if (holdsSecret(file)) return undefined
    const found = await stat(file)
    return found.isFile() && found.size <= MAX_FILE ? file : undefined
  } catch {
    return undefined
  }
}

const notFound = () => new Response('Introuvable', { status: 404, headers: { 'Content-Type': `text/plain${TEXT}` } })

/** Returns a file of the preview's folder. Every problem gets the same response, "not found". */
export async function serve(
  request: Pick<Request, 'url' | 'method'>,
  folderOf: (previewId: string) => string | undefined,
): Promise<Response> {
  const url = URL.parse(request.url)
  const folder = url && PREVIEW_ID.test(url.host) ? folderOf(url.host) : undefined
  const rel = relativePreviewPath(url?.pathname.replace(/^\/+/, ''))
  const isAsked = request.method === 'GET' || request.method === 'HEAD'
  const file = isAsked && folder && rel !== undefined ? await resolveFile(folder, rel) : undefined
  if (!file || !folder || !url || rel === undefined) return notFound()
  try {
    // The page of a folder needs an address that ends with "/". Otherwise its relative links would be wrong.
    if (!url.pathname.endsWith('/') && realOf(path.join(folder, rel)) !== file) {
      // A second "/" at the start would make the rest a host name.
      const address = `${url.pathname.replace(/^\/+/, '/')}/${url.search}`
      return new Response(null, { status: 302, headers: { Location: address, 'Cache-Control': 'no-store' } })
    }
    const body = request.method === 'GET' ? await readFile(file) : null
    const headers = {
      'Content-Type': previewContentType(file),
      'Cache-Control': 'no-store',
      'X-Content-Type-Options': 'nosniff',
    }
    return new Response(body, { headers })
  } catch {
    return notFound()
  }
}
