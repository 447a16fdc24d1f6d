/*
 * Runs the application against a page that asks for a screen capture, and checks what becomes of
 * the text in the picture before that page receives it. captureLetter draws a letter with four
 * private lines, shows it in another program's window and starts the capture. Each test then
 * answers the application in its own language and calls attached() to wait for what the page
 * posted back. Calls such as textOf and crash reach the functions that textReading/main.ts
 * exports.
 */
import assert from 'node:assert/strict'
import { writeFileSync } from 'node:fs'
import type { IncomingMessage, ServerResponse } from 'node:http'
import { join } from 'node:path'
import { type TestContext, test } from 'node:test'
import { createCanvas } from '@napi-rs/canvas'
import { newFolder } from '../src/main/core/testFolder.ts'
import type { CaptureAttachment } from '../src/shared/site/kivoAI.ts'
import { startKivo } from './kivo.ts'
import { soon } from './soon.ts'

const PAGE = `<!doctype html><meta charset="utf-8"><title>Capture</title><button>Capture</button><script>
  document.querySelector('button').onclick = async () => {
    const taken = await KivoAI.desktop.capture({ mode: 'screen', text: true })
    await fetch('/taken', { method: 'POST', body: JSON.stringify(taken) })
  }
</script>`

const PRIVATE = [
  'camille.roux@atelier.example',
  'FR76 3000 6000 0112 3456 7890 189 BIC AGRIFRPP',
  '4970 1012 3456 7893',
  '06 39 98 12 07',
]

/** Opens a letter in another program, and lets a page of the site capture the screen. */
async function captureLetter(t: TestContext, language: string, greeting: string) {
  let taken: CaptureAttachment | undefined
  // Returns true for the two addresses it answers itself, and false for the rest.
  const intercept = (request: IncomingMessage, response: ServerResponse): boolean => {
    if (request.url === '/') response.setHeader('Content-Type', 'text/html').end(PAGE)
    if (request.url === '/taken') {
      // The web Response serves only to parse the JSON body of the Node request. The reply ends
      // after taken is set, so the page's fetch can't finish before the test can see the
      // attachment.
      void new Response(request as unknown as ReadableStream).json().then((body) => {
        taken = body
        response.end()
      })
    }
    return request.url === '/' || request.url === '/taken'
  }
  const main = join(import.meta.dirname, 'textReading/main.ts')
  const { kivo } = await startKivo(t, { intercept, main, env: { LANGUAGE: language } })
  const canvas = createCanvas(800, 600)
  const context = canvas.getContext('2d')
  context.fillStyle = '#fff'
  context.fillRect(0, 0, 800, 600)
  context.fillStyle = '#222'
  context.font = '15px sans-serif'
  // The greeting lands at height 80, and the private lines at 120, 160, 200 and 240.
  for (const [row, line] of [greeting, ...PRIVATE].entries()) context.fillText(line, 60, 80 + 40 * row)
  const letter = join(newFolder('letter'), 'letter.png')
  writeFileSync(letter, canvas.toBuffer('image/png'))
  await kivo.system.openOther('Lettre', letter, { x: 0, y: 0, width: 800, height: 600 })
  await kivo.press({ role: 'button', name: 'Capture' })
  await kivo.find({ role: 'radiogroup' })
  await kivo.key('Enter')
  // Handed back as a function, because the page posts nothing until the test has confirmed the
  // attachment. Waiting inside captureLetter would hold up those very steps.
  const attached = async () => {
    await soon('the attachment', () => taken !== undefined)
    return taken
  }
  return { kivo, attached }
}

test('what is private is found on the computer itself, and gone from the picture', async (t) => {
  const { kivo, attached } = await captureLetter(t, 'fr_FR', 'Chère équipe, voilà où nous en sommes à présent :')
  await kivo.find('4 données personnelles repérées')
  // The paths are resolved against the hidden page's own address: one file is served, another is
  // not found, and an address on the web fails outright.
  assert.equal(await kivo.call('request', '/ocr.html'), 200)
  assert.equal(await kivo.call('request', '/LICENSES.txt'), 404)
  assert.equal(await kivo.call('request', 'https://kivo.example/'), 'refused')
  await kivo.press('Tout masquer')
  await kivo.press('Joindre')
  const picture = await attached()
  assert.ok(picture && 'dataBase64' in picture)
  const left = String(await kivo.call('textOf', picture.dataBase64))
  assert.match(left, /Chère équipe, voilà où nous en sommes à présent/)
  // Each private line has an at sign or two digits in a row and the greeting has neither, so one
  // pattern covers all four.
  assert.doesNotMatch(left, /@|\d\d/)
  assert.equal(await kivo.call('readNoise'), null)
  // Reading the good picture again shows that the invalid image before it did not leave the
  // recognition stuck.
  assert.match(String(await kivo.call('textOf', picture.dataBase64)), /Chère équipe/)
})

test('the text alone goes where it is wanted, and a reader that crashes holds nothing up', async (t) => {
  const { kivo, attached } = await captureLetter(t, 'en_US', 'Dear team, this is where we are now:')
  await kivo.find('4 personal details found')
  await kivo.press('Text only')
  const field = { role: 'textbox', name: 'Text read in the screenshot' }
  // The engine may detect narrow spaces in other places.
  const bare = (text: unknown) => String(text).replaceAll(' ', '')
  // Nothing was masked on this path, so the private lines are expected in the text as well.
  const written = ['Dear team, this is where we are now:', ...PRIVATE].join('\n')
  assert.equal(bare((await kivo.find(field)).value), bare(written))
  await kivo.press('Attach the text')
  const sent = await attached()
  assert.match(sent && 'text' in sent ? sent.text : '', /^Dear team/)

  await kivo.press({ role: 'button', name: 'Capture' })
  await kivo.find({ role: 'radiogroup' })
  // Not awaited yet: crash waits until a hidden page exists, and the Enter below is what starts
  // the reading.
  const crashed = kivo.call('crash')
  await kivo.key('Enter')
  await crashed
  await kivo.find('The text could not be read on this computer.')
  await kivo.press('Attach')
})
