/*
 * Tests captures of the screen from the request to the picture or text that leaves, and where
 * windows and keyboard focus end up afterwards. For requests from a page, `startCapturing` serves
 * one that posts each result back, and `taken` keeps them in order of arrival. `coloursOf` then
 * judges a picture by its pixels, since each window from `showOther` has one colour that tells
 * where the picture was taken. The masks are also tested without any window, by calling
 * `renderEdited` with parts that fail on purpose. The remaining tests drive the overlay by
 * shortcuts, keys and buttons.
 */
import assert from 'node:assert/strict'
import { mkdirSync, writeFileSync } from 'node:fs'
import type { IncomingMessage, ServerResponse } from 'node:http'
import { join } from 'node:path'
import { type TestContext, test } from 'node:test'
import { createCanvas, loadImage } from '@napi-rs/canvas'

import type { Running, StartOptions } from '../runtime/control.ts'
import { nativeImage } from '../runtime/native-image.ts'
import { pngIsBare } from '../src/main/capture/png.ts'
import { type PictureMaker, renderEdited, type ScreenPicture } from '../src/main/capture/renderEdited.ts'
import { pixelOrder } from '../src/main/core/pixelOrder.ts'
import { newFolder } from '../src/main/core/testFolder.ts'
import type { Size } from '../src/shared/site/desktop.ts'
import type { CaptureAttachment } from '../src/shared/site/kivoAI.ts'
import { startKivo } from './kivo.ts'
import { soon } from './soon.ts'

/** A page that requests captures of the screen and reports the results to its server. */
const PAGE = `<!doctype html><meta charset="utf-8"><title>Captures</title><body><script>
  for (const mode of ['region', 'window', 'screen']) {
    const button = document.createElement('button')
    button.textContent = 'Prendre ' + mode
    button.onclick = async () => {
      const taken = await KivoAI.desktop.capture({ mode }).catch(({ code, message }) => ({ code, message }))
      await fetch('/taken', { method: 'POST', body: JSON.stringify(taken) })
    }
    document.body.append(button)
  }
</script>`

/** Opens another program's window with a single colour. */
async function showOther(kivo: Running, title: string, colour: string, x: number, width = 400): Promise<void> {
  // A single colour stays the same however the picture is scaled to the window. The height of 900
  // exceeds both displays of the test, 700 and 600, so the colour reaches their lower edge.
  const canvas = createCanvas(20, 20)
  const context = canvas.getContext('2d')
  context.fillStyle = colour
  context.fillRect(0, 0, 20, 20)
  const file = join(newFolder('picture'), 'window.png')
  writeFileSync(file, canvas.toBuffer('image/png'))
  await kivo.system.openOther(title, file, { x, y: 0, width, height: 900 })
}

/**
 * Takes the place of the site for two addresses and returns false for others. `options` is spread
 * last, so an `intercept` in it would replace this one. Waiting for the first button ensures that
 * the script of the page has run.
 */
async function startCapturing(t: TestContext, options: StartOptions = {}) {
  const taken: (CaptureAttachment | { code: string; message: string } | null)[] = []
  const intercept = (request: IncomingMessage, response: ServerResponse): boolean => {
    if (request.url === '/') response.setHeader('Content-Type', 'text/html').end(PAGE)
    if (request.url === '/taken') {
      let body = ''
      // The encoding is set before the first part arrives, so a letter such as “é” that is split
      // between two parts is still decoded whole.
      request.setEncoding('utf8').on('data', (part) => {
        body += part
      })
      request.on('end', () => {
        // A cancelled capture arrives as the JSON text `null` and is kept as null, so it counts as
        // an answer too. The page gets its response only after the result is stored.
        taken.push(JSON.parse(body))
        response.end()
      })
    }
    return request.url === '/' || request.url === '/taken'
  }
  const { kivo } = await startKivo(t, { intercept, ...options })
  await kivo.find('Prendre region')
  return { kivo, taken }
}

/** Returns the colours at some places of a picture, which a library other than the application's decodes. */
async function coloursOf(
  taken: CaptureAttachment | { code: string } | null | undefined,
  places: readonly [number, number][],
) {
  // Fails with the received value as its message when the answer is null or an error, and narrows
  // the type for the lines below.
  assert.ok(taken && 'dataBase64' in taken, JSON.stringify(taken))
  const png = Buffer.from(taken.dataBase64, 'base64')
  assert.ok(pngIsBare(png))
  const image = await loadImage(png)
  assert.deepEqual([image.width, image.height], [taken.width, taken.height])
  const canvas = createCanvas(image.width, image.height)
  const context = canvas.getContext('2d')
  context.drawImage(image, 0, 0)
  return places.map(([x, y]) => {
    // Places are fractions of the picture, so they hold at any size: [0.5, 0.5] in 300 × 200 reads
    // the pixel (150, 100). They must stay below 1, which would lie past the edge. The fourth
    // byte, the opacity, is dropped, so red gives `ff0000`.
    const pixel = context.getImageData(Math.floor(x * image.width), Math.floor(y * image.height), 1, 1).data
    return Buffer.from(pixel.subarray(0, 3)).toString('hex')
  })
}

