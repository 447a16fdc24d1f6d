/*
 * Checks what a page can get through to its agent, by comparing what was sent with what the agent
 * receives and what the page hears back. Four tests share one desk and stop their connection at
 * the end, since leftover calls or connections would reach into the next test. The two that need
 * their own trust or approval answers build a separate desk.
 */
import assert from 'node:assert/strict'
import { realpathSync, renameSync, rmSync, symlinkSync } from 'node:fs'
import { join } from 'node:path'
import { after, test } from 'node:test'
import { Desk, puppet } from './fixture.ts'

const gestures: string[] = []
/**
 * `take` empties the whole queue whatever purpose it is asked for, so one queued gesture can pay
 * for one action at most.
 */
const desk = new Desk({
  ...puppet,
  gestures: { recent: () => true, take: (_, purpose) => gestures.splice(0).includes(purpose) },
})
after(() => desk.close())
const { dir, folderId } = desk.folder('shop')

test('what a page sends stays in the folder and proves nothing', async () => {
  const page = await desk.open(1, folderId)
  // The expected message has the folder's own `cwd`, an empty server list and no additional
  // directories, so none of these values survives.
  const away = { cwd: '/etc', additionalDirectories: ['/'], mcpServers: [{ name: 'x' }, { name: 'y' }] }
  // The first two marks would tell the agent that the person agreed, and are removed. `other`
  // stays, which shows that the rest of the metadata is left alone.
  const marks = { appConfirm: 'f'.repeat(64), confirmedMode: 'auto', other: 1 }
  for (const [sent, got] of [
    [
      { id: 1, method: 'session/new', params: away },
      { id: 1, method: 'session/new', params: { cwd: dir, mcpServers: [] } },
    ],
    [
      { id: 'b', method: 'session/list' },
      { id: 'b', method: 'session/list', params: { cwd: dir } },
    ],
    [
      { id: 3, method: 'x/y', params: { _meta: { kivo: marks } } },
      { id: 3, method: 'x/y', params: { _meta: { kivo: { other: 1 } } } },
    ],
  ] as const) {
    assert.deepEqual(await page.passes(sent), { jsonrpc: '2.0', ...got }, sent.method)
  }
  // Page 2 names a connection of page 1. No live connection is found for that pair, so the message
  // is dropped.
  assert.equal(desk.bridge.toAgent.send(2, page.id, '{"jsonrpc":"2.0","method":"x"}'), false)
  await desk.bridge.stop(1, page.id)
})

test('what may not pass is refused where the page can hear it', async () => {
  const page = await desk.open(1, folderId)
  const prompt = (block: object) => ({ sessionId: 's1', prompt: [block] })
  const file = (path: string) => prompt({ type: 'resource_link', uri: `file://${path}` })
  // An undefined code marks the one row that must pass: a link to the folder itself, whereas its
  // parent is refused. In the last row the text alone has 2,097,152 characters, so the message
  // around it exceeds that.
  for (const [method, params, code] of [
    ['_kivo/remote/start', {}, -32601],
    ['session/delete', { sessionId: 's1' }, -32601],
    ['session/set_mode', { sessionId: 's1', modeId: 'unrestricted' }, -32601],
    ['session/prompt', file(dir), undefined],
    ['session/prompt', file(join(dir, '..')), -32602],
    ['session/prompt', prompt({ type: 'image', uri: 'https://kivoai.example/a.png' }), -32602],
    ['9', {}, -32600],
    ['_kivo/trash/restore', {}, -32003],
    ['x', { text: 'x'.repeat(2_097_152) }, -32600],
  ] as const) {
    const id = `refused-${method}-${code}`
    assert.equal((await page.passes({ id, method, params })) === undefined, code !== undefined, id)
    // A message with a method would be a request from the agent that happens to carry the same id,
    // not a refusal.
    const refusal = page.messages.find((message) => message.id === id && !message.method)
    assert.equal(refusal?.error.code, code, id)
  }
  // The first restore uses up the gesture. The second finds the queue empty and is refused with
  // the reason the page can act on.
  gestures.push('trash-restore')
  assert.ok(await page.passes({ id: 1, method: '_kivo/trash/restore' }))
  assert.equal(await page.passes({ id: 2, method: '_kivo/trash/restore' }), undefined)
  assert.deepEqual(page.messages.find(({ id }) => id === 2).error.data, { reason: 'gesture_required' })

  // The same change is sent twice. As a notification it is dropped, because it has no id under
  // which it could be answered; as a request it reaches the agent.
  const change = { configId: 'permission_mode', sessionId: 's1', value: 'ask' }
  assert.equal(await page.passes({ method: 'session/set_config_option', params: change }), undefined)
  assert.ok(await page.passes({ id: 4, method: 'session/set_config_option', params: change }))
  await desk.bridge.stop(1, page.id)
})

test('no session is opened in a folder that has become a link to one that is not trusted', async (t) => {
  // The real path is resolved at each call, so the answer changes when the folder is swapped,
  // although the path held by the connection stays the same.
  const own = new Desk({ trust: { isTrusted: (path) => own.trusted.has(realpathSync(path)) } })
  t.after(() => own.close())
  const shop = own.folder('shop')
  const page = await own.open(1, shop.folderId)
  const sessionId = await page.session()
  // Sends the four methods that open a session at once and reduces each answer to `opened` or its
  // error code.
  const open = async () => {
    const methods = ['session/new', 'session/load', 'session/resume', 'session/fork']
    const answers = await Promise.all(methods.map((method) => page.ask(method, { sessionId })))
    return answers.map(({ result, error }) => (result ? 'opened' : error.code))
  }
  // The agent keeps running while its path now leads to an untrusted folder. `send` asks for trust
  // again per message, hence -32002 four times.
  renameSync(shop.dir, `${shop.dir}-2`)
  symlinkSync(own.folder('foreign', false).dir, shop.dir)
  assert.deepEqual(await open(), [-32002, -32002, -32002, -32002])
  // Listing opens no session, so it still passes.
  assert.equal((await page.ask('session/list')).result.sessions.length, 1)

  // This removes the link, not the folder it points to. With the real folder back, the same
  // connection opens sessions again.
  rmSync(shop.dir)
  renameSync(`${shop.dir}-2`, shop.dir)
  assert.deepEqual(await open(), ['opened', 'opened', 'opened', 'opened'])
})

