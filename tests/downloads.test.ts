/*
 * Plays downloads in the running application against a site that sends half a file and then waits.
 * `serve` keeps the open responses, so a story can look at the state in between and then let the
 * file end with `finish` or break with `cut`. `startWith` adds a downloads folder of its own and a
 * recorder for the system's browser. The outcome is read from the window's progress, the notices
 * and the names in the folder. One story uses no server file and sends the events of a download
 * itself.
 */
import assert from 'node:assert/strict'
import { existsSync, mkdirSync, readdirSync, readFileSync, writeFileSync } from 'node:fs'
import type { IncomingMessage, ServerResponse } from 'node:http'
import { basename, dirname, join } from 'node:path'
import { type TestContext, test } from 'node:test'
import { setTimeout as wait } from 'node:timers/promises'

import type { Running } from '../runtime/control.ts'
import { newFolder } from '../src/main/core/testFolder.ts'
import { systemBrowser } from './browser.ts'
import { startKivo } from './kivo.ts'
import { soon } from './soon.ts'

/**
 * A half has 100,000 bytes and the whole 200,000, so the progress after the first half is exactly
 * 0.5.
 */
const HALF = Buffer.alloc(100_000, 'kivo ')
const WHOLE = 2 * HALF.length

/**
 * Serves a page with a link to each file, in place of the site's own page. The server sends half of a file, and the
 * rest when the story asks for it.
 */
function serve(files: Record<string, string>) {
  // Responses are kept per label in order of arrival. The last one belongs to the current attempt,
  // and `finish` and `cut` act on that one.
  const sending = new Map<string, ServerResponse[]>()
  const links = Object.keys(files).map(
    (label) =>
      `<p><a href="/api/${label}" download>${label}</a> <a href="/api/${label}" target="_blank">${label} à part</a></p>`,
  )
  const answer = ({ url = '' }: IncomingMessage, response: ServerResponse): boolean => {
    // The result says whether the request was answered here. Without files even `/` gets `false`:
    // its label is then empty and has no name in `files`.
    if (url === '/' && links.length > 0) {
      response.setHeader('Content-Type', 'text/html').end(`<!doctype html><meta charset="utf-8">${links.join('')}`)
      return true
    }
    const label = url.slice('/api/'.length)
    const name = files[label]
    if (name === undefined) return false
    const attempts = sending.get(label) ?? []
    sending.set(label, [...attempts, response])
    // The name is percent-encoded, so that accents, slashes and colons survive in the header. The
    // full length is announced at once, which is what makes a progress of one half computable and
    // an early end recognisable.
    response.writeHead(200, {
      'Content-Disposition': `attachment; filename*=UTF-8''${encodeURIComponent(name)}`,
      'Content-Length': WHOLE,
    })
    // A new attempt sends nothing at first.
    if (attempts.length === 0) response.write(HALF)
    else response.flushHeaders()
    return true
  }
  return {
    answer,
    attempts: (label: string) => sending.get(label)?.length ?? 0,
    finish(label: string): void {
      const attempts = sending.get(label) ?? []
      // The first attempt already has its first half, while a later one has only its headers. A
      // later one therefore gets two halves here, so that both come to the announced 200,000
      // bytes.
      if (attempts.length > 1) attempts.at(-1)?.write(HALF)
      attempts.at(-1)?.end(HALF)
    },
    // The connection ends before the announced length is reached, so this is a break and not the
    // end of the file.
    cut: (label: string) => sending.get(label)?.at(-1)?.destroy(),
  }
}

/** Starts the application with its own folder for downloads, which doesn't exist yet. */
async function startWith(t: TestContext, files: Record<string, string>, { settings = {}, main = '' } = {}) {
  const config = newFolder('config')
  const own = join(config, 'Kivo Desktop (développement)')
  mkdirSync(own)
  writeFileSync(join(own, 'settings.json'), JSON.stringify(settings))
  const folder = join(config, 'Downloads')
  // On Linux this file says where the person's folders are. It keeps the test out of the real
  // downloads folder.
  writeFileSync(join(config, 'user-dirs.dirs'), `XDG_DOWNLOAD_DIR="${folder}"\n`)
  const site = serve(files)
  const browser = systemBrowser()
  const { kivo } = await startKivo(t, { config, env: browser.env, intercept: site.answer, ...(main && { main }) })
  // The folder may not exist yet, which counts as empty. Sorting makes the list comparable, since
  // files can end in another order.
  return { kivo, site, browser, folder, names: () => (existsSync(folder) ? readdirSync(folder).sort() : []) }
}