/** Drags from the middle of the picture to a button above it. */
async function drag(kivo: Running, to: string): Promise<void> {
  // The button serves only as the end point. Releasing over it does not press it: a drag that ends
  // on “Annuler” leaves the capture open.
  await kivo.point({ role: 'img' })
  await kivo.hold()
  await kivo.point(to)
  await kivo.release()
}

/**
 * Leaves out the windows of `showOther`. Otherwise `isBack` could not ask for exactly one window
 * while three of them are open.
 */
const ownWindows = async (kivo: Running) => (await kivo.read()).windows.filter(({ id }) => id > 0)
/** Waits until a capture has left no window, and the main window is visible and focused again. */
const isBack = (kivo: Running) =>
  soon('the main window', async () => {
    // The length counts hidden windows too, so an overlay that was hidden but not closed still
    // fails the wait.
    const windows = await ownWindows(kivo)
    return windows.length === 1 && windows.every(({ visible, focused }) => visible && focused)
  })

const decode = (bytes: Buffer) => nativeImage.createFromBuffer(bytes)
/**
 * These are the working parts that `renderEdited` needs from its caller. The first test replaces
 * them one at a time to provoke each refusal.
 */
const maker: PictureMaker = {
  decode,
  fromPixels: (pixels, size) => nativeImage.createFromBitmap(pixels, size),
  pixelOrder: () => pixelOrder(decode),
}

/** Returns the picture with an encoder whose result is no PNG. */
function withPng(picture: ScreenPicture): ScreenPicture {
  // Only `toPNG` is replaced. Other methods are bound to the real picture, because a call through
  // the proxy would otherwise run with the proxy as `this`.
  return new Proxy(picture, {
    get: (_, name) => {
      if (name === 'toPNG') return () => Buffer.from('GIF89a')
      const member = Reflect.get(picture, name)
      return typeof member === 'function' ? member.bind(picture) : member
    },
  })
}

/**
 * Encodes the canvas and decodes it again, so that the result is a picture of the runtime and not
 * a canvas.
 */
function plain(width: number, height: number, colour: string) {
  const canvas = createCanvas(width, height)
  const context = canvas.getContext('2d')
  context.fillStyle = colour
  context.fillRect(0, 0, width, height)
  return decode(canvas.toBuffer('image/png'))
}

test('a mask is black in the file that leaves, at whatever size, and nothing leaves in doubt', async () => {
  const white = '#ffffff'
  for (const [width, height] of [
    [300, 200],
    [2561, 1441],
    [5120, 2880],
  ] as const) {
    // The 0.4 puts the left edge between two pixels. At 300 × 200 the mask spans x from 60.4 to
    // 150.4 and y from 40 to 100.
    const mask = { kind: 'mask', x: width * 0.2 + 0.4, y: height * 0.2, width: width * 0.3, height: height * 0.3 }
    // The box comes after the mask in the list, and its left edge runs through the mask. At 300 ×
    // 200 that edge is at x = 105, just where the place [0.35, 0.35] reads, so black there proves
    // that a later edit does not draw over a mask. Only [0.1, 0.1] lies outside both and stays
    // white.
    const box = { ...mask, kind: 'box', x: width * 0.35 }
    const sent = renderEdited(plain(width, height, white), [mask, box], 'a.png', maker)
    const places = await coloursOf(sent, [
      [0.22, 0.22],
      [0.35, 0.35],
      [0.48, 0.48],
      [0.1, 0.1],
    ])
    assert.deepEqual(places, ['000000', '000000', '000000', 'ffffff'], `${width} × ${height}`)
  }

  const image = plain(300, 200, white)
  const mask = { kind: 'mask', x: 10, y: 10, width: 50, height: 50 }
  // Serves as the prototype for the `bitmap` case, where `toBitmap` is overridden. The spread
  // copies only the picture's own properties and not the methods of its class, so the two that are
  // needed are given again.
  const lost = { ...image, getSize: () => ({ width: 300, height: 200 }), toBitmap: () => image.toBitmap() }
  // Each row breaks one thing and names the exact message expected. Seven bytes cannot hold 300 ×
  // 200 pixels of four bytes, which take 240,000. `mask-full` and `mask` both hand back the white
  // picture, first as the one built from pixels and then as the decoded file, so a missing mask is
  // noticed at either point.
  for (const [reason, edits, changes] of [
    ['edits', [{ kind: 'blur' }], {}],
    ['bitmap', [mask], { picture: { toBitmap: () => Buffer.alloc(7) } }],
    ['mask-full', [mask], { fromPixels: () => image }],
    ['png', [mask], { fromPixels: (pixels: Buffer, size: Size) => withPng(maker.fromPixels(pixels, size)) }],
    ['mask', [mask], { decode: () => image }],
  ] as const) {
    const picture = 'picture' in changes ? Object.assign(Object.create(lost), changes.picture) : image
    assert.throws(() => renderEdited(picture, edits, 'a.png', { ...maker, ...changes }), { message: reason })
  }
})

