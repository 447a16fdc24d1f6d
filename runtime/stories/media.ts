/*
 * Runs one scenario that checks screen capture and downloads with pages it serves itself. Pictures
 * of screens and windows are first judged by the colour of their middle pixel, then a page asks
 * for a stream, and finally it downloads one whole file and one that breaks off. The steps share a
 * window and its session, so their order matters: the stream checks need the window to be shown
 * again.
 */
import assert from 'node:assert/strict'
import { once } from 'node:events'
import { readFileSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { setTimeout as sleep } from 'node:timers/promises'
import { createCanvas, loadImage } from '@napi-rs/canvas'
import { app, BrowserWindow, type DownloadItem, desktopCapturer, screen } from 'electron'
import { openOther } from '../desk/others.ts'
import { serve, tell } from './site.ts'

const folder = process.env.STORY_FOLDER ?? ''
app.setPath('userData', folder)

/** Returns the colour in the middle of a picture: red, green, blue. */
async function middle(png: Buffer): Promise<number[]> {
  const picture = await loadImage(png)
  const context = createCanvas(1, 1).getContext('2d')
  // The negative offset puts the picture's centre on the only pixel: at 1600 × 1200 the drawing
  // starts at (-800, -600), so the pixel at (800, 600) is read.
  context.drawImage(picture, -picture.width / 2, -picture.height / 2)
  return [...context.getImageData(0, 0, 1, 1).data.subarray(0, 3)]
}

function red(file: string): void {
  const canvas = createCanvas(400, 300)
  const context = canvas.getContext('2d')
  context.fillStyle = '#ff0000'
  context.fillRect(0, 0, 400, 300)
  writeFileSync(file, canvas.toBuffer('image/png'))
}

async function story(): Promise<void> {
  const site = await serve({
    '/': '<body style="margin:0; background:#00ff00"><textarea></textarea><script>log = []</script>',
    '/file': (_request, response) => {
      response.setHeader('Content-Disposition', `attachment; filename*=UTF-8''%C3%A9.bin`)
      response.setHeader('Content-Length', '1000')
      return 'x'.repeat(1000)
    },
    '/cut': (request, response) => {
      // Promises 1000 bytes but sends 500 before the socket is destroyed, so the download can't
      // count as completed.
      response.writeHead(200, { 'Content-Disposition': 'attachment; filename=cut.bin', 'Content-Length': '1000' })
      response.write('x'.repeat(500))
      setTimeout(() => request.socket.destroy(), 20)
      return undefined
    },
  })

  // The two displays have different scale factors. A hidden window must be in no picture.
  const [first, second] = screen.getAllDisplays()
  assert.deepEqual([first?.bounds.width, second?.bounds.x, second?.scaleFactor], [1000, 1000, 2])
  const file = join(folder, 'red.png')
  red(file)
  openOther('Invoice', file, { x: 1200, y: 150, width: 400, height: 300 })
  // Covers the red window fully: x 1000 to 1800 contains 1200 to 1600, and y 0 to 600 contains 150
  // to 450. At scale factor 2 its picture is 1600 wide.
  const window = new BrowserWindow({ x: 1000, y: 0, width: 800, height: 600, frame: false, title: 'Own' })
  await window.loadURL(`${site}/`)
  const colours = async () => {
    const thumbnailSize = { width: 1600, height: 1200 }
    const sources = await desktopCapturer.getSources({ types: ['screen', 'window'], thumbnailSize })
    return Promise.all(
      sources.map(async ({ name, thumbnail }) => [
        name,
        thumbnail.getSize().width,
        ...(await middle(thumbnail.toPNG())),
      ]),
    )
  }
  // A page that has loaded may not have been drawn yet.
  let seen = (await colours()).slice(1, 3)
  // Blue is 255 while a page is still white, but 0 in the finished green page, so it tells when to
  // stop.
  while (seen.some(([, , , , blue]) => blue === 255)) {
    await sleep(50)
    seen = (await colours()).slice(1, 3)
  }
  assert.deepEqual(seen, [
    ['Screen 2', 1600, 0, 255, 0],
    ['Own', 1600, 0, 255, 0],
  ])
  window.hide()
  assert.deepEqual((await colours()).slice(1), [
    ['Screen 2', 1600, 255, 0, 0],
    ['Invoice', 800, 255, 0, 0],
  ])
  window.show()

  // The page sees what the application chooses, until one of them stops it.
  const { webContents: page } = window
  const run = (code: string): Promise<unknown> => page.executeJavaScript(code, true)
  // A refusal becomes a value, the error's name, so both outcomes can be compared. `track` is a
  // global of the page, which lets a later script stop it.
  const ask = `navigator.mediaDevices.getDisplayMedia().then((stream) => {
    track = stream.getTracks()[0]
    track.onended = () => log.push('ended')
    return track.getSettings().width
  }, ({ name }) => name)`
  assert.equal(await run(ask), 'NotAllowedError')
  const [source] = await desktopCapturer.getSources({ types: ['window'] })
  page.session.setDisplayMediaRequestHandler((request, callback) => {
    assert.equal(request.frame?.url, `${site}/`)
    callback(source ? { video: source } : null)
  })
  assert.equal(source?.id, window.getMediaSourceId())
  assert.equal(await run(ask), 800)
  await run('track.stop()')
  assert.equal(await run(ask), 800)
  const allowed: string[] = []
  page.session.setPermissionRequestHandler((_contents, permission, answer) => {
    allowed.push(permission)
    answer(false)
  })
  // This older form asks for the screen through `getUserMedia`, so the permission handler decides,
  // not the display handler set above.
  const old = `{ video: { mandatory: { chromeMediaSource: 'desktop' } } }`
  assert.equal(await run(`navigator.mediaDevices.getUserMedia(${old}).catch(({ name }) => name)`), 'NotAllowedError')
  assert.deepEqual(allowed, ['display-capture'])

  // Downloads: a complete one and an interrupted one.
  const download = async (path: string): Promise<[DownloadItem, string]> => {
    // Both listeners must exist before the click. The path is set inside the event itself, since
    // Electron otherwise chooses one by its own routine, possibly with a dialog.
    const begun = once(page.session, 'will-download')
    page.session.once('will-download', (_event, item) => item.setSavePath(join(folder, item.getFilename())))
    await run(`Object.assign(document.createElement('a'), { href: '${path}', download: '' }).click()`)
    const [, item] = await begun
    const [, state] = await once(item, 'done')
    return [item, state]
  }
  const [whole, state] = await download('/file')
  assert.deepEqual(
    [state, whole.getTotalBytes(), readFileSync(join(folder, 'é.bin')).length],
    ['completed', 1000, 1000],
  )
  assert.equal((await download('/cut'))[1], 'interrupted')
  app.quit()
}

tell(story)