const progressOf = async (kivo: Running) => (await kivo.read()).windows[0]?.progress
const toldBy = async (kivo: Running) => (await kivo.read()).notices.map(({ title, body }) => `${title} : ${body}`)

test('a file shows its way, has its name once it is whole, and can be found', async (t) => {
  const { kivo, site, browser, folder, names } = await startWith(t, { un: 'à lire.pdf', deux: 'à lire.pdf' })
  await kivo.press('un')
  await soon('half of the way', async () => (await progressOf(kivo)) === 0.5)

  // The connection breaks and the download starts again. This must not count as its end.
  site.cut('un')
  await soon('a new attempt', () => site.attempts('un') === 2)
  // The second attempt has sent no byte yet. Ten looks over half a second make sure that the
  // progress neither falls back nor disappears meanwhile.
  for (let look = 0; look < 10; look++) {
    assert.equal(await progressOf(kivo), 0.5)
    await wait(50)
  }
  assert.deepEqual(await toldBy(kivo), [])

  // Another download has the same name, while neither file exists yet.
  await kivo.press('deux')
  await soon('another file', () => site.attempts('deux') === 1)
  site.finish('deux')
  await soon('the other file', async () => (await toldBy(kivo)).length === 1)
  // `un` began first and keeps the plain name, although it isn't whole yet. `deux` gets the number
  // even though it ends first.
  assert.deepEqual(names(), ['à lire (1).pdf'])
  assert.equal(await progressOf(kivo), 0.5)
  site.finish('un')
  await soon('both files', async () => (await toldBy(kivo)).length === 2)
  assert.deepEqual(names(), ['à lire (1).pdf', 'à lire.pdf'])
  assert.equal(readFileSync(join(folder, 'à lire.pdf')).length, WHOLE)
  assert.equal(await progressOf(kivo), undefined)
  assert.deepEqual((await toldBy(kivo)).sort(), [
    'Téléchargement terminé : à lire (1).pdf',
    'Téléchargement terminé : à lire.pdf',
  ])
  // Following the notice must lead to the folder that holds the files.
  await kivo.notice('Téléchargement terminé')
  await soon('the folder', () => browser.opened().includes(folder))
})

/** Breaks every connection until the application gives up. */
async function fail(kivo: Running, site: ReturnType<typeof serve>, label: string): Promise<void> {
  // Earlier failures have left notices too, so only a larger number than before means that this
  // download has ended.
  const before = (await toldBy(kivo)).length
  const hasEnded = async () => (await toldBy(kivo)).length > before
  // How often the application tries again is left to it: each turn waits for the next attempt and
  // cuts it. Counting starts at 1, so the label must not have had more than one attempt before the
  // call. The wait also accepts the end, because no further attempt follows the last cut.
  for (let attempt = 1; !(await hasEnded()); attempt++) {
    await soon('an attempt or the end', async () => site.attempts(label) === attempt || (await hasEnded()))
    site.cut(label)
  }
}

test('a window that was opened for a file goes when the file comes', async (t) => {
  // The name has 120 characters of three bytes each, so 360 bytes, while common Linux file systems
  // allow 255. The check at the end therefore accepts a shortened name, but it must keep its
  // `.zip`.
  const { kivo, site, names } = await startWith(t, { un: `${'資料'.repeat(60)}.zip` })
  await kivo.press('un à part')
  await soon('half of the way', async () => (await progressOf(kivo)) === 0.5)
  // The extra window must go while the file is still only half there.
  await soon('one window', async () => (await kivo.read()).windows.length === 1)
  site.finish('un')
  await soon('the file', () => /^資料.*\.zip$/.test(names().join()))
})

test('where there can be no folder for downloads, the person says where a file goes', async (t) => {
  const { kivo, site, folder } = await startWith(t, { un: 'un:.zip' })
  // A file in its place keeps the folder from being created.
  writeFileSync(folder, 'A file has that name.')
  await kivo.press('un')
  await soon('a question', async () => (await kivo.read()).questions[0]?.title === 'Enregistrer le fichier')
  const [question] = (await kivo.read()).questions
  // The colon in `un:.zip` must not reach the proposed name.
  assert.equal(basename(question?.path ?? ''), 'un_.zip')
  const chosen = join(dirname(folder), 'ici.zip')
  await kivo.answer('Enregistrer', { paths: [chosen] })
  site.finish('un')
  await soon('the file', async () => (await toldBy(kivo)).includes('Téléchargement terminé : ici.zip'))
  assert.equal(readFileSync(chosen).length, WHOLE)
})

