/*
 * Tests which answers the approval queue takes, and what each asker hears when a question is
 * accepted, refused, withdrawn or expires. `desk` builds a queue with two pages, replaces their
 * windows with lists of shown states, and feeds simulated input events to a real `Gestures`
 * object. A test asks something, moves the mocked clock, acts in a view and then answers with the
 * key of the question on screen. Time matters throughout: waits and gestures decide whether an
 * answer counts, so reordering these steps changes what a test proves.
 */
import assert from 'node:assert/strict'
import { EventEmitter } from 'node:events'
import { type TestContext, test } from 'node:test'
import type { ApprovalViewState } from '../../shared/approvals/kinds.ts'
import { Gestures } from '../core/gestures.ts'
import { ApprovalQueue } from './approvalQueue.ts'

const PAGE = 1
const OTHER_PAGE = 2
/**
 * A view that neither page accepts as its approval view, so answers from it must fail.
 */
const SITE_VIEW = 99
/**
 * Gives the views ids apart from the page ids: page 1 has view 11, page 2 has view 12.
 */
const viewOf = (owner: number) => owner + 10

class View extends EventEmitter {
  readonly id: number

  constructor(id: number) {
    super()
    this.id = id
  }
}

/** What a person does in a view, as the events that Electron sends. */
const ACTS = {
  move: { input: 'mouseMove' },
  click: { input: 'mouseDown' },
  touch: { input: 'touchStart' },
  letter: { key: 'a', input: 'rawKeyDown' },
  Enter: { key: 'Enter', input: 'rawKeyDown' },
  Escape: { key: 'Escape', input: 'rawKeyDown' },
  Tab: { key: 'Tab', input: 'rawKeyDown' },
} as const
type Act = keyof typeof ACTS

/** Builds two pages with a window each, a person who acts in their approval views, and a clock. */
function desk(t: TestContext, lang: 'fr' | 'en' = 'en') {
  // Only `setTimeout` and `Date` are mocked. `setImmediate` stays real, so a test can let promises
  // settle without moving the clock.
  t.mock.timers.enable({ apis: ['setTimeout', 'Date'], now: 1_000_000 })
  // Records per page each state that the queue shows. A null entry means that no question is left
  // on screen.
  const windows = new Map([PAGE, OTHER_PAGE].map((owner) => [owner, [] as (ApprovalViewState | null)[]]))
  const gestures = new Gestures()
  const views = new Map([SITE_VIEW, ...[PAGE, OTHER_PAGE].map(viewOf)].map((id) => [id, new View(id)]))
  for (const view of views.values()) {
    gestures.attach(view)
    gestures.followWriting(view, () => view.id !== SITE_VIEW)
  }
  const queue = new ApprovalQueue({
    lang,
    // Returns undefined once a test has deleted the page from `windows`, which plays a window that
    // is gone.
    hostOf(owner) {
      const states = windows.get(owner)
      return states && { showApproval: (state) => states.push(state), isApprovalContents: (id) => id === viewOf(owner) }
    },
    gestures,
  })
  const shown = (owner = PAGE) => windows.get(owner)?.at(-1)
  const act = (name: Act, view = viewOf(PAGE)) => {
    // The undefined default gives `key` a place in the type for mouse and touch acts too, which
    // have none of their own.
    const { input, ...key } = { key: undefined, ...ACTS[name] }
    // A key press sends two events, first the one that names the key and then the plain input
    // event. Mouse and touch acts send only the second.
    if (key.key) views.get(view)?.emit('before-input-event', {}, { type: 'keyDown', ...key })
    views.get(view)?.emit('input-event', {}, { type: input })
  }
  return {
    queue,
    windows,
    shown,
    wait: (ms: number) => t.mock.timers.tick(ms),
    act,
    /** Answers from a view, as its page does. */
    answer: (optionId: string, view = viewOf(PAGE), key = shown()?.key) => queue.answer(view, key, optionId),
    /** Answers like a person: waits until the question is armed, moves to the button and clicks it. */
    choose(optionId: string, owner = PAGE) {
      // More than the 550 ms of calm that a question needs before it can be accepted.
      t.mock.timers.tick(700)
      for (const name of ['move', 'click'] as const) act(name, viewOf(owner))
      // Asserts that the answer is taken, so tests of refused answers use `act` and `answer`
      // instead.
      assert.equal(queue.answer(viewOf(owner), shown(owner)?.key, optionId), true)
    },
  }
}

