/*
 * Takes one view through checks in a fixed order: the proxy of a worker's socket, an emulated
 * screen, a capture at another zoom, an isolated world and the mouse. The steps share a single
 * page, so each starts from the state that the one before leaves: the mouse is tested on the page
 * of the second load, at zoom level 1. A failed assertion rejects the story, which `tell` turns
 * into exit code 1, and only the last step ends the process with success.
 */
import assert from 'node:assert/strict'
import { once } from 'node:events'
import { type AddressInfo, createServer } from 'node:net'
import { app, BaseWindow, session, WebContentsView } from 'electron'
import { deskHost } from '../desk-host.ts'
import { serve, tell } from './site.ts'

app.setPath('userData', process.env.STORY_FOLDER ?? '')

async function story(): Promise<void> {
  const site = await serve({
    '/': `<meta name="viewport" content="width=device-width"><body style="margin:0;background:#0f0"><script>
      heard = []
      for (const name of ['mousemove', 'pointerdown', 'click']) addEventListener(name, () => heard.push(name), true)
    </script>`,
    '/worker': (_request, response) => {
      response.setHeader('Content-Type', 'text/javascript')
      return `onconnect = ({ ports: [port] }) => {
        new WebSocket('ws://127.0.0.1:9999/').onerror = () => port.postMessage('refused')
      }`
    },
  })
  // The proxy never answers, but the connection of a shared worker's socket must reach it.
  const proxy = createServer((socket) => socket.destroy()).listen(0, '127.0.0.1')
  await once(proxy, 'listening')
  proxy.unref()
  const preview = session.fromPartition('preview')
  const { port } = proxy.address() as AddressInfo
  await preview.setProxy({
    proxyRules: `http=direct://;socks=socks5://127.0.0.1:${port}`,
    proxyBypassRules: '<-loopback>',
  })
  const window = new BaseWindow({ width: 800, height: 600 })
  const view = new WebContentsView({ webPreferences: { session: preview } })
  window.contentView.addChildView(view)
  view.setBounds({ x: 0, y: 0, width: 390, height: 500 })
  const page = view.webContents
  await page.loadURL(`${site}/`)
  // The wait begins before the worker exists, because `once` misses a connection that came
  // earlier.
  const asked = once(proxy, 'connection')
  const worker = `new Promise((told) => {
    const { port } = new SharedWorker('/worker')
    port.onmessage = ({ data }) => told(data)
  })`
  assert.equal(await page.executeJavaScript(worker), 'refused')
  await asked

  // The emulated screen of a phone stays after a change of process.
  const size = { width: 0, height: 0 }
  const screen = { viewPosition: { x: 0, y: 0 }, viewSize: size, deviceScaleFactor: 0, scale: 1 }
  page.enableDeviceEmulation({ ...screen, screenPosition: 'mobile', screenSize: { width: 390, height: 844 } })
  await page.loadURL(`${site.replace('127.0.0.1', 'localhost')}/`)
  const sizes = () => page.executeJavaScript('[innerWidth, innerHeight, screen.height]')
  // The first two numbers are the view's own bounds, and only 844 comes from the emulation.
  assert.deepEqual(await sizes(), [390, 500, 844])
  page.disableDeviceEmulation()
  assert.notDeepEqual(await sizes(), [390, 500, 844])

  page.setZoomLevel(1)
  const picture = await page.capturePage()
  assert.deepEqual(picture.getSize(), { width: 390, height: 500 })

  await page.executeJavaScriptInIsolatedWorld(7, [{ code: 'kept = 5' }])
  assert.equal(await page.executeJavaScriptInIsolatedWorld(7, [{ code: 'kept' }]), 5)
  assert.equal(await page.executeJavaScript('typeof kept'), 'undefined')

  const keys = { shift: false, control: false, alt: false, meta: false }
  const hand = { window: window.id, x: 50, y: 60, button: 'left', clicks: 1, ...keys } as const
  const press = async (): Promise<unknown> => {
    await deskHost.input({ ...hand, input: 'press', buttons: 1 })
    await deskHost.input({ ...hand, input: 'release', buttons: 0 })
    // `splice(0)` returns the events and empties the list, so the second press starts from
    // nothing.
    return page.executeJavaScript('heard.splice(0)')
  }
  assert.deepEqual(await press(), ['pointerdown', 'click'])
  page.on('before-mouse-event', (event) => event.preventDefault())
  assert.deepEqual(await press(), [])
  app.exit()
}

tell(story)
