import assert from 'node:assert/strict'
import { existsSync, readFileSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { after, test } from 'node:test'
import { Desk } from './fixture.ts'

const desk = new Desk()
after(() => desk.close())

test('an agent works in a folder, asks, is refused once and accepted once, and stops', async () => {
  const { dir, folderId } = desk.folder('shop')
  writeFileSync(join(dir, 'page.ts'), '// TODO: finir la page\n')
  const page = await desk.open(1, folderId)
  const sessionId = await page.session()

  const refused = page.say(sessionId, 'écris notes.txt bonjour')
  assert.equal(await page.decide('reject_once'), 'answered')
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
  const said = page.messages.flatMap(({ params }) => params?.update?.content?.text ?? []).join('')
  assert.match(said, /Je n’ai pas touché à `notes\.txt`\.\s+`notes\.txt` est écrit\./)

  await desk.bridge.stop(1, page.id)
  assert.deepEqual(page.exits, [{ code: 0, reason: 'stopped' }])
  assert.equal(desk.bridge.busy, false)
})