test('a page gets what the person chose, on the display that they are on', async (t) => {
  // The second display has the scale factor 2.
  const env = { ELECTRON_RUNTIME_DISPLAYS: '1000x700,800x600@2' }
  const { kivo, taken } = await startCapturing(t, { env })
  // `count` is the total since the start of the test, not the number of new answers. The wait for
  // the main window keeps the next press from coming while the capture is still closing.
  const next = async (count: number) => {
    await soon(`${count} answers`, () => taken.length === count)
    await isBack(kivo)
    return taken.at(-1)
  }
  // Green covers the first display, from 0 to 1000. Red and blue share the second, from 1000 to
  // 1400 and from 1400 to 1800.
  await showOther(kivo, 'Rapport', '#00ff00', 0, 1000)
  await showOther(kivo, 'Facture', '#ff0000', 1000)
  await showOther(kivo, 'Photos', '#0000ff', 1400)

  await kivo.press('Prendre screen')
  await kivo.find('Écran entier')
  await kivo.key('Enter')
  await kivo.find('Joindre')
  await kivo.key('Enter')
  const first = await next(1)
  // Green in the middle and a width of 1000 mean the first display, at one pixel per point.
  assert.deepEqual(await coloursOf(first, [[0.5, 0.5]]), ['00ff00'])
  assert.equal(first && 'width' in first && first.width, 1000)

  const [main] = await ownWindows(kivo)
  assert.ok(main)
  // At x = 1020 the main window lies on the second display, so the next capture must take its
  // picture there.
  await kivo.place(main.id, { x: 1020, y: 20, width: 700, height: 500 })
  await kivo.press('Prendre region')
  const to = await kivo.find({ role: 'radio', name: 'Zone' })
  await soon('both displays', async () => (await ownWindows(kivo)).filter(({ visible }) => visible).length === 2)
  // Both positions are read before the drag, because the overlay changes once the area is chosen.
  // They give the expected height below.
  const from = await kivo.find({ role: 'img' })
  await drag(kivo, 'Zone')
  await kivo.press('Encadrer')
  await drag(kivo, 'Joindre')
  await kivo.press({ role: 'button', name: 'Masquer' })
  await drag(kivo, 'Annuler')
  await kivo.press('Joindre')
  const region = await next(2)
  const [inside, masked] = await coloursOf(region, [
    [0.2, 0.8],
    [0.7, 0.2],
  ])
  // The mask goes from the middle of the picture towards its upper right, so it covers [0.7, 0.2]
  // and leaves the red at [0.2, 0.8].
  assert.deepEqual([inside, masked], ['ff0000', '000000'])
  // Positions are in points and the picture is in pixels, two to a point on this display. A drag
  // over 240 points must give 480 pixels, and the tolerance of 4 pixels allows for rounding at the
  // edges.
  const high = 2 * Math.abs(from.y - to.y)
  assert.ok(region && 'height' in region && Math.abs(region.height - high) <= 4, `${high} pixels high`)

  await kivo.press('Prendre window')
  await kivo.press('Photos')
  await kivo.press('Joindre')
  assert.deepEqual(await coloursOf(await next(3), [[0.5, 0.5]]), ['0000ff'])

  // These actions cancel a capture.
  await kivo.press('Prendre region')
  await kivo.find('Zone')
  await kivo.key('Escape')
  assert.equal(await next(4), null)
  await kivo.press('Prendre region')
  const overlay = await kivo.find('Zone')
  // A crash of the overlay's page must end the capture like a cancellation. Otherwise the promise
  // of the page would stay open and the main window hidden.
  await kivo.system.crash(overlay.view.contents)
  assert.equal(await next(5), null)
  // The double click makes two requests. The second is refused while the first is still open, so
  // the refusal arrives before the null of “Annuler”.
  await kivo.press('Prendre region', { clicks: 2 })
  await kivo.press('Annuler')
  await soon('two answers', () => taken.length === 7)
  assert.deepEqual(taken.slice(5), [{ message: 'Une capture d’écran est déjà en cours.' }, null])
})

