import type { Copied, DeskState } from '../model.ts'
import { type FromPage, PANEL_HEIGHT } from '../wire.ts'
import { drawBoxes } from './boxes.ts'
import { copyHere } from './clipboard.ts'
import { byId, make, put, redraw } from './elements.ts'
import { brought, say, upload } from './files.ts'
import { passKeys } from './keys.ts'
import { Windows } from './windows.ts'
import { words } from './words.ts'

const screen = byId('screen')
const keys = byId('keys') as HTMLTextAreaElement
const socket = new WebSocket(new URL('live', location.href.replace(/^http/, 'ws')))
socket.binaryType = 'arraybuffer'

const COMES_BACK_MS = 60_000
const ASK_AGAIN_MS = 500

/** True for a page that is opened only for a picture. It must not change the desk. */
const isPicture = location.hash === '#picture'
const STILL_MS = 150

let size = { width: 1, height: 1 }
let scale = 1

function send(message: FromPage): void {
  if (socket.readyState === WebSocket.OPEN) socket.send(JSON.stringify(message))
}

const windows = new Windows(byId('windows'), send, (event) => {
  const { left, top } = screen.getBoundingClientRect()
  return { x: Math.round((event.clientX - left) / scale), y: Math.round((event.clientY - top) / scale) }
})
passKeys(keys, send)

/** Shows the whole desk. It is scaled down if the browser's window is too small, but never up. */
function fit(): void {
  const { width, height } = size
  scale = Math.min(1, innerWidth / width, innerHeight / (height + PANEL_HEIGHT))
  put(screen, { width, height: height + PANEL_HEIGHT })
  put(screen, {
    left: Math.round((innerWidth - width * scale) / 2),
    top: Math.round((innerHeight - (height + PANEL_HEIGHT) * scale) / 2),
  })
  screen.style.transform = scale === 1 ? '' : `scale(${scale})`
}

/** Debounces `tellSize`, which sets the screen to the size of this page. */
let resized: ReturnType<typeof setTimeout> | undefined
function tellSize(): void {
  clearTimeout(resized)
  if (isPicture || document.visibilityState !== 'visible') return
  resized = setTimeout(() => {
    send({ act: { act: 'screen', width: innerWidth, height: innerHeight - PANEL_HEIGHT } })
  }, STILL_MS)
}

/** Opens an address in a new tab. Some browsers allow that only for a click on a link, so the panel then shows one. */
function openBeside(address: string): void {
  const opened = window.open(address, '_blank')
  if (opened) {
    opened.opener = null
    return
  }
  const link = make('a', '', address)
  Object.assign(link, { href: address, target: '_blank', rel: 'noopener noreferrer' })
  say(words.open, link)
}

function drawDisplays({ displays }: DeskState): void {
  redraw(byId('displays'), displays, () =>
    displays.map(({ x, y, width, height }) => {
      const display = make('div', 'display')
      put(display, { left: x, top: y, width, height })
      return display
    }),
  )
}

let drawn = false

/** The runtime calls this before it takes a picture of the desk. */
Object.assign(globalThis, { deskIsDrawn: () => drawn && windows.complete })

socket.addEventListener('message', async ({ data }: MessageEvent<string | ArrayBuffer>) => {
  if (typeof data === 'string') {
    const message = JSON.parse(data) as DeskState | { copied: Copied } | { open: string }
    if ('copied' in message) {
      if (!isPicture) copyHere(message.copied)
      return
    }
    if ('open' in message) {
      openBeside(message.open)
      return
    }
    const state = message
    size = state.size
    fit()
    drawDisplays(state)
    windows.draw(state)
    drawBoxes(state, send)
    document.body.style.cursor = state.cursor ?? ''
    if (!document.querySelector('.question, .menu')) keys.focus()
    drawn = true
    return
  }
  const contents = new DataView(data).getUint32(0)
  const type = new DataView(data).getUint8(4) === 0 ? 'image/jpeg' : 'image/png'
  await windows.picture(contents, new Blob([data.slice(5)], { type }))
  send({ drawn: contents })
})

function look(): void {
  send({ look: document.visibilityState === 'visible' })
  tellSize()
}
socket.addEventListener('open', look)
socket.addEventListener('close', () => {
  byId('gone').textContent = words.ended
  byId('gone').hidden = false
  waitForNext()
})

/** Reloads the page when a restarted application serves the same address again. */
async function waitForNext(): Promise<void> {
  for (const end = Date.now() + COMES_BACK_MS; Date.now() < end; ) {
    await new Promise((resolve) => setTimeout(resolve, ASK_AGAIN_MS))
    const answer = await fetch(location.pathname).catch(() => undefined)
    if (answer?.ok) location.reload()
  }
}

const colours = matchMedia('(prefers-color-scheme: dark)')
const tellColours = () => send({ act: { act: 'colours', dark: colours.matches } })
socket.addEventListener('open', tellColours)
colours.addEventListener('change', tellColours)

// Only the window that opened by itself ends the application when it closes, so it asks first. A tab can be reopened.
addEventListener('beforeunload', (event) => {
  if (location.hash === '#window' && socket.readyState === WebSocket.OPEN) event.preventDefault()
})
document.addEventListener('visibilitychange', look)
document.addEventListener('mouseup', (event) => {
  if (!(event.target as Element).closest('.question, .menu')) keys.focus()
})
document.addEventListener('contextmenu', (event) => event.preventDefault())
addEventListener('resize', () => {
  fit()
  tellSize()
})
addEventListener('focus', tellSize)
byId('panel').addEventListener('dragover', (event) => event.preventDefault())
byId('panel').addEventListener('drop', async (event) => {
  event.preventDefault()
  const files = await upload(brought(event.dataTransfer))
  if (files.length > 0) send({ act: { act: 'open', files } })
})
byId('panel').style.height = `${PANEL_HEIGHT}px`
screen.style.setProperty('--panel', `${PANEL_HEIGHT}px`)