const folder = (owner = PAGE) => ({ owner, folder: '/home/me/app', invited: true })
/**
 * Offers only 'yes' and 'no'. Any other option id counts as one that was not offered.
 */
const permission = (requestId: number, title = 'Do it', owner = PAGE) => ({
  owner,
  connId: 'c',
  requestId,
  folder: '/app',
  params: {
    toolCall: { title, kind: 'execute' },
    options: [
      { optionId: 'yes', kind: 'allow_once' },
      { optionId: 'no', kind: 'reject_once' },
    ],
  },
})

test('each page is shown its first question, and the next one only after an answer', async (t) => {
  const { queue, shown, choose } = desk(t)
  const answers = [queue.folder(folder()), queue.folder(folder()), queue.folder(folder(OTHER_PAGE))]
  // Position and total count within one page: page 1 is at 1 of 2, and the question of page 2 is
  // not included.
  assert.deepEqual([shown()?.position, shown()?.total, shown(OTHER_PAGE)?.total], [1, 2, 1])
  assert.deepEqual([queue.count(), queue.count(PAGE)], [3, 2])
  const first = shown()?.key
  assert.match(first ?? '', /^a_[0-9a-f]{24}$/)
  choose('open')
  assert.notEqual(shown()?.key, first)
  choose('cancel')
  assert.equal(shown(), null)
  choose('open', OTHER_PAGE)
  assert.deepEqual(await Promise.all(answers), [true, false, true])
})

test('nothing accepts before a calm while the question stood there', async (t) => {
  const { queue, shown, wait, act, answer } = desk(t)
  act('move')
  const asked = queue.folder(folder())
  act('move')
  // Clicks at 0 ms and 549 ms both come too early. Each refused answer leaves the question in
  // place, with a total of 1.
  for (const ms of [0, 549]) {
    wait(ms)
    act('click')
    assert.equal(answer('open'), false, `${ms} ms`)
    assert.equal(shown()?.total, 1)
  }
  // The refusal showed the question again, so its delay has restarted.
  wait(549)
  // Pressed 549 ms after the question was shown again, so 1 ms too early. The long wait that
  // follows can't repair it, because the time of the press counts and not that of the answer.
  act('click')
  wait(1000)
  assert.equal(answer('open'), false, 'an early press answered late')
  // Ten clicks take 3000 ms in all, but the pauses between them are only 300 ms, so the calm of
  // 550 ms never comes.
  for (let clicks = 0; clicks < 10; clicks++) {
    wait(300)
    act('click')
  }
  assert.equal(answer('open'), false, 'a hand that clicks without end')
  wait(550)
  act('click')
  // The press before this would have been valid. Arming the question again makes it worthless, and
  // the delay starts anew.
  queue.rearm(PAGE)
  assert.equal(answer('open'), false, 'a press from before the window came back')
  wait(550)
  act('click')
  // The click before this came after 550 ms of calm and is valid. A second one 100 ms later, as in
  // a double click, doesn't spoil it.
  wait(100)
  act('click')
  const late = queue.folder(folder())
  assert.equal(answer('open'), true, 'a question added behind it changes nothing')
  assert.equal(await asked, true)
  act('click')
  assert.equal(answer('cancel'), true, 'refusing needs no waiting')
  assert.equal(await late, false)
})

test('only the view of the page answers, for the question on screen, after a gesture in it', (t) => {
  const { queue, shown, wait, act, answer } = desk(t)
  void queue.folder(folder())
  const first = shown()
  void queue.folder(folder())
  void queue.folder(folder(OTHER_PAGE))
  // Long enough to arm the question, so the failures below come from the view, the key or the
  // option, and not from the delay.
  wait(5000)
  act('click')
  act('click', viewOf(OTHER_PAGE))
  assert.equal(answer('open', SITE_VIEW), false)
  assert.equal(answer('open', viewOf(OTHER_PAGE)), false)
  assert.equal(answer('open', viewOf(PAGE), 'a_000000000000000000000000'), false)
  // The key must be the string itself. An array that holds the right key is no match.
  assert.equal(queue.answer(viewOf(PAGE), [first?.key], 'open'), false)
  assert.equal(queue.answer(viewOf(PAGE), first?.key, undefined), false)
  // Makes the click 5001 ms old. All three questions stay in the queue.
  wait(5001)
  assert.equal(answer('cancel'), false, 'the gesture is too old, even for a refusal')
  assert.equal(queue.count(), 3)
})

