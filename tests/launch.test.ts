import assert from 'node:assert/strict'
import { type ChildProcess, spawn } from 'node:child_process'
import { once } from 'node:events'
import { mkdtempSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { type TestContext, test } from 'node:test'
import { setTimeout as wait } from 'node:timers/promises'
import { startKivo } from './kivo.ts'

const runtime = join(import.meta.dirname, '../runtime/launch.ts')
const main = join(import.meta.dirname, 'launch/main.ts')

function folder(t: TestContext): string {
  const path = mkdtempSync(join(tmpdir(), 'kivo-launch-'))
  t.after(() => rmSync(path, { recursive: true, force: true }))
  return path
}

/** A start of the application that writes down what it is given, on a folder of state that others may share. */
class Start {
  output = ''
  log = ''
  readonly code: Promise<number>
  readonly #child: ChildProcess

  constructor(t: TestContext, data: string, args: readonly string[], env: Record<string, string> = {}) {
    this.#child = spawn(process.execPath, [runtime, main, ...args], {
      stdio: ['ignore', 'pipe', 'inherit'],
      env: { ...process.env, ...env, KIVOAI_DESKTOP_USER_DATA: data, KIVOAI_DESKTOP_LOG_STDOUT: '1' },
    })
    this.#child.stdout?.setEncoding('utf8').on('data', (text) => {
      this.output += text
    })
    this.code = once(this.#child, 'close').then(([code]) => code)
    t.after(() => {
      this.#child.kill()
      return this.code
    })
  }

  /** Everything that was handed over since the last call, up to this. */
  async until(last: string): Promise<string[]> {
    for (const end = Date.now() + 10_000; !this.output.includes(`@ ${last}\n`); await wait(20)) {
      if (Date.now() > end) assert.fail(`Never handed over: ${last}\n${this.output}`)
    }
    const told = this.output.split('\n').filter((line) => line.startsWith('@ '))
    this.log += this.output
    this.output = ''
    return told.map((line) => line.slice(2))
  }
}

test('a further launch hands over what it brings, once, and ends', async (t) => {
  const data = join(folder(t), 'new', 'data')
  const first = new Start(t, data, ['--open-folder', '/own', '--attach=/own.pdf'], { EARLY: '1' })
  assert.deepEqual(await first.until('ready'), [
    'link kivoai://c/early',
    'folder /own',
    'files /own.pdf,/early.pdf',
    'ready',
  ])

  for (const [args, told] of [
    [['kivoai://c/throw'], 'link kivoai://c/throw'],
    [['kivoai://c/reject'], 'link kivoai://c/reject'],
    [['--attach', '/a b.pdf', '--attach=/é.pdf', '--open-folder=/x'], 'files /a b.pdf,/é.pdf'],
    [['--open-folder', '/work/Shop'], 'folder /work/Shop'],
    [['--KIVOAI-TASK=quick'], 'task quick'],
    [[], 'main window'],
  ] as const) {
    const further = new Start(t, data, args)
    assert.equal(await further.code, 0)
    assert.deepEqual(await first.until(told), [told])
    assert.equal(further.output, '', 'the further launch does nothing itself')
  }

  assert.match(first.log, /WARN erreur non interceptée Error: thrown by a receiver/)
  assert.match(first.log, /WARN promesse rejetée sans suite Error: rejected by a receiver/)

  const elsewhere = new Start(t, folder(t), ['--kivoai-task=quick'])
  assert.deepEqual(await elsewhere.until('ready'), ['task quick', 'ready'])
})

test('a further launch brings the application to the front, or where its link leads', async (t) => {
  const { kivo } = await startKivo(t)
  await kivo.press({ role: 'textbox', name: 'Écrire à Kivo' })
  await kivo.type('Bonjour\n')
  await kivo.find('Vous avez écrit « Bonjour »')
  await kivo.frame('minimize')
  assert.equal(await kivo.system.launch(), 0)
  await kivo.find('Vous avez écrit « Bonjour »')
  assert.equal(await kivo.system.launch('kivoai://new'), 0)
  await kivo.find('Bonjour, que puis-je faire pour vous ?')
  assert.equal((await kivo.read()).windows.length, 1)
  assert.equal(await kivo.system.launch('--kivoai-setup=install-kivo-cli'), 30)
  assert.equal(await kivo.system.launch('--kivoai-setup=anything'), 2)
  assert.equal(await kivo.quit(), 0)
})

test('a start that fails says so and ends', async (t) => {
  const file = join(folder(t), 'file')
  writeFileSync(file, '')
  const { kivo } = await startKivo(t, { env: { KIVOAI_DESKTOP_USER_DATA: join(file, 'data') } })
  await kivo.answer('OK')
  assert.equal(await kivo.ended, 1)
  assert.match(kivo.log, /ERROR démarrage en échec Error: ENOTDIR/)
})
