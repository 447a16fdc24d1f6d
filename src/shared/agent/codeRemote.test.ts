/*
 * Checks how messages about remote control are parsed and turned into what a window shows. The
 * readers take raw messages and return either a cleaned object or undefined, so most tests are
 * tables of an input and its exact result. The last test starts from views that are already parsed
 * and passes the time in as a number, so no timer is involved.
 */
import assert from 'node:assert/strict'
import { test } from 'node:test'
import {
  isRelaySocket,
  isRemoteMethod,
  type RemoteView,
  readCheck,
  readRemoteAnswer,
  readRemoteNotice,
  readRemoteState,
  remoteIndicator,
} from './codeRemote.ts'

test('the state of a shared session is read, and each state has its own facts', () => {
  // Every case carries all the fields, so the expected objects also show which ones a state must
  // leave out. The id with a space is invalid and becomes null, while the state is still read. In
  // the client name the line break turns into a space, the zero-width character goes, and runs of
  // spaces shrink to one.
  const all = { sessionId: 's 1', attach: 3, client: ' Firefox\n\u200bsur  Mac ', reason: 'auth', message: 'Adieu' }
  for (const [params, read] of [
    [
      { ...all, state: 'attached' },
      { sessionId: null, state: 'attached', client: 'Firefox sur Mac' },
    ],
    [
      { ...all, sessionId: 's1', state: 'confirming' },
      { sessionId: 's1', state: 'confirming', attach: 3, client: 'Firefox sur Mac' },
    ],
    [
      { ...all, state: 'stopped' },
      { sessionId: null, state: 'stopped', reason: 'auth', message: 'Adieu' },
    ],
    [
      { ...all, state: 'waiting' },
      { sessionId: null, state: 'waiting' },
    ],
    [{ ...all, state: 'confirming', attach: 0 }, undefined],
    [{ ...all, state: 'confirming', attach: '3' }, undefined],
    [{ ...all, state: 'gone' }, undefined],
  ] as const) {
    assert.deepEqual(readRemoteState({ method: '_kivo/remote/state', params }), read, params.state)
    // Having an id at all makes the message something other than a notification, even when the id
    // is null.
    assert.equal(readRemoteState({ method: '_kivo/remote/state', params, id: null }), undefined)
  }
})

test('notices and answers from another device are read, others are not', () => {
  const notice = (params: unknown) => readRemoteNotice({ method: '_kivo/remote/notice', params })
  assert.deepEqual(notice({ sessionId: 's1', text: 'Lent\u0007 !' }), { sessionId: 's1', text: 'Lent !' })
  // The text is empty once the hidden character is removed, and an empty notice is dropped.
  assert.equal(notice({ sessionId: 's1', text: '\u200b' }), undefined)

  const answer = (params: unknown) => readRemoteAnswer({ method: '_kivo/permission/withdrawn', params })
  assert.deepEqual(answer({ by: 'remote', requestId: 7, outcome: 'allowed' }), { requestId: 7, outcome: 'allowed' })
  // An outcome that isn't known still ends the request, so it is read as cancelled instead of
  // being ignored.
  assert.deepEqual(answer({ by: 'remote', requestId: 'a', outcome: 'x' }), { requestId: 'a', outcome: 'cancelled' })
  assert.equal(answer({ by: 'agent', requestId: 7, outcome: 'allowed' }), undefined)
  assert.equal(answer({ by: 'remote', requestId: null }), undefined)
  assert.deepEqual(['_kivo/remote/', '_kivo/remote', 'x_kivo/remote/start'].map(isRemoteMethod), [true, false, false])
})

test('a socket to the page of a relay is known in every spelling', () => {
  // The path is decoded until it stops changing: %252F becomes %2F, then a slash. Backslashes and
  // repeated slashes are then merged into one slash and case is dropped. A path that can't be
  // decoded counts as a relay, while a query is never looked at.
  for (const [address, known] of [
    ['wss://site.example/code/rc', true],
    ['wss://site.example/api/Code/RC/abc?x=1', true],
    ['ws://site.example/code%252Frc/abc', true],
    ['wss://site.example//code/%5Crc/', true],
    ['wss://site.example/%E0%A4%A', true],
    ['wss://site.example/code/rcs', false],
    ['wss://site.example/ws?to=/code/rc/', false],
    ['https://site.example/code/rc/abc', false],
    ['/code/rc', false],
    [null, false],
  ] as const) {
    assert.equal(isRelaySocket(address), known, String(address))
  }
})

test('a session whose agent does not say clearly how it stands cannot be shared', () => {
  // Only ok: true counts as consent, so 1 gives undefined. An unknown mode turns even that consent
  // into a refusal, but an absent blur level is merely reported as "unknown". An error without a
  // reason is given "refused".
  const result = { ok: true, mode: 'edits', blur: { mode: 'redact' }, active: { sessionId: 's1' } }
  for (const [reply, read] of [
    [{ result }, { ok: true, mode: 'edits', blur: 'redact', active: 's1' }],
    [{ result: { ok: true, mode: 'ask' } }, { ok: true, mode: 'ask', blur: 'unknown', active: null }],
    [{ result: { ...result, mode: 'free' } }, { ok: false, reason: 'mode', message: '' }],
    [{ error: { message: ' Non\n!' } }, { ok: false, reason: 'refused', message: 'Non !' }],
    [{ error: { data: { reason: 'busy' } } }, { ok: false, reason: 'busy', message: '' }],
    [{ result: { ...result, ok: 1 } }, undefined],
    [null, undefined],
  ] as const) {
    assert.deepEqual(readCheck(reply), read, JSON.stringify(reply))
  }
})

test('a window shows the state that the person should know first, and the newest notice for eight seconds', () => {
  const view = (state: RemoteView['state'], more: Partial<RemoteView> = {}): RemoteView => {
    return { connId: 'c', sessionId: 's', state, remoteAnswers: 0, ...more }
  }
  // This notice is shown while its age is below 8000 ms: at 8999 it is 7999 old and stays, at 9000
  // it is gone. The connecting state is shown as waiting.
  const waiting = view('connecting', { notice: { text: 'old', at: 1000 } })
  const attached = view('attached', { client: 'Firefox', notice: { text: 'new', at: 2000 } })
  for (const [views, now, shown] of [
    [[], 0, { state: '' }],
    [[view('stopped', { notice: { text: 'late', at: 9 } })], 10, { state: '' }],
    [[waiting], 8999, { state: 'waiting', notice: 'old' }],
    [[waiting], 9000, { state: 'waiting' }],
    [[attached, waiting], 2000, { state: 'attached', client: 'Firefox', notice: 'new' }],
    [[waiting, view('reconnecting')], 9000, { state: 'reconnecting' }],
    [[attached, view('confirming', { client: 'Safari' })], 10_000, { state: 'confirming', client: 'Safari' }],
  ] as const) {
    // Order in the list doesn't decide: confirming comes before attached, then reconnecting, then
    // the rest. Stopped views are left out together with their notices.
    assert.deepEqual(remoteIndicator(views, now), shown, JSON.stringify(views))
  }
})