test('a refused answer brings the question back to life', (t) => {
  const { queue, windows, answer, act } = desk(t)
  void queue.folder(folder())
  act('click')
  const before = windows.get(PAGE)?.length ?? 0
  assert.equal(answer('open', SITE_VIEW), false)
  // An answer from a foreign view changes nothing on screen. One from the page's own view that
  // comes too early sends the state once more, so that its buttons can be used again.
  assert.equal(windows.get(PAGE)?.length, before)
  assert.equal(answer('open'), false)
  assert.equal(windows.get(PAGE)?.length, before + 1)
})

test('what a page asks is accepted only by coming to the button, what the agent asks also by a resting hand', (t) => {
  const { queue, wait, act, answer } = desk(t)
  const at = { owner: PAGE, connId: 'c', folder: '/app' }
  const setting = { owner: PAGE, setting: 'openAtLogin', title: 'T', body: 'B', ok: 'Yes' }
  // Only the last entry is a permission of the agent, with 'yes' as its accepting option. The
  // comparisons with 'yes' below therefore single out that case.
  for (const [ask, accept] of [
    [() => queue.previewPort({ ...at, address: 'localhost:3000', network: false }), 'allow'],
    [() => queue.setting(setting), 'confirm'],
    [() => queue.mode({ ...at, mode: 'auto' }), 'confirm'],
    [() => queue.trust({ ...at, outside: [], broad: false }), 'trust'],
    [() => queue.sessionDelete({ ...at, titles: ['A'] }), 'delete'],
    [() => queue.permission(permission(1), () => {}), 'yes'],
  ] as const) {
    // Each row holds the acts before the delay, the acts after it, and whether the answer is
    // taken. A bare click or Enter is enough only for the agent's permission; the others need a
    // mouse move, a touch or Tab first.
    for (const [early, late, taken] of [
      [[], ['click'], accept === 'yes'],
      [['move'], ['click'], true],
      [[], ['touch'], true],
      [[], ['Enter'], accept === 'yes'],
      [[], ['Tab', 'Enter'], true],
    ] as const) {
      // These acts come before the question and must not count as coming to its button.
      act('move')
      act('Tab')
      wait(6000)
      void ask()
      for (const name of early) act(name)
      wait(700)
      for (const name of late) act(name)
      assert.equal(answer(accept), taken, `${ask} by ${[...early, ...late]}`)
      // Removes a question whose answer was not taken. Otherwise it would still stand on screen in
      // the next round.
      queue.dropOwner(PAGE)
    }
  }
})

test('no key of a text answers, wherever it was begun, but after a pause it may refuse', (t) => {
  const { queue, shown, wait, act, answer } = desk(t)
  const ask = () => queue.permission(permission(1), () => {})
  // Each row holds the acts in the site's view before the question, the acts in the approval view
  // after it, the option, and whether it is taken. After a letter in the site, Enter 900 ms later
  // may refuse but not accept; accepting needs Tab first. A letter directly before Enter blocks
  // even the refusal.
  for (const [before, after, option, taken] of [
    [[], ['Enter'], 'no', true],
    [['letter'], ['letter', 'Enter'], 'no', false],
    [['letter'], ['Enter'], 'no', true],
    [['letter'], ['Enter'], 'yes', false],
    [['letter'], ['Tab', 'Enter'], 'yes', true],
    [['letter'], ['Escape'], 'no', true],
    [['letter'], ['click'], 'no', true],
    [[], ['letter', 'Tab', 'Enter'], 'no', false],
  ] as const) {
    for (const name of before) act(name, SITE_VIEW)
    wait(200)
    void ask()
    // The question carries how long ago the person wrote: 200 ms after a letter in the site, null
    // without recent writing.
    assert.equal(shown()?.wroteMsAgo, before.length > 0 ? 200 : null)
    wait(700)
    for (const name of after) act(name)
    assert.equal(answer(option), taken, `${before}, then ${after}: ${option}`)
    queue.dropOwner(PAGE)
    // Lets the letters of this round grow old, so that the next one can start with null.
    wait(6000)
  }
})

