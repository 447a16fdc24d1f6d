import { browser } from './browser.ts'
import type { PausedRequest } from './page.ts'
import { takeSession } from './targets.ts'

interface Answer {
  status: number
  statusText: string
  headers: [string, string][]
  body: string
}

/** The target ids of hidden pages that are opened only for their origin. Their document is made here, not loaded. */
const lenders = new Set<string>()

/** Answers a hidden page's request for its document with an empty one. Returns false for every other request. */
export function lend(paused: PausedRequest): boolean {
  if (!lenders.has(paused.frameId) || paused.resourceType !== 'Document') return false
  browser.tell('Fetch.fulfillRequest', {
    requestId: paused.requestId,
    responseCode: 200,
    responseHeaders: [{ name: 'Content-Type', value: 'text/html' }],
  })
  return true
}

/** Sends the request from the hidden page, where this function runs as text. */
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

export interface Lender {
  session: string
  run<Result>(run: (...args: never[]) => Result | Promise<Result>, ...given: unknown[]): Promise<Result>
  close(): void
}

/** Opens a hidden page at an address, with an empty document instead of the real one. */
export async function openAt(context: string | undefined, userAgent: string, url: string): Promise<Lender> {
  const { targetId } = await browser.ask<{ targetId: string }>('Target.createTarget', {
    url: 'about:blank',
    hidden: true,
    browserContextId: context,
  })
  // Hidden pages are not attached automatically.
  await browser.ask('Target.attachToTarget', { targetId, flatten: true })
  const session = takeSession(targetId)
  lenders.add(targetId)
  browser.tell('Emulation.setUserAgentOverride', { userAgent }, session)
  browser.tell('Emulation.setFocusEmulationEnabled', { enabled: true }, session)
  await browser.ask('Page.navigate', { url }, session)
  return {
    session,
    async run<Result>(run: (...args: never[]) => Result | Promise<Result>, ...given: unknown[]) {
      const args = given.map((value) => JSON.stringify(value) ?? 'undefined').join(', ')
      const { result, exceptionDetails } = await browser.ask<{ result: { value: Result }; exceptionDetails?: object }>(
        'Runtime.evaluate',
        { expression: `(${run})(${args})`, awaitPromise: true, returnByValue: true },
        session,
      )
      if (exceptionDetails) throw new Error('The page could not do it')
      return result.value
    },
    close() {
      lenders.delete(targetId)
      browser.tell('Target.closeTarget', { targetId })
    },
  }
}

/** Runs a function in a hidden page that is opened at this address. */
export async function runAt<Result>(
  context: string | undefined,
  userAgent: string,
  url: string,
  run: (...args: never[]) => Promise<Result>,
  ...given: unknown[]
): Promise<Result> {
  const page = await openAt(context, userAgent, url)
  return page.run(run, ...given).finally(() => page.close())
}

/**
 * Sends a request with the cookies of a session. Scripts can't read `HttpOnly` cookies, but a page's requests carry
 * them, so a hidden page of the same origin sends the request.
 */
export async function fetchIn(
  context: Promise<string | undefined>,
  userAgent: string,
  url: string,
  init: RequestInit = {},
): Promise<Response> {
  const request = new Request(url, init)
  const body = request.body ? Buffer.from(await request.arrayBuffer()).toString('base64') : undefined
  const { method, credentials, redirect } = request
  const options = { method, credentials, redirect, headers: [...request.headers] }
  const page = new URL('/.runtime-request', url).href
  const answer = await runAt(await context, userAgent, page, fetchThere, url, options, body).catch(() => {
    throw new TypeError('Failed to fetch')
  })
  const bytes = [204, 205, 304].includes(answer.status) ? null : Buffer.from(answer.body, 'base64')
  return new Response(bytes, answer)
}
