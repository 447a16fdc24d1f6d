import assert from 'node:assert/strict'
import { writeFileSync } from 'node:fs'
import type { IncomingMessage, ServerResponse } from 'node:http'
import { join } from 'node:path'
import { type TestContext, test } from 'node:test'
import { createCanvas, loadImage } from '@napi-rs/canvas'

import type { Running, StartOptions } from '../runtime/control.ts'
import { nativeImage } from '../runtime/native-image.ts'
import { pixelOrder } from '../src/main/core/pixelOrder.ts'
import { renderEdited } from '../src/main/capture/renderEdited.ts'
import { pngIsBare } from '../src/shared/capture/png.ts'
import type { CaptureAttachment } from '../src/shared/site/kivoAI.ts'
import { newFolder } from './folder.ts'
import { startKivo } from './kivo.ts'
import { soon } from './soon.ts'

/** A page that has the screen captured and tells its server what it got. */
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

/** Another program fills a place with one colour. */
async function showOther(kivo: Running, title: string, colour: string, x: number, width: number): Promise<void> {
  const canvas = createCanvas(20, 20)
  const context = canvas.getContext('2d')
  context.fillStyle = colour
  context.fillRect(0, 0, 20, 20)
  const file = join(newFolder('picture'), 'window.png')
  writeFileSync(file, canvas.toBuffer('image/png'))
  await kivo.system.openOther(title, file, { x, y: 0, width, height: 900 })
}

async function startCapturing(t: TestContext, options: StartOptions = {}) {
  const taken: (CaptureAttachment | { code: string; message: string } | null)[] = []
  const intercept = (request: IncomingMessage, response: ServerResponse): boolean => {
    if (request.url === '/') response.setHeader('Content-Type', 'text/html').end(PAGE)
    if (request.url === '/taken') {
      let body = ''
      request.setEncoding('utf8').on('data', (part) => {
        body += part
      })
      request.on('end', () => {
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

test('scratch', async (t) => {
  const { kivo, taken } = await startCapturing(t, { env: { LANGUAGE: process.env.SHOT_LANG ?? 'fr_FR' } })
  const shot = (name: string) => kivo.picture(`/tmp/shots/capture-${name}-${process.env.SHOT_LANG ?? 'fr'}.png`)
  await showOther(kivo, 'Facture', '#ffffff', 0, 700)
  await showOther(kivo, 'Photos', '#0088ff', 700, 740)
  await kivo.press('Prendre region')
  await kivo.find({ role: 'radio' })
  await shot('region')
  await kivo.point({ role: 'img' })
  await kivo.hold()
  await kivo.point({ role: 'radio' })
  await shot('drag')
  await kivo.key('Escape')
  await kivo.release()
  await kivo.key('ArrowRight')
  const [, second] = ['', '']
  await kivo.press({ role: 'radio', name: process.env.SHOT_LANG ? 'Window' : 'Fenêtre' })
  await kivo.find('Photos')
  await shot('windows')
  await kivo.press({ role: 'radio', name: process.env.SHOT_LANG ? 'Whole' : 'Écran' })
  await shot('screen')
  await kivo.press({ role: 'img' })
  await kivo.find(process.env.SHOT_LANG ? 'Attach' : 'Joindre')
  await kivo.point({ role: 'img' })
  await kivo.hold()
  await kivo.point(process.env.SHOT_LANG ? 'Attach' : 'Joindre')
  await kivo.release()
  await shot('edit')
  await kivo.key('Enter')
  await soon('taken', () => taken.length > 0)
  console.log(JSON.stringify(taken).slice(0, 200), kivo.log.split('\n').slice(-15).join('\n'))
})