test('a capture comes to the quick window from everywhere', async (t) => {
  const { kivo } = await startKivo(t)
  await kivo.find({ role: 'textbox', name: 'Écrire à Kivo' })
  const attachment = { role: 'button', name: 'Capture d’écran' }
  const attach = async (from: string) => {
    await kivo.find('Zone')
    await kivo.key('Enter')
    await kivo.press('Joindre')
    await kivo.find('Une question rapide ?')
    await kivo.find(attachment)
    await soon('both windows', async () => (await ownWindows(kivo)).filter(({ visible }) => visible).length === 2)
    const quick = (await ownWindows(kivo)).find(({ focused }) => focused)
    assert.equal(quick?.frame, 'none', from)
    // Removes the attachment, so that the next round cannot find the one from this round and pass
    // by mistake.
    await kivo.press(attachment)
    await kivo.gone(attachment)
  }
  await kivo.system.shortcut('Ctrl+Shift+Space')
  await kivo.find('Zone')
  // The shortcut is pressed again while a capture is open. That must neither close it nor disturb
  // the steps that `attach` goes through next.
  await kivo.system.shortcut('Ctrl+Shift+Space')
  await attach('the shortcut')
  await kivo.tray('menu')
  await kivo.choose('Capture d’écran')
  await attach('the tray')
  await kivo.press('Joindre une capture')
  await attach('the quick window')
})

test('a capture keeps the keyboard until it ends, and gives it back to the window that had it', async (t) => {
  const { kivo } = await startKivo(t)
  await kivo.find({ role: 'textbox', name: 'Écrire à Kivo' })
  await kivo.system.shortcut('Alt+Space')
  await kivo.find('Une question rapide ?')
  await kivo.system.shortcut('Ctrl+Shift+Space')
  await kivo.find('Zone')
  // Brings up the main window during the capture. It must stay below: the Escape that follows has
  // to reach the overlay, and the focus must then return to the quick window, which had it before.
  await kivo.system.openUrl('kivoai://new')
  await soon('the main window below', async () =>
    (await ownWindows(kivo)).some(({ id, visible }) => id === 1 && visible),
  )
  await kivo.key('Escape')
  await kivo.gone('Zone')
  await soon('both windows', async () => (await ownWindows(kivo)).filter(({ visible }) => visible).length === 2)
  const front = (await ownWindows(kivo)).find(({ focused }) => focused)
  assert.equal(front?.frame, 'none')
})

test('after a capture, no other window covers a question that came meanwhile', async (t) => {
  const folder = join(newFolder('work'), 'boutique')
  mkdirSync(folder)
  const main = join(import.meta.dirname, 'capture/main.ts')
  const { kivo } = await startKivo(t, { main, args: [`--open-folder=${folder}`], env: { KIVO_DEV_WITH: 'quick' } })
  const button = (name: string) => ({ role: 'button', name })
  await kivo.press(button('Faire confiance à ce dossier'))
  const message = { role: 'textbox', name: 'Écrire à Kivo' }
  // The field is enabled only once the agent is ready, and the message typed below needs that.
  await soon('the agent', async () => (await kivo.find(message)).enabled)
  await kivo.press(button('Menu'))
  await kivo.choose('Aide', 'Assistant de bienvenue…')
  await kivo.find(button('Continuer'))
  await kivo.press(message)
  await kivo.type('/essai plus-tard\n')
  await kivo.system.shortcut('Ctrl+Shift+Space')
  await kivo.find('Zone')
  // The question must have come before Escape ends the capture. If it came later, nothing would
  // show that the returning windows leave it uncovered.
  await soon('the question', async () => Boolean(await kivo.call('asks')))
  await kivo.key('Escape')
  await kivo.press(button('Refuser'))
  // The assistant comes back by itself.
  await kivo.press(button('Continuer'))
})