test('a question that is withdrawn, expires or loses its window is a refusal', async (t) => {
  const { queue, windows, shown, wait } = desk(t)
  const mode = { owner: PAGE, connId: 'c', folder: '/app', mode: 'auto' } as const
  // Only this question has a time limit. The second goes with its connection 'c', and the third,
  // on 'd', stays until its page is dropped.
  const expired = queue.mode({ ...mode, timeoutMs: 100 })
  const withdrawn = queue.mode(mode)
  const other = queue.mode({ ...mode, connId: 'd' })
  wait(100)
  assert.equal(await expired, false)
  assert.equal(shown()?.total, 2)
  queue.dropConn('c')
  assert.equal(await withdrawn, false)
  assert.equal(shown()?.total, 1)
  queue.dropOwner(PAGE)
  assert.equal(await other, false)
  assert.equal(shown(), null)

  const [waiting, code] = [queue.folder(folder()), queue.pcCode({ owner: PAGE, code: '123' })]
  windows.delete(PAGE)
  // Arming finds no window for the page any more, so both waiting questions end. Questions asked
  // after that are refused at once.
  queue.rearm(PAGE)
  assert.equal(await waiting, false)
  await code
  assert.equal(await queue.folder(folder()), false)
  assert.equal(await queue.shareAttach({ ...mode, attach: 1 }).answer, false)
  assert.equal(queue.count(), 0)
})

test('an offer and a trust question that nobody answered were not refused', async (t) => {
  const { queue, windows, shown, choose, wait } = desk(t)
  // In seconds, while the clock counts milliseconds: it starts at 1,000,000 ms, so the offer
  // expires at 1060 s.
  const expiresAt = Date.now() / 1000 + 60
  const offer = { title: 'T', prompt: 'P', origin: 'fil', mode: 'ask', expiresAt } as const
  const ask = () => queue.offer({ owner: PAGE, offerId: 'o', offer })
  const [refused, withdrawn] = [ask(), ask()]
  choose('refuse')
  assert.equal(await refused, 'refuse')
  queue.dropOwner(PAGE)
  assert.equal(await withdrawn, 'unanswered')
  const expired = ask()
  // Goes well past the expiry, yet the offer stays on screen and can still be refused.
  wait(120_000)
  assert.equal(shown()?.details.kind, 'offer', 'the person may still be reading it')
  choose('refuse')
  assert.equal(await expired, 'refuse')

  let unanswered = 0
  const trust = () =>
    queue.trust({ owner: PAGE, connId: 'c', folder: '/app', outside: [], broad: false }, () => unanswered++)
  // Both promises give false, so only the callback tells a question that was withdrawn from one
  // that the person refused.
  const [no, gone] = [trust(), trust()]
  choose('cancel')
  assert.deepEqual([await no, unanswered], [false, 0])
  queue.dropOwner(PAGE)
  assert.deepEqual([await gone, unanswered], [false, 1])
  windows.delete(PAGE)
  assert.equal(await ask(), 'unanswered')
})

test('the agent hears the chosen option, or none that was not offered', (t) => {
  const { queue, shown, act, answer, choose, windows } = desk(t)
  const heard: unknown[] = []
  const ask = (id: number, title?: string) =>
    queue.permission(permission(id, title), (optionId, offered) => heard.push([id, optionId, offered]))
  for (const id of [1, 2, 3, 4]) ask(id)
  choose('yes')
  act('click')
  // The option was not offered, so the asker hears an empty id, as for a refusal. The answer still
  // counts as taken, and it needs no delay.
  assert.equal(answer('allow_always'), true)
  // Drops request 4 but not request 3, because the text '3' is not the number 3. Withdrawn
  // requests never call their asker, so `heard` holds only 1 and 2.
  queue.dropConn('c', [4, '3'])
  assert.equal(shown()?.total, 1, 'ids are compared with their type')
  queue.dropConn('c')
  assert.deepEqual(heard, [
    [1, 'yes', ['yes', 'no']],
    [2, '', ['yes', 'no']],
  ])

  for (const title of ['First', 'Second']) {
    // A request without options can't be answered. The asker gets an empty id at once, and the
    // person sees a card that says why.
    queue.permission({ ...permission(5), params: { toolCall: { title } } }, (...args) => heard.push(args))
    assert.deepEqual(heard.at(-1), ['', []])
  }
  const card = shown()
  assert.ok(card?.details.kind === 'refused')
  assert.deepEqual([card.total, card.details.title], [1, 'Second'], 'the newest in place of all before')
  queue.dropConn('c')
  assert.equal(shown()?.key, card.key, 'the person may still read why')
  queue.permission({ ...permission(1), connId: 'd', folder: '/other', params: {} }, () => {})
  assert.deepEqual([shown()?.total, shown()?.folder], [1, '/other'], 'also in place of that of another agent')
  choose('close')
  assert.equal(shown(), null)
  windows.delete(PAGE)
  ask(6)
  // Without a window, the list of offered options is empty too, although the request had two.
  assert.deepEqual(heard.at(-1), [6, '', []])
})

