/*
 * Checks that a session's filter sees and stops the requests of a page, its frame and its workers,
 * and also sockets. The server `site` has the pages, while `other` notes in `reached` what gets
 * through to it. The filter keeps the details of each sender in `asked` and cancels the request,
 * so `reached` must stay empty. A view without the filter then shows that the same socket code can
 * succeed.
 */
import assert from 'node:assert/strict'
import { once } from 'node:events'
import type { ServerResponse } from 'node:http'
import type { AddressInfo } from 'node:net'
import { setTimeout as sleep } from 'node:timers/promises'
import { app, BaseWindow, session, WebContentsView } from 'electron'
import { WebSocketServer } from 'ws'
import { serve, tell } from './site.ts'

app.setPath('userData', process.env.STORY_FOLDER ?? '')

const SENDERS = ['page', 'frame', 'worker', 'shared', 'service']
const FRAMES = 20

async function story(): Promise<void> {
  const reached: string[] = []
  const other = await serve(
    Object.fromEntries(
      [...SENDERS, 'many'].map((sender) => [
        `/${sender}`,
        () => {
          reached.push(sender)
          return ''
        },
      ]),
    ),
  )
  const asks = (sender: string) => `fetch('${other}/${sender}', { mode: 'no-cors' }).catch(() => {})`
  const script = (sender: string) => (_request: unknown, response: ServerResponse) => {
    response.setHeader('Content-Type', 'text/javascript')
    return asks(sender)
  }
  const site = await serve({
    '/': `<iframe src="/frame"></iframe><script>
      ${asks('page')}
      worker = new Worker('/worker')
      shared = new SharedWorker('/shared')
      navigator.serviceWorker.register('/service')
      for (let n = 0; n < ${FRAMES}; n++) document.body.append(Object.assign(document.createElement('iframe'), { src: '${other}/many' }))
    </script>`,
    '/frame': `<script>${asks('frame')}</script>`,
    '/worker': script('worker'),
    '/shared': script('shared'),
    '/service': script('service'),
  })

  const asked = new Map<string, object>()
  let frames = 0
  const guarded = session.fromPartition('guarded')
  guarded.webRequest.onBeforeRequest({ urls: ['<all_urls>'] }, async (details, answer) => {
    const { url, resourceType, webContentsId, referrer, initiatorOrigin } = details
    // These frames share one address, so the map would keep a single entry for all 20. They are
    // counted instead.
    if (url === `${other}/many`) frames++
    else if (url.startsWith(other)) {
      // The key is the path without its slash: `${other}/page` becomes `page`, as in `SENDERS`.
      asked.set(url.slice(other.length + 1), { resourceType, webContentsId, referrer, initiatorOrigin })
    }
    // The application may need some time for its answer.
    await sleep(50)
    answer({ cancel: url.startsWith(other) || resourceType === 'webSocket' })
  })
  const window = new BaseWindow({ width: 800, height: 600 })
  const view = new WebContentsView({ webPreferences: { session: guarded } })
  window.contentView.addChildView(view)
  view.setBounds({ x: 0, y: 0, width: 800, height: 500 })
  await view.webContents.loadURL(`${site}/`)
  // `loadURL` doesn't wait for the workers, so the story polls until each sender has asked.
  while (asked.size < SENDERS.length || frames < FRAMES) await sleep(20)
  // The filter notes a request before its 50 ms pause. The last answers are therefore still due
  // here, and a request that slipped through needs time to arrive.
  await sleep(100)
  assert.deepEqual(reached, [])
  const { id } = view.webContents
  // Shared and service workers belong to no single page, so their requests have no
  // `webContentsId`.
  assert.deepEqual(
    SENDERS.map((sender) => asked.get(sender)),
    [id, id, id, undefined, undefined].map((webContentsId) => ({
      resourceType: 'xhr',
      webContentsId,
      referrer: `${site}/`,
      initiatorOrigin: site,
    })),
  )

  // Without a filter, a page can open every socket.
  const free = new WebContentsView()
  // The script of this page asks `other` without a filter, so it may be loaded only after the
  // check of `reached`.
  await free.webContents.loadURL(`${site}/frame`)
  const sockets = new WebSocketServer({ port: 0, host: '127.0.0.1' })
  await once(sockets, 'listening')
  const opens = `new Promise((told) => {
    const socket = new WebSocket('ws://127.0.0.1:${(sockets.address() as AddressInfo).port}')
    socket.onopen = () => told('open')
    socket.onerror = () => told('refused')
  })`
  assert.equal(await free.webContents.executeJavaScript(opens), 'open')
  assert.equal(await view.webContents.executeJavaScript(opens), 'refused')
  app.exit()
}

tell(story)
