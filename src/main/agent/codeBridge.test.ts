/*
 * Drives the bridge as a page would: it opens a folder, starts a session, sends prompts and
 * answers permission requests, then checks the files, messages and recorded calls. The tests share
 * one desk, so those that count calls empty its list first, and each works in its own folder. The
 * test that replaces the agent has its own desk, which keeps the broken agent away from the
 * others.
 */
import assert from 'node:assert/strict'
import { existsSync, readFileSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { after, test } from 'node:test'
import { Desk, devAgent } from './fixture.ts'

const desk = new Desk()
after(() => desk.close())

test('an agent works in a folder, asks, is refused once and accepted once, and stops', async () => {
  const { dir, folderId } = desk.folder('shop')
  writeFileSync(join(dir, 'page.ts'), '// TODO: finir la page\n')
  const page = await desk.open(1, folderId)
  const sessionId = await page.session()

  // Not awaited yet: the turn stays open until the permission request is decided, so waiting here
  // would block forever.
  const refused = page.say(sessionId, 'écris notes.txt bonjour')
  assert.equal(await page.decide('reject_once'), 'answered')
  // A refusal doesn't fail the turn. The agent is told and ends it normally.
  assert.deepEqual((await refused).result, { stopReason: 'end_turn' })
  assert.equal(existsSync(join(dir, 'notes.txt')), false)

  const accepted = page.say(sessionId, 'écris notes.txt bonjour')
  assert.equal(await page.decide('allow_once'), 'answered')
  await accepted
  assert.equal(readFileSync(join(dir, 'notes.txt'), 'utf8'), 'bonjour\n')

  const answers = page.events.map(({ type, outcome }) => [type, outcome.optionId])
  assert.deepEqual(answers, [
    ['answered', 'reject_once'],
    ['answered', 'allow_once'],
  ])
  // Messages without text contribute an empty list, and the pieces are joined because a sentence
  // may arrive in several messages.
  const said = page.messages.flatMap(({ params }) => params?.update?.content?.text ?? []).join('')
  assert.match(said, /Je n’ai pas touché à `notes\.txt`\.\s+`notes\.txt` est écrit\./)

  await desk.bridge.stop(1, page.id)
  assert.deepEqual(page.exits, [{ code: 0, reason: 'stopped' }])
  assert.equal(desk.bridge.busy, false)
})

test('an agent that misbehaves does not disturb its session', async () => {
  const { dir, folderId } = desk.folder('odd')
  const page = await desk.open(1, folderId)
  const sessionId = await page.session()
  desk.calls.length = 0
  for (const trial of ['ligne-longue', 'bavardage', 'deux-reponses', 'interdit', 'reponse-distante']) {
    assert.equal((await page.say(sessionId, `/essai ${trial}`)).result.stopReason, 'end_turn', trial)
  }
  await page.say(sessionId, 'lis notes.txt')
  // Five trials and one ordinary prompt make six turns, so no trial may end its turn twice or
  // leave it unreported.
  assert.deepEqual(desk.calls.filter((name) => name === 'turnEnded').length, 6)
  assert.ok(desk.calls.includes('remoteAnswered allowed'))
  assert.ok(page.messages.every((message) => JSON.stringify(message).length < 1_000_000))
  // Responses have no `method`; the pattern then tests the text "undefined", which doesn't match.
  assert.ok(!page.messages.some(({ method }) => /^(?:fs|terminal)\//.test(method)))
  assert.equal(desk.bridge.connections.viewFolder(1, page.id), dir)
  await desk.bridge.stop(1, page.id)
})

test('a turn goes on when the agent takes its question back, and ends when a message was too long', async () => {
  const { folderId } = desk.folder('long')
  const page = await desk.open(1, folderId)
  const sessionId = await page.session()
  desk.calls.length = 0
  assert.equal((await page.say(sessionId, '/essai reprise')).result.stopReason, 'end_turn')
  // The withdrawn question was announced once, but no approval may be recorded for it.
  assert.deepEqual([desk.calls, desk.approvals], [['permission', 'turnEnded'], []])
  for (const trial of ['question-longue', 'resultat-long']) {
    // Both trials use the same session, so the second also shows that the first error left the
    // connection usable.
    const { error } = await page.say(sessionId, `/essai ${trial}`)
    assert.equal(error?.message, 'Message trop gros (16 Mo au plus).', trial)
  }
  await desk.bridge.stop(1, page.id)
})

test('an agent that failed once is asked again, and however many ask, it runs once', async (t) => {
  const own = new Desk()
  t.after(() => own.close())
  const file = join(own.home, 'kivo')
  // Logs the first argument of every run, then becomes the development agent only if the .ready
  // file exists. Until then it exits with a failure.
  const script = `echo "$1" >> "$0.runs"; [ -e "$0.ready" ] && exec '${devAgent().file}' "$@"`
  writeFileSync(file, `#!/bin/sh\n${script}\n`, { mode: 0o755 })
  own.agent = { file, args: [] }
  const runs = () => readFileSync(`${file}.runs`, 'utf8').trim().split('\n')
  const { folderId } = own.folder('shop')
  // Starts all hundred calls before any of them can get an answer.
  const hundred = <T>(ask: () => Promise<T>) => Promise.all(Array.from({ length: 100 }, ask))

  await assert.rejects(own.open(1, folderId), { code: 'not_installed' })
  writeFileSync(`${file}.ready`, '')
  const states = await hundred(() => own.bridge.account.status())
  assert.ok(states.every(({ signedIn }) => signedIn))
  // The first --version is that of the failed opening. The hundred status calls add just one more
  // and one whoami, so a failure isn't remembered but a running request is shared.
  assert.deepEqual(runs(), ['--version', '--version', 'whoami'])
  await own.open(1, folderId)

  // Started before the sign-out, so it may still report the old account. The sign-outs must not
  // reuse it.
  const before = own.bridge.account.status()
  const out = await hundred(() => own.bridge.account.signOut())
  assert.ok(
    out.every(({ signedIn }) => !signedIn),
    'nobody is told of the account before',
  )
  await before
  // One whoami belongs to `before` and one to the hundred sign-outs, which share a single logout.
  // Sorted, because the first whoami and the logout may start in either order. No further
  // --version appears, since the known version is kept.
  assert.deepEqual(runs().slice(3).sort(), ['acp', 'logout', 'whoami', 'whoami'])
})

test('a session outlives its page and is in the list of the next', async () => {
  const { folderId } = desk.folder('later')
  const page = await desk.open(1, folderId)
  const sessionId = await page.session()
  await page.say(sessionId, 'lis notes.txt')
  desk.bridge.stopOwner(1)
  // `stopOwner` isn't awaited, so the test waits for the exit before it opens the folder again.
  assert.deepEqual(await page.exit(), { code: 0, reason: 'page_closed' })

  const next = await desk.open(1, folderId)
  await next.ask('initialize', { protocolVersion: 1 })
  const { sessions } = (await next.ask('session/list')).result
  assert.deepEqual(
    sessions.map(({ title }: { title: string }) => title),
    ['lis notes.txt'],
  )
})
