import { createServer, type IncomingMessage, type ServerResponse } from 'node:http'
import type { AddressInfo } from 'node:net'
import { app } from 'electron'

/** A story that still runs after that time waits for something that never comes. */
const STORY_MS = 60_000

/** What it returns is the answer; without that it answers by itself. */
type Answer = (request: IncomingMessage, response: ServerResponse) => string | undefined

/** A small site on a port of its own. It never keeps the process. */
export async function serve(pages: Record<string, string | Answer>): Promise<string> {
  const server = createServer((request, response) => {
    const page = pages[request.url ?? '/']
    response.setHeader('Content-Type', 'text/html; charset=utf-8')
    if (page === undefined) response.statusCode = 404
    const text = typeof page === 'function' ? page(request, response) : page
    if (text !== undefined) response.end(text)
    else if (page === undefined) response.end()
  })
  await new Promise<void>((resolve) => server.listen(0, '127.0.0.1', resolve))
  server.unref()
  return `http://127.0.0.1:${(server.address() as AddressInfo).port}`
}

/** Runs a story once the application is ready. It ends the process itself when all went well. */
export async function tell(story: () => Promise<void>): Promise<void> {
  const fail = (reason: unknown) => {
    console.error(reason)
    process.exit(1)
  }
  setTimeout(() => fail('The story waits for something that never comes'), STORY_MS).unref()
  await app.whenReady()
  await story().catch(fail)
}
