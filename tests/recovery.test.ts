/*
 * Makes the site fail in different ways and checks that the window shows its error screen, tries
 * again and finally shows the greeting. `site.intercept` decides what the development server
 * answers, while `kivo.call('pass', …)` moves the application's clock, so that minutes pass
 * without real waiting. The subtests of the first test share one running application and one site,
 * so they run in order, and each has to let the site answer again before it ends. What the screen
 * can't show, such as one more failed attempt, is read from the log or from the requests that the
 * server received.
 */
import assert from 'node:assert/strict'
import { readFile } from 'node:fs/promises'
import type { RequestListener, ServerResponse } from 'node:http'
import { join } from 'node:path'
import { test } from 'node:test'
import type { DevSite } from '../dev/site/server.ts'
import { startKivo } from './kivo.ts'
import { soon } from './soon.ts'

const SITE_PAGE = join(import.meta.dirname, '..', 'dev', 'site', 'index.html')
const GREETING = 'Bonjour, que puis-je faire pour vous ?'
const SILENT = { role: 'heading', name: 'Kivo AI ne répond pas' }
const RETRY = { role: 'button', name: 'Réessayer' }
const RETRYING = { role: 'button', name: 'Reconnexion…' }

/** The longest time between two retries, and the timeout of one retry. */
const PAUSE_MS = 30_000
/**
 * This holds while nothing of the page has come: after 19,999 ms the attempt still runs, after
 * 20,000 ms the button offers a new one.
 */
const PATIENCE_MS = 20_000
/** The timeout for the rest of a page that has begun to load. */
const SLOW_PATIENCE_MS = 3 * 60_000

/** Answers every request until `site.intercept` is removed. */
function answerAll(site: DevSite, answer: RequestListener): void {
  // Returning true tells the server that the request is taken care of, while false, as in
  // `beginPages`, leaves it to the site's usual answer.
  site.intercept = (request, response) => {
    answer(request, response)
    return true
  }
}

/** Sends only the beginning of each page. `begun` resolves when a page has requested what that beginning contains. */
function beginPages(site: Pick<DevSite, 'intercept'>): { pages: ServerResponse[]; begun: () => Promise<void> } {
  const pages: ServerResponse[] = []
  let hasBegun = false
  site.intercept = ({ url }, response) => {
    // The request for the stylesheet proves that the window has received and parsed the first
    // bytes, which the server's own write would not prove.
    if (url === '/begun') hasBegun = true
    if (url !== '/') return false
    pages.push(response)
    // The response is not ended, so the page goes on loading until a test ends it through `pages`.
    response.writeHead(200, { 'Content-Type': 'text/html' }).write('<link rel="stylesheet" href="/begun">')
    return true
  }
  return { pages, begun: () => soon('the page begins', () => hasBegun) }
}

const breakOff: RequestListener = (_, response) => response.destroy()