test('a page answers each request of the agent once, under its own id, but never a permission request', async () => {
  const page = await desk.open(1, folderId)
  const form = { mode: 'form', sessionId: 's1' }
  await page.hear(
    { id: 7, method: 'elicitation/create', params: form },
    { id: 8, method: 'elicitation/create', params: form },
    { id: 9, method: 'session/request_permission', params: { sessionId: 's1' } },
  )
  assert.deepEqual(desk.calls.splice(0).slice(-3), ['question', 'question', 'permission'])
  // The page answers with the string '7' though the agent asked with the number 7. Both give the
  // same key, and the agent gets back the id it used itself.
  assert.deepEqual(await page.passes({ id: '7', result: {} }), { jsonrpc: '2.0', id: 7, result: {} })
  // The first answer removed the entry, so a repeat finds no request waiting for it.
  assert.equal(await page.passes({ id: 7, result: {} }), undefined)
  assert.equal(await page.passes({ id: 9, result: { outcome: { outcome: 'selected', optionId: 'a' } } }), undefined)
  // Nothing is reported while question 8 is still open. Its withdrawal below leaves no question,
  // and that is reported once.
  assert.deepEqual(desk.calls.splice(0), [])
  await page.hear({ method: '_kivo/permission/withdrawn', params: { requestId: 8 } })
  assert.deepEqual(desk.calls.splice(0), ['questionsSettled'])

  // Withdrawn requests must free their places, so that the page can answer the next one.
  const ids = Array.from({ length: 1000 }, (_, at) => `old-${at}`)
  // Each request is followed directly by its withdrawal, so no more than one of the thousand is
  // open at a time.
  await page.hear(
    ...ids.flatMap((id) => [
      { id, method: 'elicitation/create', params: form },
      { method: '_kivo/permission/withdrawn', params: { requestId: id } },
    ]),
    { id: 'next', method: 'elicitation/create', params: form },
  )
  assert.ok(await page.passes({ id: 'next', result: {} }))
  await desk.bridge.stop(1, page.id)
})

test('sessions are deleted only when the agent lists them for the folder and the person agrees', async (t) => {
  // The answers are used up in order: the first deletion is declined, the second agreed to.
  const answers = [false, true]
  const asked: unknown[] = []
  const own = new Desk({
    approvals: {
      sessionDelete: async ({ titles }) => {
        asked.push(titles)
        return answers.shift() === true
      },
    },
  })
  t.after(() => own.close())
  const page = await own.open(1, own.folder('notes').folderId)
  const sessionId = await page.session()
  await page.say(sessionId, '/essai archiver')
  await own.bridge.stop(1, page.id)

  // The session was made over a connection that has ended, so the new one has to find it in the
  // agent's list.
  const later = await own.open(1, own.folder('notes').folderId)
  await later.ask('initialize', { protocolVersion: 1 })
  const remove = (...sessionIds: string[]) => later.ask('_kivo/session/delete', { sessionIds })
  // Naming one session twice makes the request invalid before the person is asked.
  assert.equal((await remove(sessionId, sessionId)).error.message, 'Demande invalide.')
  assert.equal((await remove('s_elsewhere')).error.message, 'Session inconnue dans ce dossier.')
  // Both requests go out together. The first waits for the person, and the second is turned away
  // without using up an answer.
  const [refused, second] = await Promise.all([remove(sessionId), remove(sessionId)])
  assert.equal(refused.error.message, 'Suppression annulée.')
  assert.equal(second.error.message, 'Une suppression attend déjà votre accord.')
  assert.deepEqual((await remove(sessionId)).result, { deleted: [sessionId] })
  // Two questions in all: the duplicate, the unknown and the overlapping request asked nothing.
  assert.deepEqual(asked, [['/essai archiver'], ['/essai archiver']])
  assert.equal((await remove(sessionId)).error.message, 'Session inconnue dans ce dossier.')
})

test('an agent that does not read holds up a bounded part of what its page sends', async () => {
  const page = await desk.open(1, folderId)
  const pid = desk.pid(page)
  assert.ok(pid)
  // A stopped process no longer drains its input, so what is written piles up in this process.
  process.kill(pid, 'SIGSTOP')
  const text = 'x'.repeat(2_000_000)
  const sent = Array.from({ length: 100 }, (_, id) => page.send({ id, method: 'x/y', params: { text } }))
  const taken = sent.lastIndexOf(true) + 1
  // The limit is 67,108,864 bytes and is compared before a message is added: 33 texts make
  // 66,000,000 and let one more in, 34 make 68,000,000 and stop the next. The range leaves room
  // for message overhead and what the pipe takes.
  assert.ok(taken > 30 && taken < 40, `${taken}`)
  assert.match((await page.answer(99)).error.message, /^Kivo CLI ne lit plus/)

  process.kill(pid, 'SIGCONT')
  // The backlog must first fall below the limit, so sending is retried until one message is
  // accepted.
  await desk.until(() => page.send({ method: 'x/z' }), 'it reads again')
  assert.ok(await page.passes({ id: 'next', method: 'x/y' }))
  await desk.bridge.stop(1, page.id)
})
