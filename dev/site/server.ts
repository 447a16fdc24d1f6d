import { readFileSync } from 'node:fs'
import { createServer, type IncomingMessage, type ServerResponse } from 'node:http'
import { createServer as createSecureServer } from 'node:https'
import type { AddressInfo } from 'node:net'
import { join } from 'node:path'
import { text } from 'node:stream/consumers'
import { buildSync } from 'esbuild'
import { serveFile } from './file.ts'
import { TaskServer } from './taskServer.ts'

/** The chat site that Kivo Desktop needs, for `npm start` and tests. `node dev/site/server.ts` starts it alone. */
export interface DevSite {
  origin: string
  /** Handles a request instead of the site if it returns true: a slow network, a dead server, a redirect. */
  intercept: ((request: IncomingMessage, response: ServerResponse) => boolean) | undefined
  /** The part of the service that gives tasks to computers. */
  readonly bot: TaskServer
  close(): Promise<void>
}

const folder = import.meta.dirname
const file = (name: string) => readFileSync(join(folder, name))

function script(): string {
  const entryPoints = [join(folder, 'site.ts')]
  const define = { FORCED_LANGUAGE: JSON.stringify(process.env.KIVOAI_DESKTOP_LANG ?? '') }
  const { outputFiles } = buildSync({
    entryPoints,
    bundle: true,
    write: false,
    format: 'esm',
    target: 'es2024',
    define,
  })
  return outputFiles[0]?.text ?? ''
}

/** The site's script. It is built only once, because a test starts many sites. */
let built: string | undefined

const STATIC: Record<string, [type: string, read: () => string | Buffer]> = {
  '/static/site.css': ['text/css', () => file('site.css')],
  '/static/site.js': [
    'text/javascript',
    () => {
      built ??= script()
      return built
    },
  ],
  '/static/symbol.svg': ['image/svg+xml', () => readFileSync(join(folder, '../../assets/kivo.svg'))],
}

/** Signs in or out, or returns the account. Scripts can't read the session's cookie, as on any site with accounts. */
async function serveSession(request: IncomingMessage, response: ServerResponse): Promise<void> {
  const cookie = /(?:^|; )token=([^;]+)/.exec(request.headers.cookie ?? '')?.[1]
  if (request.method === 'POST') {
    const session = encodeURIComponent(await text(request))
    response.setHeader('Set-Cookie', `token=${session}; Path=/; HttpOnly; SameSite=Lax; Max-Age=2592000`).end()
  } else if (request.method === 'DELETE') {
    response.setHeader('Set-Cookie', 'token=; Path=/; HttpOnly; Max-Age=0').end()
  } else if (cookie) response.end(decodeURIComponent(cookie))
  else response.writeHead(401).end()
}

async function answer(bot: TaskServer, request: IncomingMessage, response: ServerResponse): Promise<void> {
  const { pathname } = new URL(request.url ?? '/', 'http://site')
  const found = STATIC[pathname]
  if (found) response.setHeader('Content-Type', `${found[0]}; charset=utf-8`).end(found[1]())
  else if (pathname === '/api/session') await serveSession(request, response)
  else if (pathname === '/api/file') await serveFile(response)
  else if (await bot.answer(request, response, pathname)) return
  else if (/^\/(api|static)\//.test(pathname)) response.writeHead(404).end()
  // Every other address is a page, which the site's script draws.
  else response.setHeader('Content-Type', 'text/html; charset=utf-8').end(file('index.html'))
}

/** Starts the site. It uses HTTPS if `pem` contains a certificate and its key. */
export async function startSite({ port = 0, pem = '' } = {}): Promise<DevSite> {
  const serve = (request: IncomingMessage, response: ServerResponse) => {
    if (site.intercept?.(request, response)) return
    answer(site.bot, request, response).catch((error: unknown) => response.writeHead(500).end(String(error)))
  }
  const server = pem ? createSecureServer({ key: pem, cert: pem }, serve) : createServer(serve)
  const site: DevSite = {
    origin: '',
    intercept: undefined,
    bot: new TaskServer(),
    close: () =>
      new Promise((resolve) => {
        site.bot.close()
        server.close(() => resolve())
        server.closeAllConnections()
      }),
  }
  server.on('upgrade', (request, socket, head) => site.bot.upgrade(request, socket, head))
  await new Promise<void>((resolve, reject) => {
    server.once('error', reject)
    server.listen(port, '127.0.0.1', resolve)
  })
  site.origin = `${pem ? 'https' : 'http'}://127.0.0.1:${(server.address() as AddressInfo).port}`
  return site
}

if (import.meta.main) {
  const { origin } = await startSite({ port: Number(process.env.PORT ?? 5173) })
  console.log(origin)
}
