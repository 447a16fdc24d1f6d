/*
 * Follows a link of the application's own scheme to a conversation, first while the site works and
 * then while it is down. A watcher on the site records the page addresses that are requested, so
 * the story can tell a move inside the loaded page from a fresh load.
 */
import assert from 'node:assert/strict'
import { test } from 'node:test'
import { startKivo } from './kivo.ts'
import { soon } from './soon.ts'

test('a link reaches its conversation without a reload, or as soon as the site is back', async (t) => {
  const { kivo, site } = await startKivo(t)
  const answer = 'Vous avez écrit « Où en est l’été ? »'
  const pages: string[] = []
  let pictures = 0
  const watch = ({ url = '' }) => {
    if (!/^\/(static|api)\//.test(url)) pages.push(url)
    if (url !== '/static/symbol.svg') return false
    // One picture never arrives, so the page is usable but loads forever.
    pictures += 1
    return true
  }
  await kivo.press({ role: 'textbox', name: 'Écrire à Kivo' })
  await kivo.type('Où en est l’été ?\n')
  await kivo.find(answer)
  site.intercept = watch
  await kivo.key('Ctrl+R')
  // Until then, the old page shows the same answer.
  await soon('the new page', () => pictures > 0)
  await kivo.find(answer)
  // Takes the address of the conversation and empties the list, so that later checks see only new
  // requests.
  const [chat = ''] = pages.splice(0)
  assert.match(chat, /^\/c\//)

  const follow = async () => {
    await kivo.system.openUrl(`kivoai:/${chat}`)
  }
  await kivo.press({ role: 'button', name: 'Nouvelle conversation' })
  await kivo.gone(answer)
  await follow()
  await kivo.find(answer)
  // The conversation came back without any page being requested.
  assert.deepEqual(pages, [])

  await kivo.press({ role: 'button', name: 'Nouvelle conversation' })
  await kivo.gone(answer)
  site.intercept = (_, response) => {
    response.destroy()
    return true
  }
  await kivo.key('Ctrl+R')
  await kivo.find({ role: 'heading', name: 'Kivo AI ne répond pas' })
  await follow()
  site.intercept = watch
  await kivo.find(answer)
  // Once the site answers, a single request goes straight to the conversation, not to the root
  // first.
  assert.deepEqual(pages, [chat])
})