test('a yes that could not be recorded is told, a failing asker is not', async (t) => {
  const { queue, shown, choose } = desk(t)
  queue.permission(permission(1, 'Publish'), async () => 'record_failed')
  choose('yes')
  // The failure arrives through a promise, so the card appears only after pending callbacks have
  // run.
  await new Promise((resolve) => setImmediate(resolve))
  const details = shown()?.details
  assert.ok(details?.kind === 'refused')
  assert.deepEqual(
    [details.title, details.reason],
    ['Publish', 'The approval could not be recorded: the request is refused.'],
  )
  choose('close')
  // An error thrown by the asker stays inside the queue: the answer counts as taken and no card
  // follows.
  queue.permission(permission(2), () => {
    throw new Error('gone')
  })
  choose('yes')
  assert.equal(shown(), null)
})

test('a question answered from another device leaves a card for a moment, if it was on screen', (t) => {
  const { queue, shown, wait } = desk(t)
  const answer = () => assert.fail('whoever answered tells the agent')
  for (const id of [1, 2, 3]) queue.permission(permission(id, `Step ${id}`), answer)
  // Request 2 waits behind request 1, so it is removed without a card and the result is false.
  // Here the text '2' does match the number 2, unlike in `dropConn`.
  assert.equal(queue.remoteAnswered({ connId: 'c', requestId: '2', outcome: 'allowed' }), false)
  assert.equal(shown()?.total, 2)
  // Request 2 is already gone, so the number finds nothing either.
  assert.equal(queue.remoteAnswered({ connId: 'c', requestId: 2, outcome: 'allowed' }), false)
  assert.equal(queue.remoteAnswered({ connId: 'c', requestId: '1', outcome: 'refused' }), true)
  const details = shown()?.details
  assert.ok(details?.kind === 'remoteAnswered')
  // The total of 2 counts the card and request 3, which waits behind it.
  assert.deepEqual([details.title, details.outcome, shown()?.total], ['Step 1', 'refused', 2])
  wait(6000)
  assert.equal(shown()?.details.kind, 'permission')
})

test('steering from elsewhere needs a second yes where the other device sees more', async (t) => {
  const { queue, shown, choose } = desk(t)
  // The root folder has no last part to use as a name. The session has 302 characters, one of them
  // invisible; the card shows 200 and sets `hidden`.
  const share = { owner: PAGE, connId: 'c', folder: '/', session: `a\u200b${'b'.repeat(300)}`, mode: 'ask' }
  const open = queue.share({ ...share, blur: 'off' })
  const details = shown()?.details
  assert.ok(details?.kind === 'share')
  assert.deepEqual([details.name, details.session?.length, details.hidden], ['', 200, true])
  choose('confirm')
  assert.equal(await open, true)

  // The first yes doesn't settle the promise. It brings a second question in the stage 'blur', and
  // cancelling that one refuses the whole request.
  const masked = queue.share({ ...share, blur: 'strict' })
  choose('confirm')
  await new Promise((resolve) => setImmediate(resolve))
  const second = shown()?.details
  assert.equal(second?.kind === 'share' && second.stage, 'blur')
  choose('cancel')
  assert.equal(await masked, false)

  const attach = { owner: PAGE, connId: 'c', folder: '/app', client: 'Firefox' }
  const [one, two] = [queue.shareAttach({ ...attach, attach: 1 }), queue.shareAttach({ ...attach, attach: 2 })]
  // Withdraws only its own question, so the second one comes on screen and can be accepted.
  one.drop()
  assert.equal(await one.answer, false)
  choose('confirm')
  assert.equal(await two.answer, true)
})
