import { browser } from './browser.ts'
import { type PausedRequest, takeSession } from './page.ts'

interface Answer {
  status: number
  statusText: string
  headers: [string, string][]
  body: string
}

/** Pages that only lend their origin to one request: what they load is made up here. */
const lenders = new Set<string>()

/** Answers the one document that such a page loads. */
export function lend(paused: PausedRequest): boolean {
  if (!lenders.has(paused.frameId) || paused.resourceType !== 'Document') return false
  browser.tell('Fetch.fulfillRequest', {
    requestId: paused.requestId,
    responseCode: 200,
    responseHeaders: [{ name: 'Content-Type', value: 'text/html' }],
  })
  return true
}

/** Runs in the page, as text. */
async function fetchThere(url: string, init: RequestInit, body: string | undefined): Promise<Answer> {
  const bytes = body === undefined ? null : Uint8Array.from(atob(body), (letter) => letter.charCodeAt(0))
  const response = await fetch(url, { ...init, body: bytes })
  const blob = await response.blob()
  const data = await new Promise<string>((resolve) => {
    const reader = new FileReader()
    reader.onload = () => resolve(String(reader.result))
    reader.readAsDataURL(blob)
  })
  const { status, statusText } = response
  return { status, statusText, headers: [...response.headers], body: data.slice(data.indexOf(',') + 1) }
}

/**
 * Asks the network with the cookies of a session. Only a page may use those that scripts cannot read, so a hidden one of
 * the same origin does it.
 */
export async function fetchIn(
  context: Promise<string | undefined>,
  userAgent: string,
  url: string,
  init: RequestInit = {},
): Promise<Response> {
  const request = new Request(url, init)
  const body = request.body ? Buffer.from(await request.arrayBuffer()).toString('base64') : undefined
  const { targetId } = await browser.ask<{ targetId: string }>('Target.createTarget', {
    url: 'about:blank',
    hidden: true,
    browserContextId: await context,
  })
  const session = takeSession(targetId)
  lenders.add(targetId)
  const ask = <Result>(method: string, params: object = {}) => browser.ask<Result>(method, params, session)
  try {
    browser.tell('Emulation.setUserAgentOverride', { userAgent }, session)
    browser.tell('Runtime.runIfWaitingForDebugger', {}, session)
    await ask('Page.navigate', { url: new URL('/.runtime-request', url).href })
    const { method, credentials, redirect } = request
    const options = { method, credentials, redirect, headers: [...request.headers] }
    const args = [url, options, body].map((value) => JSON.stringify(value) ?? 'undefined').join(', ')
    const { result, exceptionDetails } = await ask<{ result: { value: Answer }; exceptionDetails?: object }>(
      'Runtime.evaluate',
      { expression: `(${fetchThere})(${args})`, awaitPromise: true, returnByValue: true },
    )
    if (exceptionDetails) throw new TypeError('Failed to fetch')
    const { status, statusText, headers, body: text } = result.value
    const bytes = [204, 205, 304].includes(status) ? null : Buffer.from(text, 'base64')
    return new Response(bytes, { status, statusText, headers })
  } finally {
    lenders.delete(targetId)
    browser.tell('Target.closeTarget', { targetId })
  }
}