test('a file that never comes whole is told and leaves nothing', async (t) => {
  const { kivo, site, names } = await startWith(t, { un: '../un:secret?.pdf' })
  await kivo.press('un')
  await soon('half of the way', async () => (await progressOf(kivo)) === 0.5)
  await fail(kivo, site, 'un')
  // The site sent `../un:secret?.pdf`. What is left of it may have no slash, colon or question
  // mark, but must still end in `.pdf`.
  assert.match((await toldBy(kivo)).join(), /^Le téléchargement a échoué : [^/:?]+\.pdf$/)
  assert.deepEqual(names(), [])
  assert.equal(await progressOf(kivo), undefined)
})

test('a broken connection that the platform gives up on ends as a failure, and not before', async (t) => {
  // The site has no files here. The given `main` creates the download, and `tell` and `pass` play
  // its events and the time between them.
  const { kivo, folder, names } = await startWith(t, {}, { main: join(import.meta.dirname, 'downloads/main.ts') })
  await kivo.call('beginFile')
  await kivo.call('tell', 'interrupted')
  await kivo.call('pass', 10_000)
  await kivo.call('tell', 'progressing')
  // Progress after an interruption must end the countdown to failure: even a long time later the
  // download still counts as running. Only the second interruption, which no progress follows, may
  // end it.
  await kivo.call('pass', 60_000)
  assert.deepEqual([await progressOf(kivo), await toldBy(kivo)], [0.5, []])
  await kivo.call('tell', 'interrupted')
  await kivo.call('pass', 20_000)
  await soon('the failure', async () => (await toldBy(kivo)).includes('Le téléchargement a échoué : a.pdf'))
  assert.equal(await progressOf(kivo), undefined)

  // A running download has a partial file. When the application exits, that file must be removed.
  await kivo.call('beginFile')
  // The download in this story writes nothing itself, so the test puts the partial file there.
  writeFileSync(join(folder, 'a.pdf.part'), HALF)
  await kivo.quit()
  assert.deepEqual(names(), [])
})

test('where the person said where, what a failed file left goes and what stood there stays', async (t) => {
  const files = { deux: 'deux.pdf', trois: 'trois.pdf' }
  const { kivo, site, folder, names } = await startWith(t, files, { settings: { askWhereToSave: true } })
  const rest = join(folder, 'nouveau.pdf')
  await kivo.press('deux')
  await soon('a question', async () => (await kivo.read()).questions[0]?.title === 'Enregistrer le fichier')
  // The system writes to the chosen file from the first byte on.
  await kivo.answer('Enregistrer', { paths: [rest] })
  writeFileSync(rest, HALF)
  await fail(kivo, site, 'deux')
  // The chosen file held nothing but the first half, so it must go with the failure.
  assert.deepEqual(names(), [])

  const old = join(folder, 'ancien.pdf')
  // This file was there before the download. The person agreed to replace it with a whole file,
  // not to lose it to a broken one.
  writeFileSync(old, 'ancien')
  await kivo.press('trois')
  await kivo.answer('Enregistrer', { paths: [old] })
  await fail(kivo, site, 'trois')
  assert.equal(readFileSync(old, 'utf8'), 'ancien')
})

test('an export of the Code page goes where the person says, the next one at once to the other files', async (t) => {
  const { kivo, folder, names } = await startWith(t, {})
  await kivo.press('Réglages')
  await kivo.press('Partage et téléchargements')
  await kivo.press({ role: 'button', name: 'Exporter la conversation' })
  await soon('a question', async () => (await kivo.read()).questions.length === 1)
  const [question] = (await kivo.read()).questions
  assert.deepEqual([question?.title, question?.path], ['Exporter la conversation', join(folder, 'Conversation.md')])
  // The chosen name has no ending, and the export must add `.md` to it.
  await kivo.answer('Enregistrer', { paths: [join(folder, 'notes')] })
  await soon('the export', async () => (await toldBy(kivo)).includes('Téléchargement terminé : notes.md'))
  // The second export raises no question and takes the name that was proposed for the first.
  await kivo.press({ role: 'button', name: 'Exporter la conversation' })
  await soon('the next one', () => names().includes('Conversation.md'))
  assert.deepEqual(names(), ['Conversation.md', 'notes.md'])
})
