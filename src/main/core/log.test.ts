import assert from 'node:assert/strict'
import { existsSync, mkdtempSync, readFileSync, rmSync, statSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterEach, beforeEach, test } from 'node:test'
import { initLog, log, safeUrl } from './log.ts'

let folder: string
beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), 'kivo-log-'))
})
afterEach(() => {
  initLog('/dev/null/none')
  delete process.env.KIVOAI_DESKTOP_DEBUG
  rmSync(folder, { recursive: true })
})

test('a log larger than one mebibyte is set aside at start, over the one before', () => {
  const path = join(folder, 'main.log')
  writeFileSync(path, 'x'.repeat(1_048_576))
  initLog(folder)
  assert.equal(existsSync(`${path}.old`), false)
  writeFileSync(path, 'y'.repeat(1_048_577))
  writeFileSync(`${path}.old`, 'older')
  initLog(folder)
  assert.equal(statSync(`${path}.old`).size, 1_048_577)
  log.info('neuf')
  assert.match(readFileSync(path, 'utf8'), /^\d{4}-\d\d-\d\dT\d\d:\d\d:\d\d\.\d{3}Z INFO neuf\n$/)
})

test('every kind of value can be logged, and none fails the caller', () => {
  initLog(folder)
  const loop: Record<string, unknown> = {}
  loop.self = loop
  const trap = {
    get secret() {
      throw new Error('no')
    },
  }
  log.warn('page :', new TypeError('absent'), 7, null, undefined, { a: [1] }, loop, 10n, trap)
  log.debug('hidden')
  process.env.KIVOAI_DESKTOP_DEBUG = '1'
  log.debug('shown')
  const lines = readFileSync(join(folder, 'main.log'), 'utf8').split('\n')
  assert.match(
    lines[0] ?? '',
    /WARN page : TypeError: absent 7 null {2}\{"a":\[1\]\} \(illisible\) \(illisible\) \(illisible\)$/,
  )
  assert.match(lines[1] ?? '', /DEBUG shown$/)
})

test('a run that tells the same thing without end fills no disk', () => {
  initLog(folder)
  for (let count = 0; count < 40; count++) log.warn('x'.repeat(1_048_576))
  const written = readFileSync(join(folder, 'main.log'), 'utf8')
  assert.ok(written.length < 33 * 1_048_576)
  assert.match(written.slice(-100), /WARN journal trop long, arrêté jusqu’au prochain démarrage\n$/)
})

test('a folder that cannot be made loses the lines and nothing else', () => {
  writeFileSync(join(folder, 'logs'), '')
  initLog(join(folder, 'logs'))
  log.info('perdu')
  assert.equal(readFileSync(join(folder, 'logs'), 'utf8'), '')
})

test('a logged address tells no secret', () => {
  for (const [address, shown] of [
    ['https://me:pass@site.example:8443/a/b?key=1#part', 'https://site.example:8443/a/b'],
    ['kivoai-shell://app/about.html?lang=fr', 'kivoai-shell://app/about.html'],
    ['data:text/html,secret', 'data:'],
    ['mailto:someone@site.example', 'mailto:'],
    ['nothing', '(adresse illisible)'],
  ] as const) {
    assert.equal(safeUrl(address), shown)
  }
  assert.equal(safeUrl(`https://site.example/${'a'.repeat(300)}`).length, 200)
})