test('a quick window that fades out when a capture begins stays hidden', async (t) => {
  const { kivo } = await startKivo(t, { main: join(import.meta.dirname, 'capture/main.ts') })
  await kivo.find({ role: 'textbox', name: 'Écrire à Kivo' })
  await kivo.call('openFading')
  await kivo.find('Une question rapide ?')
  await kivo.call('captureWhileFading')
  await kivo.find('Zone')
  await kivo.key('Escape')
  // An invisible window over the others would take what the person types and clicks.
  await soon('the main window alone', async () => {
    const [one, ...others] = (await ownWindows(kivo)).filter(({ visible }) => visible)
    return one?.id === 1 && one.focused && others.length === 0
  })
})

test('what is private is masked by keyboard alone, in the picture and in its text', async (t) => {
  const main = join(import.meta.dirname, 'capture/main.ts')
  const { kivo } = await startKivo(t, { main, env: { XDG_SESSION_TYPE: 'wayland' } })
  await kivo.find({ role: 'textbox', name: 'Écrire à Kivo' })
  const word = (text: string, y: number) => ({ words: [{ text, box: { x: 200, y, width: 60, height: 20 } }] })
  // The two lines are so close that the label of the lower one covers the upper one.
  const lines = [word('camille@atelier.example', 200), word('0639981207', 227)]
  // Gives the address and the number on two lines. The field must show this text again once both
  // masks are undone.
  const text = lines.map(({ words }) => words[0]?.text).join('\n')
  const begin = async () => {
    await kivo.system.shortcut('Ctrl+Shift+Space')
    const overlay = await kivo.find('Zone')
    assert.equal(overlay.window.state, 'fullscreen', 'no other window covers a display there')
    await kivo.key('Enter')
    await kivo.find('Lecture du texte sur l’ordinateur…')
  }
  await begin()
  await kivo.type('t')
  assert.equal((await kivo.find({ role: 'textbox', name: 'Texte lu' })).enabled, false)
  await kivo.type('m')
  // Ends the reading with the test's own text and boxes. Until then the field for the text is
  // disabled, as checked above.
  await kivo.call('read', { text, lines })
  await kivo.find('2 données personnelles repérées')
  const attach = { role: 'button', name: 'Joindre' }
  assert.equal((await kivo.find(attach)).focused, true)
  await kivo.key('Tab')
  assert.equal((await kivo.find({ role: 'button', name: 'Tout masquer' })).focused, true)
  // The key is held down too long. That must not send the capture.
  await kivo.key('Enter', { repeats: 3 })
  // Once everything is masked, the button goes and the focus moves to “Joindre”, which is where
  // the repeats of the held key would land.
  await kivo.gone('Tout masquer')
  assert.equal((await kivo.find(attach)).focused, true)
  // “Tout masquer” counts as one step for each mask. A single undo brings back the number alone,
  // and the address stays masked in the text.
  await kivo.key('Ctrl+Z')
  assert.equal((await kivo.find({ role: 'button', name: 'Masquer · Téléphone' })).enabled, true)
  await kivo.type('t')
  const read = await kivo.find({ role: 'textbox', name: 'Texte lu' })
  assert.equal(read.value, '[masqué]\n0639981207')
  // A text that is shown again is also sent again.
  await kivo.press({ role: 'button', name: 'Défaire' })
  await soon('the address', async () => (await kivo.find({ role: 'textbox', name: 'Texte lu' })).value === text)
  await kivo.press({ role: 'button', name: 'Masquer' })
  await kivo.press({ role: 'button', name: 'Masquer · E-mail' })
  // These keys must take back the mask just made. Nothing is left to undo afterwards, and the
  // address is offered for masking again.
  for (const key of ['Shift+Tab', 'Shift+Tab', 'Shift+Tab', 'Enter', 'Enter']) await kivo.key(key)
  await soon('nothing to undo', async () => !(await kivo.find({ role: 'button', name: 'Défaire' })).enabled)
  await kivo.press({ role: 'button', name: 'Masquer · E-mail' })
  await kivo.press('Texte seulement')
  await kivo.find('Les données masquées dans l’image sont remplacées par [masqué].')
  // The line break goes into the text and does not send it, so sending takes Ctrl+Enter here. What
  // arrives is an attachment of text and not a picture.
  await kivo.type('\nfin')
  await kivo.key('Ctrl+Enter')
  await kivo.find({ role: 'button', name: 'Texte de la capture' })

  await begin()
  // Null stands for a reading that failed. The picture can still be attached with Enter.
  await kivo.call('read', null)
  await kivo.find('Le texte n’a pas pu être lu sur l’ordinateur.')
  await kivo.key('Enter')
  await kivo.find({ role: 'button', name: 'Capture d’écran' })
})