test('the window comes back by itself, whatever kept the site away', async (t) => {
  const { kivo, site } = await startKivo(t, { main: join(import.meta.dirname, 'recovery', 'main.ts') })
  // The length after a split is the number of warnings plus one. Only the comparison of two such
  // numbers counts.
  const failures = () => kivo.log.split('WARN chargement du site').length
  const loseSite = async () => {
    // The broken answers stay in place after `loseSite`, so each caller must set `site.intercept`
    // itself before the site can return.
    answerAll(site, breakOff)
    await kivo.key('Ctrl+R')
    await kivo.find(SILENT)
  }
  await kivo.find(GREETING)

  await t.test('a dead server', async () => {
    await loseSite()
    site.intercept = undefined
    // The longest pause is enough for at least one retry, however many failures came before.
    await kivo.call('pass', PAUSE_MS)
    await kivo.gone(SILENT)
    await kivo.find(GREETING)
  })

  // Each of these answers is a complete HTTP exchange, yet none brings the site: 204 has no page,
  // 502 has a page of its own and 302 leads to another address.
  for (const [name, answer] of [
    ['a server that has no page to show', (_, response) => response.writeHead(204).end()],
    ['a gateway in front of a dead server', (_, response) => response.writeHead(502).end('<h1>Bad Gateway</h1>')],
    [
      'a network that leads to its own sign-in page',
      (_, response) => response.writeHead(302, { Location: 'http://127.0.0.2:9/' }).end(),
    ],
  ] satisfies [string, RequestListener][]) {
    await t.test(name, async () => {
      await loseSite()
      // The count is taken after the site is lost, so the failure that `loseSite` caused can't be
      // mistaken for that of the retry.
      const before = failures()
      answerAll(site, answer)
      await kivo.press(RETRY)
      await soon('the retry has come to nothing', () => failures() > before)
      await kivo.find(RETRY)
      site.intercept = undefined
      await kivo.call('pass', PAUSE_MS)
      await kivo.gone(SILENT)
      await kivo.find(GREETING)
    })
  }

  await t.test('a server that takes requests and never answers', async () => {
    await loseSite()
    // The handler leaves the response open, so only the application's own timeout can end the
    // attempt.
    answerAll(site, () => {})
    await kivo.press(RETRY)
    await kivo.find(RETRYING)
    await kivo.call('pass', PATIENCE_MS - 1)
    await kivo.find(RETRYING)
    await kivo.call('pass', 1)
    await kivo.find(RETRY)
    site.intercept = undefined
    await kivo.press(RETRY)
    await kivo.find(GREETING)
  })

  await t.test('a slow line, which no further attempt cuts off', async () => {
    await loseSite()
    const { pages, begun } = beginPages(site)
    await kivo.press(RETRY)
    await begun()
    // Once the page has begun, the longer timeout applies: at 179,999 ms the same attempt must
    // still be running, far beyond the 20 seconds for a silent server.
    await kivo.call('pass', SLOW_PATIENCE_MS - 1)
    await kivo.find(RETRYING)
    pages[0]?.end(await readFile(SITE_PAGE))
    await kivo.find(GREETING)
    // A second request for `/` would mean that a timed retry had cut off the page that was still
    // coming.
    assert.equal(pages.length, 1)
  })

  await t.test('a server that falls silent in the middle of its page', async () => {
    await loseSite()
    const { begun } = beginPages(site)
    await kivo.press(RETRY)
    await begun()
    await kivo.call('pass', SLOW_PATIENCE_MS)
    await kivo.find(RETRY)
    site.intercept = undefined
    await kivo.call('pass', PAUSE_MS)
    await kivo.find(GREETING)
  })

  await t.test('no network', async () => {
    await kivo.system.network(false)
    answerAll(site, breakOff)
    await kivo.key('Ctrl+R')
    await kivo.find({ role: 'heading', name: 'Pas de connexion internet' })
    site.intercept = undefined
    await kivo.system.network(true)
    await kivo.call('pass', PAUSE_MS)
    await kivo.find(GREETING)
  })

  await t.test('the person, with the key that reloads', async () => {
    await loseSite()
    site.intercept = undefined
    // The clock is not moved here, so the return can't be the work of a timed retry.
    await kivo.key('Ctrl+R')
    await kivo.gone(SILENT)
    await kivo.find(GREETING)
  })

  await t.test('sleep', async () => {
    await loseSite()
    for (let retry = 0; retry < 3; retry++) {
      const before = failures()
      await kivo.press(RETRY)
      await soon('one more failure', () => failures() > before)
    }
    site.intercept = undefined
    await kivo.system.wake()
    // This is long before the next retry.
    await kivo.call('pass', 2000)
    await kivo.gone(SILENT)
  })

  const crash = async () => {
    const crashes = () => kivo.log.split('page du site arrêtée').length
    const before = crashes()
    // Finding the greeting first also requires that the page came back by itself after the
    // previous crash, and gives the contents to crash.
    const { view } = await kivo.find(GREETING)
    await kivo.system.crash(view.contents)
    await soon('the crash is noticed', () => crashes() > before)
  }

  await t.test('crashes of the page', async () => {
    for (let time = 0; time < 3; time++) await crash()
    await kivo.find({ role: 'heading', name: 'La page s’est arrêtée' })
    await kivo.call('pass', PAUSE_MS)
    await kivo.find(GREETING)
    assert.equal((await kivo.find({ role: 'button', name: 'Précédent' })).enabled, false, 'it is the same page')
  })

  await t.test('a crash of the page while the server is silent', async () => {
    // Only requests for `/` are collected. Others are held open too, but must not count as the new
    // load of the page.
    const waiting: ServerResponse[] = []
    // The old page may still ask for something else.
    answerAll(site, ({ url }, response) => url === '/' && waiting.push(response))
    await crash()
    await soon('the page is asked for again', () => waiting.length > 0)
    await kivo.call('pass', PATIENCE_MS)
    await kivo.find(SILENT)
    site.intercept = undefined
    // The late answers lead back to `/`. The interception is removed first, or the redirected
    // requests would be held again.
    for (const response of waiting) response.writeHead(302, { Location: '/' }).end()
    await kivo.gone(SILENT)
  })

  await t.test('a link that the person follows before the last attempt has its answer', async () => {
    await loseSite()
    const waiting: ServerResponse[] = []
    answerAll(site, (_, response) => waiting.push(response))
    await kivo.press(RETRY)
    await soon('the site is asked', () => waiting.length > 0)
    await kivo.call('pass', PATIENCE_MS)
    await kivo.find(RETRY)
    const pages: string[] = []
    site.intercept = ({ url = '' }) => {
      // Requests for static files and the API are left out, so the last entry is the page that the
      // window asked for last.
      if (!/^\/(static|api)\//.test(url)) pages.push(url)
      return false
    }
    await kivo.system.openUrl('kivoai://c/newest')
    // The answer to the old attempt comes after the link was opened. Its redirect to `/` must not
    // replace `/c/newest`.
    for (const response of waiting) response.writeHead(302, { Location: '/' }).end()
    await soon('the page of the link', () => pages.at(-1) === '/c/newest')
    await kivo.gone(SILENT)
  })
})

test('the button of the start screen loads anew a page that began to come and never ends', async (t) => {
  // The site exists only once `startKivo` has returned, which is too late for the first request.
  // So the interception is prepared on this object and handed over at the start.
  const silent: Pick<DevSite, 'intercept'> = { intercept: undefined }
  const { begun } = beginPages(silent)
  const main = join(import.meta.dirname, 'recovery', 'main.ts')
  const { kivo, site } = await startKivo(t, { main, intercept: silent.intercept })
  await begun()
  site.intercept = undefined
  await kivo.call('retryStart')
  await kivo.find(GREETING)
})
