import { browser } from './browser.ts'
import { lend } from './fetcher.ts'
import type { Page, PausedRequest } from './page.ts'
import { acceptPages, attached, detached, pages, stillborn } from './targets.ts'

/** Answers a request in place of the network, or lets it pass with undefined. */
export type Responder = (page: Page, paused: PausedRequest) => Promise<Response | 'refused' | undefined>

let respond: Responder = async () => undefined

async function fulfil(requestId: string, response: Response): Promise<void> {
  const body = Buffer.from(await response.arrayBuffer())
  browser.tell('Fetch.fulfillRequest', {
    requestId,
    responseCode: response.status,
    responseHeaders: [...response.headers].map(([name, value]) => ({ name, value })),
    body: body.toString('base64'),
  })
}

async function decide(paused: PausedRequest): Promise<void> {
  const { requestId } = paused
  const page = pages.get(paused.frameId)
  if (paused.responseStatusCode !== undefined) {
    page?.answered(paused)
    browser.tell('Fetch.continueRequest', { requestId })
    return
  }
  if (lend(paused)) return
  if (stillborn.has(paused.frameId)) {
    browser.tell('Fetch.failRequest', { requestId, errorReason: 'Aborted' })
    return
  }
  // Not a page of the application's (the desk, a worker that has just ended): it would hang without an answer.
  if (!page) {
    browser.tell('Fetch.continueRequest', { requestId })
    return
  }
  const answer = (await page.allows(paused)) ? await respond(page, paused) : 'refused'
  if (answer === 'refused') browser.tell('Fetch.failRequest', { requestId, errorReason: 'Aborted' })
  else if (answer) await fulfil(requestId, answer)
  else browser.tell('Fetch.continueRequest', { requestId })
}

/** Every request of every page passes here. */
export function watchRequests(responder: Responder): void {
  respond = responder
  browser.listen(undefined, (method, params) => {
    if (method === 'Target.attachedToTarget') attached(params as Parameters<typeof attached>[0])
    if (method === 'Target.detachedFromTarget') detached(params as Parameters<typeof detached>[0])
    if (method !== 'Fetch.requestPaused') return
    const paused = params as PausedRequest
    decide(paused).catch(() =>
      browser.tell('Fetch.failRequest', { requestId: paused.requestId, errorReason: 'Failed' }),
    )
  })
  const documents = { urlPattern: '*', resourceType: 'Document', requestStage: 'Response' }
  browser.tell('Fetch.enable', { patterns: [{ urlPattern: '*' }, documents] })
  acceptPages()
}
