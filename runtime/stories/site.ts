import { createServer, type IncomingMessage, type ServerResponse } from 'node:http'
import type { AddressInfo } from 'node:net'
import { app } from 'electron'

/** The time limit for a story. After it, the story waits for something that never comes. */
const STORY_MS = 60_000

/** Returns the text of the response, or undefined if it writes the response itself. */
type Answer = (request: IncomingMessage, response: ServerResponse) => string | undefined

/** Serves a small site on its own port. It doesn't keep the process alive. */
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

/** Runs a story when the application is ready. A successful story ends the process itself. */
export async function tell(story: () => Promise<void>): Promise<void> {
  const fail = (reason: unknown) => {
    console.error(reason)
    process.exit(1)
  }
  setTimeout(() => fail('The story waits for something that never comes'), STORY_MS).unref()
  await app.whenReady()
  await story().catch(fail)
}
