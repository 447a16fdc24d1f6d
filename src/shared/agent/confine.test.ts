/*
 * Checks how messages from a page are confined to one folder and which prompt blocks are refused.
 * Most cases are rows of a table: a helper wraps a method and its params in a message, runs it
 * through `confineToFolder` and hands back the rewritten params or the whole refusal, so one
 * `deepEqual` covers both outcomes. Prompt blocks go straight to `promptBlockRefusal`, and a few
 * whole prompts then go through the helper.
 */
import assert from 'node:assert/strict'
import { test } from 'node:test'
import { pathToFileURL } from 'node:url'
import { confineToFolder, promptBlockRefusal } from './confine.ts'

const FOLDER = '/home/me/shop'

function paramsFor(method: string, params?: unknown): unknown {
  // Frozen, so that a write to the message itself would throw; the nested `params` stay writable.
  // The key is left out when `params` is undefined, because a message without it takes its own
  // path.
  const message = Object.freeze({ jsonrpc: '2.0', id: 1, method, ...(params === undefined ? {} : { params }) })
  const confined = confineToFolder(message, FOLDER)
  return confined.ok ? confined.message.params : confined
}

test('the agent works in the folder of its connection, without what the page would add', () => {
  const elsewhere = { cwd: '/etc', additionalDirectories: ['/'], mcpServers: [{ command: 'x' }], sessionId: 's' }
  const sessionId = 's'
  // An unknown method is rewritten only where it already has `cwd` or `mcpServers`, so a lone
  // `sessionId` passes unchanged. Params that aren't a record, such as `'text'`, count as missing.
  for (const [method, params, expected] of [
    ['session/new', elsewhere, { sessionId, cwd: FOLDER, mcpServers: [] }],
    ['session/fork', { sessionId }, { sessionId, cwd: FOLDER, mcpServers: [] }],
    ['session/load', undefined, { cwd: FOLDER, mcpServers: [] }],
    ['session/list', undefined, { cwd: FOLDER }],
    ['session/list', 'text', { cwd: FOLDER }],
    ['_kivo/anything', elsewhere, { sessionId, cwd: FOLDER, mcpServers: [] }],
    ['_kivo/anything', { sessionId }, { sessionId }],
    ['_kivo/anything', undefined, undefined],
  ] as const) {
    assert.deepEqual(paramsFor(method, params), expected, method)
  }
  // A response has no `method`, so it comes back as it is, even with a `cwd` in its result.
  const response = { jsonrpc: '2.0', id: 1, result: { cwd: '/etc' } }
  assert.deepEqual(confineToFolder(response, FOLDER), { ok: true, message: response })
})

test('a page offers the agent forms for its questions, and nothing else', () => {
  const none = { fs: { readTextFile: false, writeTextFile: false }, terminal: false }
  const offered = { fs: { readTextFile: true, writeTextFile: true }, terminal: true, auth: {} }
  // A form's content is replaced by `{}`, and `form: true` drops `elicitation` entirely because it
  // isn't a record.
  for (const [params, expected] of [
    [undefined, { clientCapabilities: none }],
    [
      { protocolVersion: 1, clientCapabilities: { ...offered, elicitation: { form: { a: 1 }, url: {} } } },
      { protocolVersion: 1, clientCapabilities: { ...none, elicitation: { form: {} } } },
    ],
    [
      { cwd: '/etc', clientCapabilities: { ...offered, elicitation: { form: true } } },
      { cwd: FOLDER, clientCapabilities: none },
    ],
  ] as const) {
    assert.deepEqual(paramsFor('initialize', params), expected)
  }
})

test('a prompt brings what is attached to it and files of the folder only', () => {
  const link = (uri: string) => ({ type: 'resource_link', uri })
  // Both `..` and `%2e%2e` are resolved when the URL is parsed, so those links end in
  // `/home/me/other/a`. The `-2` folder shares the prefix but is a sibling. A bare path has no
  // scheme and fails before any path is compared.
  for (const [block, accepted] of [
    [{ type: 'text', text: '' }, true],
    [{ type: 'resource', resource: {} }, true],
    [{ type: 'image', data: 'AAAA' }, true],
    [{ type: 'image', uri: 'data:image/png;base64,AAAA' }, true],
    [{ type: 'image', data: '', uri: 'https://a.example/b.png' }, false],
    [{ type: 'audio' }, false],
    [link(pathToFileURL(`${FOLDER}/été #1.md`).href), true],
    [link(pathToFileURL(FOLDER).href), true],
    [link(`file://${FOLDER}/../other/a`), false],
    [link(`file://${FOLDER}/%2e%2e/other/a`), false],
    [link(`file://${FOLDER}-2/a`), false],
    [link(`file://server${FOLDER}/a`), false],
    [link('file:///home/me'), false],
    [link('https://a.example'), false],
    [link(`${FOLDER}/a`), false],
    [{ type: 'resource_link' }, false],
    ['text', false],
  ] as const) {
    assert.equal(promptBlockRefusal(block, FOLDER) === null, accepted, JSON.stringify(block))
  }
  const refused = (error: string) => ({ ok: false, code: -32602, error })
  assert.deepEqual(paramsFor('session/prompt', { prompt: 'text' }), refused('Message invalide.'))
  assert.deepEqual(paramsFor('session/prompt'), refused('Message invalide.'))
  // The text block passes and the null one doesn't: a single bad block refuses the whole prompt.
  const prompt = [{ type: 'text', text: 'a' }, null]
  assert.deepEqual(paramsFor('session/prompt', { prompt }), refused('Bloc de message invalide.'))
})
