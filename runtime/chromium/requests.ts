import { browser, type Listener } from './browser.ts'
import { lend } from './fetcher.ts'
import type { Page, PausedRequest } from './page.ts'
import { acceptPages, attached, detached, pages, stillborn } from './targets.ts'

/**
 * The sender of a request: a page, or a worker that several pages share. For a worker, only the browser context and the
 * address of its script are known.
 */
export type Sender = { page: Page } | { context: string | undefined; url: string }

/** Answers a request instead of the network. If it returns undefined, the request goes to the network. */
export type Responder = (sender: Sender, paused: PausedRequest) => Promise<Response | 'refused' | undefined>

interface TargetInfo {
  type: string
  url: string
  browserContextId?: string
}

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

/** Finds the sender of a request. For shared and service workers, `frameId` is the id of their target. */
async function senderOf({ frameId }: PausedRequest): Promise<Sender | 'runtime' | undefined> {
  const page = pages.get(frameId)
  if (page) return { page }
  const found = browser.ask<{ targetInfo: TargetInfo }>('Target.getTargetInfo', { targetId: frameId })
  const info = await found.then(
    ({ targetInfo }) => targetInfo,
    () => undefined,
  )
  if (info?.type === 'page') return 'runtime'
  return info && { context: info.browserContextId, url: info.url }
}

async function decide(paused: PausedRequest): Promise<void> {
  const { requestId } = paused
  if (paused.responseStatusCode !== undefined) {
    pages.get(paused.frameId)?.answered(paused)
    browser.tell('Fetch.continueRequest', { requestId })
    return
  }
  if (lend(paused)) return
  if (stillborn.has(paused.frameId)) {
    browser.tell('Fetch.failRequest', { requestId, errorReason: 'Aborted' })
    return
  }
  const sender = await senderOf(paused)
  if (sender === 'runtime') {
    browser.tell('Fetch.continueRequest', { requestId })
    return
  }
  // A request is refused if its sender no longer exists.
  const allowed = sender && (!('page' in sender) || (await sender.page.allows(paused)))
  const answer = allowed ? await respond(sender, paused) : 'refused'
  if (answer === 'refused') browser.tell('Fetch.failRequest', { requestId, errorReason: 'Aborted' })
  else if (answer) await fulfil(requestId, answer)
  else browser.tell('Fetch.continueRequest', { requestId })
}

/** Passes every request of every page to `responder`, and every download event to `hearDownload`. */
export function watchRequests(responder: Responder, hearDownload: Listener): void {
  respond = responder
  browser.listen(undefined, (method, params) => {
    if (method === 'Target.attachedToTarget') attached(params as Parameters<typeof attached>[0])
    if (method === 'Target.detachedFromTarget') detached(params as Parameters<typeof detached>[0])
    if (method.startsWith('Browser.download')) hearDownload(method, params)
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
